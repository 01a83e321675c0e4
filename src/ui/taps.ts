import { useEffect, useRef, type MouseEvent } from 'react';
import { distance, type Point } from '../core/pixels/geometry.ts';

/** A second tap within this time makes a double tap, in milliseconds. */
const doubleTapTime = 280;
/** How far apart two taps of a finger are that aims at one place, in pixels. */
const sameSpot = 30;

/** For elements that tell one tap from two. A single one waits a moment; the keyboard's doesn't. */
export function useTaps({
  onTap,
  onDoubleTap,
}: {
  readonly onTap?: () => unknown;
  readonly onDoubleTap: (point: Point) => unknown;
}): (event: MouseEvent) => void {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return ({ clientX: x, clientY: y, detail }) => {
    if (detail === 0) {
      onTap?.();
      return;
    }
    if (timer.current !== undefined) {
      clearTimeout(timer.current);
      timer.current = undefined;
      onDoubleTap({ x, y });
      return;
    }
    timer.current = setTimeout(() => {
      timer.current = undefined;
      onTap?.();
    }, doubleTapTime);
  };
}

/** For what opens or closes below a finger: the click that it still brings would fall on something else. */
export function ignoreNextClick(): void {
  const end = () => {
    removeEventListener('click', ignore, true);
    removeEventListener('pointerdown', end, true);
  };
  const ignore = (event: globalThis.MouseEvent) => {
    // The keyboard has nothing to do with it.
    if (event.detail === 0) return;
    drop(event);
    end();
  };
  addEventListener('click', ignore, true);
  addEventListener('pointerdown', end, true);
}

let last = { x: 0, y: 0, time: -Infinity, isQuick: false };

/** Safari on iPhones and iPads doesn't count clicks: to it, each is the first. */
function isUncounted({ clientX: x, clientY: y, timeStamp, detail }: globalThis.MouseEvent): boolean {
  const isSoon = timeStamp - last.time < doubleTapTime && distance({ x, y }, last) < sameSpot;
  return isSoon && detail === 1 && navigator.vendor.startsWith('Apple');
}

if (typeof document !== 'undefined') {
  const count = (event: globalThis.MouseEvent) => {
    const { clientX: x, clientY: y, timeStamp: time, detail } = event;
    last = { x, y, time, isQuick: detail > 1 || isUncounted(event) };
  };
  addEventListener('click', count, true);
}

/** Whether the click that just happens is a later one of several quick taps at the same place. */
export const isQuickTap = (): boolean => last.isQuick;

/**
 * For what comes or goes below a finger: quick taps that follow aren't meant for what lies there then. Pages and dialogs
 * do so by themselves.
 */
export function ignoreQuickTaps(): void {
  const ignore = (event: globalThis.MouseEvent) => {
    if (isQuickTap()) drop(event);
    else removeEventListener('click', ignore, true);
  };
  addEventListener('click', ignore, true);
}

/** The same above a drawing, which takes what touches it at once: the second half of a double tap would leave a dot. */
export function ignoreQuickTouches(tap: Point & { readonly time: number } = last): void {
  let { time } = tap;
  const ignore = (event: globalThis.PointerEvent) => {
    const { clientX: x, clientY: y, timeStamp } = event;
    if (timeStamp - time < doubleTapTime && distance({ x, y }, tap) < sameSpot) {
      time = timeStamp;
      drop(event);
    } else removeEventListener('pointerdown', ignore, true);
  };
  addEventListener('pointerdown', ignore, true);
}

function drop(event: globalThis.MouseEvent): void {
  event.stopPropagation();
  event.preventDefault();
}
