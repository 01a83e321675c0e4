import { clamp, type Point } from '../pixels/geometry.ts';

/** The most that one event zooms, in hundredths. A notch of a mouse wheel would be 100, a quick pinch reports 5 or so. */
const maxZoomStep = 10;

/** A wheel or trackpad zooms with the control key, as browsers report a pinch, and pans without it. */
export function moveByWheel(
  event: WheelEvent,
  view: { readonly left: number; readonly top: number },
  move: (from: Point, to: Point, factor: number, turn: number) => void,
): void {
  event.preventDefault();
  const from = { x: event.clientX - view.left, y: event.clientY - view.top };
  if (event.ctrlKey) {
    const step = clamp(event.deltaY, -maxZoomStep, maxZoomStep);
    move(from, from, Math.exp(-step / 100), 0);
  } else move(from, { x: from.x - event.deltaX, y: from.y - event.deltaY }, 1, 0);
}
