import type { DrawingPageKind } from '../../brush/model/memory.ts';

/*
 * When a tab is reloaded, it reopens its canvas on the same page. A canvas that crashes its tab must not do so again and
 * again. So a reopened canvas is stored only when the page is left, which a crash skips, or once it has been open for a
 * while.
 */

interface OpenCanvas {
  readonly canvasId: string;
  readonly pageKind: DrawingPageKind;
}

const keys = { host: 'zenvo.open_canvas', own: 'zenvo.open_canvas_on_own_page' } as const;
const stableMs = 5000;
/** A canvas that hasn't reopened after this time never will. Its user may have signed out. */
const longestStartMs = 30_000;
let current: OpenCanvas | undefined;
let reopened: OpenCanvas | undefined;

const store = ({ canvasId, pageKind }: OpenCanvas) => sessionStorage.setItem(keys[pageKind], canvasId);

/** Call the returned function when the canvas closes. */
export function rememberOpenCanvas(canvasId: string, pageKind: DrawingPageKind): () => void {
  const canvas = { canvasId, pageKind };
  current = canvas;
  const timer = setTimeout(() => store(canvas), canvasId === reopened?.canvasId ? stableMs : 0);
  return () => {
    clearTimeout(timer);
    current = undefined;
    sessionStorage.removeItem(keys[pageKind]);
  };
}

/**
 * The canvas to open when the tab starts. A canvas named in the address comes first: the running app never puts one
 * there, so the user has opened that link since.
 */
export function takeCanvasToReopen(path: string): OpenCanvas | undefined {
  addEventListener('pagehide', () => current && store(current));
  const [host, last] = [take('host'), take('own')];
  const own = /^\/canvas\/([^/]+)\/?$/.exec(path)?.[1] ?? last;
  const canvasId = own ?? host;
  if (canvasId === null) return undefined;
  const canvas: OpenCanvas = { canvasId, pageKind: own === null ? 'host' : 'own' };
  reopened = canvas;
  // The user may reload again before it is open.
  current = canvas;
  setTimeout(forgetCanvasToReopen, longestStartMs);
  return canvas;
}

/** Call this when the canvas couldn't be opened again. */
export function forgetCanvasToReopen(): void {
  if (current === reopened) current = undefined;
}

function take(pageKind: DrawingPageKind): string | null {
  const canvasId = sessionStorage.getItem(keys[pageKind]);
  sessionStorage.removeItem(keys[pageKind]);
  return canvasId;
}
