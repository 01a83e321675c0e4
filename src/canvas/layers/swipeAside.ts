import { useEffect, useEffectEvent, type RefObject } from 'react';
import { slop } from '../../ui/lift.ts';

interface SwipeAside {
  /** Pixels moved to the right since the start. */
  readonly onMove: (distance: number) => void;
  /** With the last distance, since a busy page may not have rendered it yet. */
  readonly onEnd: (distance: number) => void;
  /** Returns whether the tap is handled, so that no button in the row gets it. */
  readonly onTap: () => boolean;
}

/** Makes a list row swipeable. It can still be tapped, dragged and scrolled. */
export function useSwipeAside(row: RefObject<HTMLElement | null>, pull: SwipeAside): void {
  const move = useEffectEvent(pull.onMove);
  const end = useEffectEvent(pull.onEnd);
  const tap = useEffectEvent(pull.onTap);
  useEffect(() => {
    const element = row.current!;
    const stop = new AbortController();
    const { signal } = stop;
    let start: { readonly x: number; readonly y: number; readonly id: number } | undefined;
    let isPulled = false;
    let distance = 0;
    const down = (event: PointerEvent) => {
      if (!event.isPrimary || event.button !== 0 || (event.target as Element).closest('input')) return;
      start = { x: event.clientX, y: event.clientY, id: event.pointerId };
      isPulled = false;
    };
    const follow = (event: PointerEvent) => {
      if (!start || event.pointerId !== start.id) return;
      const [x, y] = [event.clientX - start.x, event.clientY - start.y];
      if (!isPulled) {
        if (Math.hypot(x, y) < slop) return;
        if (Math.abs(x) <= Math.abs(y)) {
          start = undefined;
          return;
        }
        isPulled = true;
        element.setPointerCapture(start.id);
      }
      distance = x;
      move(x);
    };
    const up = ({ pointerId }: PointerEvent) => {
      if (pointerId !== start?.id) return;
      start = undefined;
      if (isPulled) end(distance);
    };
    // Keeps the browser from scrolling during a swipe.
    const touch = (event: TouchEvent) => {
      if (isPulled) event.preventDefault();
    };
    const click = (event: MouseEvent) => {
      // Ignore the click that follows a swipe.
      if (isPulled || tap()) event.stopPropagation();
      isPulled = false;
    };
    element.addEventListener('pointerdown', down, { signal });
    element.addEventListener('pointermove', follow, { signal });
    // On the window, since the list captures the pointer of a dragged row.
    addEventListener('pointerup', up, { signal });
    addEventListener('pointercancel', up, { signal });
    element.addEventListener('touchmove', touch, { signal, passive: false });
    element.addEventListener('click', click, { signal, capture: true });
    return () => stop.abort();
  }, [row]);
}
