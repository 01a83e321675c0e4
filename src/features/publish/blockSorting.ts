import { useRef, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import type { Point } from '../../core/pixels/geometry.ts';
import { useLift } from '../../ui/lift.ts';
import { unfocus } from '../../ui/theme.ts';
import { editor } from './editor.ts';
import styles from './PublishBlockList.module.css';

/** A tall block is carried as a low one, so that it finds its way between the others; in pixels. */
const carriedHeight = 120;
/** This close to its ends, the page scrolls along; in pixels. */
const scrollEdge = 72;
const scrollStep = 9;

interface Carried {
  readonly row: HTMLElement;
  readonly from: number;
  /** All rows as they lay when this one was taken. */
  readonly rows: readonly Readonly<{ element: HTMLElement; top: number; height: number }>[];
  /** How high it is now, and where the finger has hold of it. */
  readonly height: number;
  readonly grip: number;
  finger: Point;
  to: number;
  frame: number;
}

/**
 * Lets the blocks of a post be carried to another place. The rows move only by their styles until the block lies where
 * it belongs; then the post changes, and no pixel does.
 */
export function useBlockSorting(list: RefObject<HTMLElement | null>): void {
  const held = useRef<Carried>(undefined);
  const isSettling = useRef(false);

  const follow = (carried: Carried, y: number) => {
    const { row, from, rows, height, grip } = carried;
    const taken = rows[from]!;
    const top = y - list.current!.getBoundingClientRect().top - grip;
    const middle = top + height / 2;
    const others = rows.filter((other) => other !== taken);
    const isAbove = (other: (typeof rows)[number]) => {
      const free = other.top > taken.top ? other.top - taken.height : other.top;
      return middle > free + (height + other.height) / 2;
    };
    carried.to = others.filter(isAbove).length;
    row.style.translate = `0 ${top - taken.top}px`;
    for (const [index, { element, top: place }] of others.entries()) {
      const isBelowTaken = place > taken.top;
      const shift =
        isBelowTaken && index < carried.to ? -height : !isBelowTaken && index >= carried.to ? height : 0;
      element.style.translate = `0 ${shift}px`;
    }
  };

  useLift(list, true, {
    onLift(row, at) {
      if (isSettling.current) return false;
      unfocus();
      flushSync(() => editor().tidyTextBlocks());
      const elements = [...list.current!.children] as HTMLElement[];
      const rows = elements.map((element) => {
        return { element, top: element.offsetTop, height: element.offsetHeight };
      });
      const from = elements.indexOf(row);
      if (from < 0) return false;
      const height = Math.min(rows[from]!.height, carriedHeight);
      const grip = Math.min(at.y - row.getBoundingClientRect().top, height / 2);
      const carried: Carried = { row, from, rows, height, grip, finger: at, to: from, frame: 0 };
      held.current = carried;
      row.style.height = `${height}px`;
      row.dataset.carried = '';
      list.current!.classList.add(styles.sorting!);
      navigator.vibrate?.(10);
      const scroller = row.closest('[data-scroller]')!;
      // What is carried below the last block would make the page longer and longer.
      const shrunk = rows[from]!.height - height;
      const lowest = Math.max(scroller.scrollTop, scroller.scrollHeight - shrunk - scroller.clientHeight);
      const step = () => {
        const { top, bottom } = scroller.getBoundingClientRect();
        const { y } = carried.finger;
        const way = y < top + scrollEdge ? -scrollStep : y > bottom - scrollEdge ? scrollStep : 0;
        scroller.scrollTop = Math.min(lowest, scroller.scrollTop + way);
        // What lies around the blocks would hide it.
        follow(carried, Math.max(top, Math.min(bottom, y)));
        carried.frame = requestAnimationFrame(step);
      };
      step();
      return true;
    },
    onMove: (at) => (held.current!.finger = at),
    onEnd: (isDropped) => void settle(held.current!, isDropped),
  });

  const settle = async (carried: Carried, isDropped: boolean) => {
    const { row, from, rows, frame } = carried;
    const to = isDropped ? carried.to : from;
    cancelAnimationFrame(frame);
    isSettling.current = true;
    const passed = rows.slice(Math.min(from + 1, to), Math.max(from, to + 1));
    const way = passed.reduce((sum, { height }) => sum + height, 0) * Math.sign(to - from);
    if (!isDropped) for (const { element } of rows) if (element !== row) element.style.translate = '';
    const end = { translate: `0 ${way}px`, height: `${rows[from]!.height}px` };
    await row
      .animate(end, { duration: 200, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' })
      .finished.catch(() => {});
    list.current?.classList.remove(styles.sorting!);
    for (const { element } of rows) element.style.translate = '';
    row.style.height = '';
    delete row.dataset.carried;
    flushSync(() => editor().moveBlock(row.dataset.row!, to));
    isSettling.current = false;
  };
}
