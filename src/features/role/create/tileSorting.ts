import { useRef, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import type { Point } from '../../../core/pixels/geometry.ts';
import { useLift } from '../../../ui/lift.ts';
import { unfocus } from '../../../ui/theme.ts';
import styles from './RoleMedia.module.css';

/** This close to its ends, the strip scrolls along; in pixels. */
const scrollEdge = 48;
const scrollStep = 7;

interface Carried {
  readonly tiles: readonly HTMLElement[];
  readonly from: number;
  /** From one tile to the next. */
  readonly step: number;
  /** Where the finger has taken hold of it, in the strip. */
  readonly start: number;
  finger: Point;
  to: number;
  frame: number;
}

/**
 * Lets the tiles of a strip, which are all as wide, be carried to another place. They move only by their styles until
 * the tile lies where it belongs.
 */
export function useTileSorting(
  strip: RefObject<HTMLElement | null>,
  onMove: (key: string, to: number) => void,
): void {
  const held = useRef<Carried>(undefined);

  const follow = (carried: Carried) => {
    const { tiles, from, step, start, finger } = carried;
    const { left, right } = strip.current!.getBoundingClientRect();
    const scroll =
      finger.x < left + scrollEdge ? -scrollStep : finger.x > right - scrollEdge ? scrollStep : 0;
    strip.current!.scrollBy(scroll, 0);
    const way = finger.x + strip.current!.scrollLeft - start;
    carried.to = Math.min(tiles.length - 1, Math.max(0, from + Math.round(way / step)));
    for (const [index, tile] of tiles.entries()) {
      const makesRoom = Math.sign(carried.to - from) * Math.sign(index - from) > 0;
      const isPassed = makesRoom && Math.abs(index - from) <= Math.abs(carried.to - from);
      const shift = index === from ? way : isPassed ? Math.sign(from - index) * step : 0;
      tile.style.translate = `${shift}px`;
    }
  };

  useLift(strip, true, {
    onLift(tile, at) {
      const tiles = [...strip.current!.querySelectorAll<HTMLElement>('[data-key]')];
      // Alone it has nowhere to go, and the last one may still be on its way.
      if (held.current || tiles.length < 2) return false;
      unfocus();
      const from = tiles.indexOf(tile);
      const step = tiles[1]!.offsetLeft - tiles[0]!.offsetLeft;
      const start = at.x + strip.current!.scrollLeft;
      const carried: Carried = { tiles, from, step, start, finger: at, to: from, frame: 0 };
      held.current = carried;
      tile.dataset.carried = '';
      strip.current!.classList.add(styles.sorting!);
      navigator.vibrate?.(10);
      const go = () => {
        follow(carried);
        carried.frame = requestAnimationFrame(go);
      };
      go();
      return true;
    },
    onMove: (at) => (held.current!.finger = at),
    onEnd: (isDropped) => void settle(held.current!, isDropped),
  });

  const settle = async ({ tiles, from, step, frame, ...carried }: Carried, isDropped: boolean) => {
    cancelAnimationFrame(frame);
    const to = isDropped ? carried.to : from;
    const tile = tiles[from]!;
    if (!isDropped) for (const other of tiles) if (other !== tile) other.style.translate = '';
    const end = { translate: `${(to - from) * step}px` };
    await tile
      .animate(end, { duration: 200, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' })
      .finished.catch(() => undefined);
    strip.current?.classList.remove(styles.sorting!);
    for (const other of tiles) other.style.translate = '';
    delete tile.dataset.carried;
    flushSync(() => onMove(tile.dataset.key!, to));
    held.current = undefined;
  };
}
