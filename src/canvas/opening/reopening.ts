import type { DrawingPageKind } from '../../brush/model/memory.ts';

/*
 * When a tab is reloaded, it reopens its canvas on the same page. After that, the canvas is remembered again only once it
 * has been open for a while: one that crashes its tab must not do so again and again.
 */

const keys = { host: 'zenvo.open_canvas', own: 'zenvo.open_canvas_on_own_page' } as const;
const stableMs = 5000;
let reopenedId: string | undefined;

/** Call the returned function when the canvas closes. */
export function rememberOpenCanvas(canvasId: string, pageKind: DrawingPageKind): () => void {
  const remember = () => sessionStorage.setItem(keys[pageKind], canvasId);
  const timer = setTimeout(remember, canvasId === reopenedId ? stableMs : 0);
  return () => {
    clearTimeout(timer);
    sessionStorage.removeItem(keys[pageKind]);
  };
}

/**
 * The canvas to open when the tab starts. A canvas named in the address comes first: the running app never puts one
 * there, so the user has opened that link since.
 */
export function takeCanvasToReopen(
  path: string,
): { readonly canvasId: string; readonly pageKind: DrawingPageKind } | undefined {
  const [host, last] = [take('host'), take('own')];
  const own = /^\/canvas\/([^/]+)\/?$/.exec(path)?.[1] ?? last;
  reopenedId = own ?? host ?? undefined;
  if (own) return { canvasId: own, pageKind: 'own' };
  return host ? { canvasId: host, pageKind: 'host' } : undefined;
}

function take(pageKind: DrawingPageKind): string | null {
  const canvasId = sessionStorage.getItem(keys[pageKind]);
  sessionStorage.removeItem(keys[pageKind]);
  return canvasId;
}
