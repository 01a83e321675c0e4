import { useState, type UIEvent } from 'react';

/* For rows of pages that scroll sideways and snap to each page. */

/** The index of the visible page. A fraction between two pages. */
export const pageAt = ({ scrollLeft, clientWidth }: Element) => scrollLeft / Math.max(1, clientWidth);

/** The index of the visible page, and the row's scroll handler. */
export function useShownPage() {
  const [shown, setShown] = useState(0);
  const follow = ({ currentTarget }: UIEvent) => setShown(Math.round(pageAt(currentTarget)));
  return [shown, follow] as const;
}

const ends = new WeakMap<HTMLElement, () => void>();

/**
 * Scrolls smoothly to a page. WebKit would snap back to the old page if the layout changes meanwhile, so snapping is off
 * until the row arrives or is touched.
 */
export function slideTo(row: HTMLElement, page: number): void {
  const left = page * row.clientWidth;
  ends.get(row)?.();
  if (row.scrollLeft === left) return;
  row.style.scrollSnapType = 'none';
  const arrive = () => Math.abs(row.scrollLeft - left) < 2 && end();
  const end = () => {
    row.style.scrollSnapType = '';
    row.removeEventListener('scroll', arrive);
    row.removeEventListener('pointerdown', end);
    ends.delete(row);
  };
  ends.set(row, end);
  row.addEventListener('scroll', arrive);
  row.addEventListener('pointerdown', end);
  row.scrollTo({ left, behavior: 'smooth' });
}
