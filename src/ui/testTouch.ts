import { expect } from 'vitest';
import { cdp } from 'vitest/browser';
import { repeatMs } from '../core/doubleTap.ts';
import { wait } from '../core/wait.ts';

export type Spot = readonly [x: number, y: number];

/** Waits until the next tap no longer counts as the second half of a double tap. */
export const pauseBetweenTaps = () => wait(repeatMs);

/** Waits for animations. On a busy machine they begin late, and a click would miss an element that seems to rest. */
export const waitUntilStill = () => expect.poll(() => document.getAnimations()).toHaveLength(0);

/** A fingertip in pixels. The browser gives a touch to the nearest button below it. */
const radius = 16;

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
    radiusX: radius * scale,
    radiusY: radius * scale,
  }));
  const timestamp = time === undefined ? {} : { timestamp: time / 1000 };
  return cdp().send('Input.dispatchTouchEvent', { type, touchPoints, ...timestamp });
}

/** The first command opens the connection. Only after that do commands keep their order without waiting for each other. */
let connection: Promise<unknown> | undefined;

/**
 * Taps with one finger. Sends both events together: on a busy machine, a pause between them would turn the tap into a
 * long press.
 */
export async function tap(spot: Spot, time = Date.now(), duration = 50): Promise<void> {
  connection ??= cdp().send('Input.setIgnoreInputEvents', { ignore: false });
  await connection;
  await Promise.all([touch('touchStart', [spot], time), touch('touchEnd', [], time + duration)]);
}

export async function doubleTap(spot: Spot): Promise<void> {
  const start = Date.now();
  await tap(spot, start);
  await tap(spot, start + 150);
}
