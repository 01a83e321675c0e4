import { useState, type UIEvent } from 'react';

/* Rows of pages, each as wide as the row, which snaps to them. */

/** The number of the page that shows; between two numbers on the way from one to the next. */
export const pageAt = ({ scrollLeft, clientWidth }: Element) => scrollLeft / Math.max(1, clientWidth);

/** The number of the page that shows, and what the row calls when it scrolls. */
export function useShownPage() {
  const [shown, setShown] = useState(0);
  const follow = ({ currentTarget }: UIEvent) => setShown(Math.round(pageAt(currentTarget)));
  return [shown, follow] as const;
}

const ends = new WeakMap<HTMLElement, () => void>();

/**
 * Scrolls smoothly to a page. WebKit breaks such a scroll off when anything is laid out meanwhile, and goes back to the page
 * that it came from; so the row snaps again only when it is there, or held.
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
