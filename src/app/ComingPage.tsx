import { usePage } from '../ui/PageStackView.tsx';

/** Stands where a page is still to be built. */
export function ComingPage({ title }: { readonly title: string }) {
  const page = usePage();
  return (
    <main>
      <h1>{title}</h1>
      <p>这个页面正在准备中</p>
      <button onClick={() => page.stack.back()}>返回</button>
    </main>
  );
}
