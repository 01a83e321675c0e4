import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react';

/** Height that a row takes up, with the gap to the next. */
const slot = 68;
/** This close to its ends, the list scrolls along with a row that is dragged. */
const scrollEdge = 40;
/** In pixels a frame. */
const scrollStep = 6;

interface Held {
  readonly from: number;
  /** How far the pointer has moved, and where it is. */
  readonly distance: number;
  readonly y: number;
  /** Where the list was scrolled to at first. */
  readonly scroll: number | undefined;
}

interface Move<T> {
  readonly rows: readonly T[];
  readonly from: number;
  /** How far the row is from its place, in pixels. */
  readonly offset: number;
  readonly isDropped: boolean;
}

/**
 * Lets people drag the rows of a list to other places. Where a row was dropped it stays until the list comes in its new
 * order.
 */
export function useSorting<T>(
  list: RefObject<HTMLElement | null>,
  rows: readonly T[],
  onMove: (from: number, to: number) => void,
) {
  const held = useRef<Held>(undefined);
  const [move, setMove] = useState<Move<T>>();
  if (move?.isDropped && move.rows !== rows) setMove(undefined);
  const isHeld = move !== undefined && !move.isDropped;

  const offsetOf = ({ from, distance, scroll }: Held) => {
    const { scrollTop } = list.current!;
    const offset = distance + scrollTop - (scroll ?? scrollTop);
    // Beyond its ends, the list would hide the row.
    return Math.min((rows.length - 1 - from) * slot, Math.max(-from * slot, offset));
  };
  const follow = useEffectEvent(() => {
    if (!held.current) return;
    const element = list.current!;
    held.current = { ...held.current, scroll: held.current.scroll ?? element.scrollTop };
    const { from, y } = held.current;
    const { top, bottom } = element.getBoundingClientRect();
    if (y < top + scrollEdge) element.scrollBy(0, -scrollStep);
    else if (y > bottom - scrollEdge) element.scrollBy(0, scrollStep);
    const offset = offsetOf(held.current);
    if (offset !== move?.offset) setMove({ rows, from, offset, isDropped: false });
  });
  useEffect(() => {
    if (!isHeld) return undefined;
    // With every frame, since the list also scrolls under a finger that is still.
    const next = () => {
      follow();
      frame = requestAnimationFrame(next);
    };
    let frame = requestAnimationFrame(next);
    return () => cancelAnimationFrame(frame);
  }, [isHeld]);

  const placeOf = ({ from, offset }: { readonly from: number; readonly offset: number }) =>
    from + Math.round(offset / slot);
  return {
    isSorting: move !== undefined,
    heldIndex: isHeld ? move.from : undefined,
    /** How far a row is from its place: those between make room for the one that is dragged. */
    shiftOf(index: number): number {
      if (!move) return 0;
      const to = placeOf(move);
      if (index === move.from) return move.offset;
      if (index > move.from && index <= to) return -slot;
      return index < move.from && index >= to ? slot : 0;
    },
    drag(from: number, distance: number, y: number): void {
      if (!held.current) setMove({ rows, from, offset: 0, isDropped: false });
      held.current = { from, distance, y, scroll: held.current?.scroll };
    },
    drop(): void {
      if (!held.current) return;
      const { from } = held.current;
      const to = placeOf({ from, offset: offsetOf(held.current) });
      held.current = undefined;
      setMove({ rows, from, offset: (to - from) * slot, isDropped: true });
      if (to !== from) onMove(from, to);
    },
  };
}
