import { createRoot } from 'react-dom/client';

/** The least that a page with React needs. */
createRoot(document.querySelector('#root')!).render(<nav>首页</nav>);
