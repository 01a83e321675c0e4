import { distance, type Point } from './pixels/geometry.ts';

export interface Tap extends Point {
  readonly time: number;
}

/** In milliseconds. */
export const doubleTapTime = 280;
/** A repeated request within this time, in milliseconds, came from a double tap, however slow the screen was. */
export const repeatTime = 500;
/** Two taps at the same place can be this many pixels apart. */
export const sameSpot = 30;

export const isDoubleTap = (first: Tap | undefined, second: Tap): boolean =>
  first !== undefined && second.time - first.time < doubleTapTime && distance(first, second) < sameSpot;
