import { useEffect, useRef, type MouseEvent } from 'react';
import type { Point } from '../core/pixels/geometry.ts';

/** A second tap within this time makes a double tap, in milliseconds. */
const doubleTapTime = 280;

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
