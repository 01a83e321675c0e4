import { distance, type Point } from './pixels/geometry.ts';

export interface Tap extends Point {
  readonly time: number;
}

export const doubleTapMs = 280;
/** A request that is repeated this soon came from a double tap, however slow the screen was. */
export const repeatMs = 500;
/** Two taps at the same place can be this many pixels apart. */
export const sameSpot = 30;

export const isDoubleTap = (first: Tap | undefined, second: Tap, longestMs = doubleTapMs): boolean =>
  first !== undefined && second.time - first.time < longestMs && distance(first, second) < sameSpot;
