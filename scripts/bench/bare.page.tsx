import { createRoot } from 'react-dom/client';

/** The baseline for the startup benchmark. */
createRoot(document.querySelector('#root')!).render(<nav>首页</nav>);
