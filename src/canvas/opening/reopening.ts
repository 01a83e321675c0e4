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

/** The canvas that was open on a page when this tab was reloaded. */
export function takeOpenCanvas(place: DrawingPlace): string | undefined {
  const canvasId = sessionStorage.getItem(keys[place]) ?? undefined;
  sessionStorage.removeItem(keys[place]);
  return canvasId;
}
