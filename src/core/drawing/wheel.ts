import type { Point } from '../pixels/geometry.ts';

/** How a wheel or a trackpad moves the document: it pinches with the control key held, and moves without. */
export function moveByWheel(
  event: WheelEvent,
  view: { readonly left: number; readonly top: number },
  move: (from: Point, to: Point, factor: number, turn: number) => void,
): void {
  event.preventDefault();
  const from = { x: event.clientX - view.left, y: event.clientY - view.top };
  if (event.ctrlKey) move(from, from, Math.exp(-event.deltaY / 100), 0);
  else move(from, { x: from.x - event.deltaX, y: from.y - event.deltaY }, 1, 0);
}
