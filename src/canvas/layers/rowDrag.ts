import { useEffect, useEffectEvent, type RefObject } from 'react';

interface RowDrag {
  /** Sideways, in pixels; or up and down, once the row was held for a moment. */
  readonly onMove: (way: 'aside' | 'along', distance: number, y: number) => void;
  readonly onEnd: (way: 'aside' | 'along') => void;
  /** Answers whether the tap is used up, so that no button in the row gets it. */
  readonly onTap: () => boolean;
}

/** A finger that moves earlier scrolls the list; in milliseconds. */
const holdTime = 250;
/** A pointer that moves by less has tapped. */
const slop = 6;

/** Tells apart what a pointer wants of a row in a list: tap it, pull it aside, move it along, or scroll the list. */
export function useRowDrag(row: RefObject<HTMLElement | null>, drag: RowDrag): void {
  const move = useEffectEvent(drag.onMove);
  const end = useEffectEvent(drag.onEnd);
  const tap = useEffectEvent(drag.onTap);
  useEffect(() => {
    const element = row.current!;
    const stop = new AbortController();
    const { signal } = stop;
    let hold: ReturnType<typeof setTimeout> | undefined;
    let start: { readonly x: number; readonly y: number; readonly id: number } | undefined;
    let way: 'aside' | 'along' | undefined;
    const begin = (next: 'aside' | 'along') => {
      way = next;
      element.setPointerCapture(start!.id);
      navigator.vibrate?.(next === 'along' ? 8 : 0);
    };
    const down = (event: PointerEvent) => {
      if (!event.isPrimary || event.button !== 0 || (event.target as Element).closest('input')) return;
      start = { x: event.clientX, y: event.clientY, id: event.pointerId };
      way = undefined;
      if (event.pointerType !== 'touch') return;
      hold = setTimeout(() => {
        begin('along');
        move('along', 0, event.clientY);
      }, holdTime);
    };
    const follow = (event: PointerEvent) => {
      if (!start || event.pointerId !== start.id) return;
      const [x, y] = [event.clientX - start.x, event.clientY - start.y];
      if (!way) {
        if (Math.hypot(x, y) < slop) return;
        clearTimeout(hold);
        if (Math.abs(x) > Math.abs(y)) begin('aside');
        else if (event.pointerType === 'touch') return;
        else begin('along');
      }
      move(way!, way === 'aside' ? x : y, event.clientY);
    };
    const up = () => {
      clearTimeout(hold);
      start = undefined;
      if (way) end(way);
    };
    // The browser asks here whether it may scroll.
    const touch = (event: TouchEvent) => {
      if (way) event.preventDefault();
    };
    const click = (event: MouseEvent) => {
      // The click that follows a drag is none.
      if (way || tap()) event.stopPropagation();
      way = undefined;
    };
    element.addEventListener('pointerdown', down, { signal });
    element.addEventListener('pointermove', follow, { signal });
    element.addEventListener('pointerup', up, { signal });
    element.addEventListener('pointercancel', up, { signal });
    element.addEventListener('touchmove', touch, { signal, passive: false });
    element.addEventListener('click', click, { signal, capture: true });
    return () => {
      clearTimeout(hold);
      stop.abort();
    };
  }, [row]);
}
