import { distance, type Point } from './pixels/geometry.ts';

export interface Tap extends Point {
  readonly time: number;
}

/** A second tap within this time makes a double tap, in milliseconds. */
export const doubleTapTime = 280;
/** What is asked for again within this time was asked for by a double tap, however slow the screen was to show it. */
export const repeatTime = 500;
/** How far apart two taps of a finger are that aims at one place, in pixels. */
export const sameSpot = 30;

export const isDoubleTap = (first: Tap | undefined, second: Tap): boolean =>
  first !== undefined && second.time - first.time < doubleTapTime && distance(first, second) < sameSpot;
