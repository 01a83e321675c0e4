import { cdp } from 'vitest/browser';

export type Spot = readonly [x: number, y: number];

/** Fingers, as the browser itself hears them; at a time of their own, in milliseconds, where they have to be quick. */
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

/** A finger taps twice, quickly however slow the machine is. */
export async function doubleTap(spot: Spot): Promise<void> {
  const start = Date.now();
  for (const time of [start, start + 150]) {
    await touch('touchStart', [spot], time);
    await touch('touchEnd', [], time + 50);
  }
}
