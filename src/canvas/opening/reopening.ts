import type { DrawingPlace } from '../../brush/model/memory.ts';

/*
 * When a tab is reloaded, it reopens its canvas on the same page. A canvas is remembered only after it has been open
 * for a while: one that crashes its tab must not do so again and again.
 */

const keys = { host: 'zenvo.open_canvas', own: 'zenvo.open_canvas_on_own_page' } as const;
const stableMs = 5000;

/** Call the returned function when the canvas closes. */
export function rememberOpenCanvas(canvasId: string, place: DrawingPlace): () => void {
  const timer = setTimeout(() => sessionStorage.setItem(keys[place], canvasId), stableMs);
  return () => {
    clearTimeout(timer);
    sessionStorage.removeItem(keys[place]);
  };
}

/**
 * The canvas to open when the tab starts. A canvas named in the address comes first: the running app never puts one
 * there, so the user has opened that link since.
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
