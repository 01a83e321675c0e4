import { useRef, type PointerEvent } from 'react';

/** A finger that moves this far sideways, in pixels, goes to the next tab. */
const swipeDistance = 60;

interface SwipeListeners {
  readonly onPointerDown: (event: PointerEvent) => void;
  readonly onPointerUp: (event: PointerEvent) => void;
  readonly onPointerCancel: () => void;
}

/** Calls with 1 or -1 when a finger has moved to the next or the previous tab. */
export function useSwipe(onSwipe: (direction: 1 | -1) => void): SwipeListeners {
  const start = useRef<PointerEvent>(undefined);
  const forget = () => (start.current = undefined);
  return {
    onPointerDown: (event) => {
      start.current = event.isPrimary && event.pointerType !== 'mouse' ? event : undefined;
    },
    onPointerUp: ({ clientX, clientY }) => {
      if (!start.current) return;
      const aside = clientX - start.current.clientX;
      const down = clientY - start.current.clientY;
      forget();
      if (Math.abs(aside) > Math.max(swipeDistance, 2 * Math.abs(down))) onSwipe(aside < 0 ? 1 : -1);
    },
    onPointerCancel: forget,
  };
}
