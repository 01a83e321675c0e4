import type { DrawingPlace } from '../../brush/model/memory.ts';

/*
 * A tab that is reloaded while somebody draws opens their canvas again, on the same page. Only the tab knows of it, and
 * only once it has been open for a while: a canvas that ends its tab must not do so again and again.
 */

const keys = { host: 'zenvo.open_canvas', own: 'zenvo.open_canvas_on_own_page' } as const;
const calm = 5000;

/** Until the returned function is called. */
export function rememberOpenCanvas(canvasId: string, place: DrawingPlace): () => void {
  const timer = setTimeout(() => sessionStorage.setItem(keys[place], canvasId), calm);
  return () => {
    clearTimeout(timer);
    sessionStorage.removeItem(keys[place]);
  };
}

/**
 * The canvas that a tab begins with. People keep the addresses of their own canvases. One that names a canvas was opened
 * after what the tab remembers, for while the app runs, its address names nothing.
 */
export function takeCanvasToReopen(
  path: string,
): { readonly canvasId: string; readonly place: DrawingPlace } | undefined {
  const [host, last] = [take('host'), take('own')];
  const own = /^\/canvas\/([^/]+)\/?$/.exec(path)?.[1] ?? last;
  if (own) return { canvasId: own, place: 'own' };
  return host ? { canvasId: host, place: 'host' } : undefined;
}

function take(place: DrawingPlace): string | null {
  const canvasId = sessionStorage.getItem(keys[place]);
  sessionStorage.removeItem(keys[place]);
  return canvasId;
}
