import { useEffect, useRef, type MouseEvent, type PointerEvent } from 'react';
import type { Point } from '../core/pixels/geometry.ts';
import { ignoreNextClick } from './taps.ts';

/** How long a finger rests until it counts, in milliseconds, and how far it may move. */
const holdTime = 500;
const slop = 8;

interface Press extends Point {
  readonly timer: ReturnType<typeof setTimeout>;
  hasHeld: boolean;
}

/**
 * For an element that does something when it is held, or clicked with the other button. The tap that ends a long press
 * opens nothing. Without an action the browser's own menu stays.
 */
export function useLongPress(onHold: ((point: Point) => unknown) | undefined) {
  const press = useRef<Press>(undefined);
  const release = () => {
    clearTimeout(press.current?.timer);
    press.current = undefined;
  };
  useEffect(() => release, []);
  const hold = (point: Point) => {
    if (press.current) press.current.hasHeld = true;
    ignoreNextClick();
    onHold?.(point);
  };
  return {
    onPointerDown: ({ clientX: x, clientY: y, isPrimary, button }: PointerEvent) => {
      release();
      if (!onHold || !isPrimary || button !== 0) return;
      const timer = setTimeout(() => hold({ x, y }), holdTime);
      press.current = { x, y, timer, hasHeld: false };
    },
    onPointerMove: ({ clientX, clientY }: PointerEvent) => {
      const { x = clientX, y = clientY } = press.current ?? {};
      if (Math.hypot(clientX - x, clientY - y) > slop) release();
    },
    onPointerUp: release,
    onPointerCancel: release,
    onContextMenu: (event: MouseEvent) => {
      if (!onHold) return;
      event.preventDefault();
      // A finger that rests brings both, in either order.
      if (press.current?.hasHeld) return;
      clearTimeout(press.current?.timer);
      hold({ x: event.clientX, y: event.clientY });
    },
  };
}
