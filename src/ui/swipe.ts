import { useRef, type PointerEvent } from 'react';

const swipeDistance = 60;

interface SwipeListeners {
  readonly onPointerDown: (event: PointerEvent) => void;
  readonly onPointerUp: (event: PointerEvent) => void;
  readonly onPointerCancel: () => void;
}

/** Calls back with 1 for a swipe to the next tab, or -1 for the previous one. */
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
