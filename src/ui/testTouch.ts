import { cdp } from 'vitest/browser';
import { repeatTime } from '../core/doubleTap.ts';
import { wait } from '../core/wait.ts';

export type Spot = readonly [x: number, y: number];

/** Waits until the next tap no longer counts as the second half of a double tap. */
export const pauseBetweenTaps = () => wait(repeatTime);

/**
 * Sends real touch events to the browser. Pass a time in milliseconds where the gesture has to be quick, however slow the
 * machine is.
 */
export function touch(
  type: 'touchStart' | 'touchMove' | 'touchEnd',
  spots: readonly Spot[] = [],
  time?: number,
) {
  const frame = frameElement!.getBoundingClientRect();
  const scale = frame.width / innerWidth;
  const touchPoints = spots.map(([x, y], id) => ({
    id,
    x: frame.left + x * scale,
    y: frame.top + y * scale,
  }));
  const timestamp = time === undefined ? {} : { timestamp: time / 1000 };
  return cdp().send('Input.dispatchTouchEvent', { type, touchPoints, ...timestamp });
}

/** Taps twice within a moment, as the browser sees it. */
export async function doubleTap(spot: Spot): Promise<void> {
  const start = Date.now();
  for (const time of [start, start + 150]) {
    // Both at once: on a busy machine, a finger that waits for the next command counts as resting.
    await Promise.all([touch('touchStart', [spot], time), touch('touchEnd', [], time + 50)]);
  }
}
