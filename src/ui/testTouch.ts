import { cdp } from 'vitest/browser';

export type Spot = readonly [x: number, y: number];

/** Fingers, as the browser itself hears them; at a time of their own, in milliseconds, where they have to be quick. */
export function touch(
  type: 'touchStart' | 'touchMove' | 'touchEnd',
  spots: readonly Spot[] = [],
  time = Date.now(),
) {
  const frame = frameElement!.getBoundingClientRect();
  const scale = frame.width / innerWidth;
  const touchPoints = spots.map(([x, y], id) => ({
    id,
    x: frame.left + x * scale,
    y: frame.top + y * scale,
  }));
  return cdp().send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: time / 1000 });
}

/** Taps of one finger that follow each other as quickly as those of a double tap. */
export async function tapQuickly(spot: Spot, count = 2): Promise<void> {
  const start = Date.now();
  for (let i = 0; i < count; i++) {
    await touch('touchStart', [spot], start + i * 150);
    await touch('touchEnd', [], start + i * 150 + 50);
  }
}
