/*
 * A tab that is reloaded while somebody draws opens their canvas again. Only the tab knows of it, and only once it has
 * been open for a while: a canvas that ends its tab must not do so again and again.
 */

const key = 'zenvo.open_canvas';
const calm = 5000;

/** Until the returned function is called. */
export function rememberOpenCanvas(canvasId: string): () => void {
  const timer = setTimeout(() => sessionStorage.setItem(key, canvasId), calm);
  return () => {
    clearTimeout(timer);
    sessionStorage.removeItem(key);
  };
}

/** The canvas that was open when this tab was reloaded. */
export function takeOpenCanvas(): string | undefined {
  const canvasId = sessionStorage.getItem(key) ?? undefined;
  sessionStorage.removeItem(key);
  return canvasId;
}
