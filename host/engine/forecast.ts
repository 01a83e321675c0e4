import type { PenPoint } from './brush/stroke.ts';

/** So long after its last point a frame with it is seen, in milliseconds. */
const delay = 16;
/** What lies further back says little of where the hand is going. */
const memory = 40;
/** Two places closer in time than this tell no speed, as they are rounded. */
const leastTime = 7;

/**
 * Where the pen will be when the next frame is seen, so that the line keeps up with it. Goes on as fast as the hand is,
 * and slows down and turns with it.
 */
export function forecast(points: readonly PenPoint[]): PenPoint[] {
  const last = points.at(-1);
  const middle = points.findLast(({ time }) => last !== undefined && last.time - time >= leastTime);
  if (!last || !middle || last.time - middle.time > memory) return [];
  const span = last.time - middle.time;
  const speed = { x: (last.x - middle.x) / span, y: (last.y - middle.y) / span };
  const first = points.findLast(({ time }) => middle.time - time >= leastTime);
  const change = { x: 0, y: 0 };
  if (first && last.time - first.time <= memory) {
    const before = middle.time - first.time;
    const between = (span + before) / 2;
    change.x = (speed.x - (middle.x - first.x) / before) / between;
    change.y = (speed.y - (middle.y - first.y) / before) / between;
  }
  return [delay / 2, delay].map((time) => {
    // Half of the change: a hand trembles.
    const x = speed.x * time + (change.x * time * time) / 4;
    const y = speed.y * time + (change.y * time * time) / 4;
    const isBack = x * speed.x + y * speed.y < 0;
    return { ...last, x: last.x + (isBack ? 0 : x), y: last.y + (isBack ? 0 : y), time: last.time + time };
  });
}

/** The points that `forecast` needs. */
export function recent(points: readonly PenPoint[]): PenPoint[] {
  const last = points.at(-1);
  return last ? points.filter(({ time }) => last.time - time <= memory) : [];
}
