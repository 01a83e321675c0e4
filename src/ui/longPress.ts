import { useEffect, useRef, type MouseEvent, type PointerEvent } from 'react';

/** How long a finger rests until it counts, in milliseconds, and how far it may move. */
const holdTime = 500;
const slop = 8;

export interface PressPoint {
  readonly x: number;
  readonly y: number;
}

/**
 * For an element that does something when it is held, or clicked with the other button. The tap that ends a long press
 * opens nothing. Without an action the browser's own menu stays.
 */
export function useLongPress(onHold: ((point: PressPoint) => unknown) | undefined) {
  const press = useRef<PressPoint & { readonly timer: ReturnType<typeof setTimeout> }>(undefined);
  const hasHeld = useRef(false);
  const release = () => clearTimeout(press.current?.timer);
  useEffect(() => release, []);
  return {
    onPointerDown: ({ clientX: x, clientY: y, isPrimary, button }: PointerEvent) => {
      release();
      hasHeld.current = false;
      if (!onHold || !isPrimary || button !== 0) return;
      const timer = setTimeout(() => {
        hasHeld.current = true;
        onHold({ x, y });
      }, holdTime);
      press.current = { x, y, timer };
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
      // A finger that rests brings both.
      if (!hasHeld.current) onHold({ x: event.clientX, y: event.clientY });
      hasHeld.current = true;
    },
    onClickCapture: (event: MouseEvent) => {
      if (hasHeld.current) event.stopPropagation();
      hasHeld.current = false;
    },
  };
}
