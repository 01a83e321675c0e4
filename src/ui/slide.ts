const ends = new WeakMap<HTMLElement, () => void>();

/**
 * Scrolls smoothly in a row that snaps to its items. WebKit breaks such a scroll off when anything is laid out meanwhile,
 * and goes back to the item that it came from; so the row snaps again only when it is there, or held.
 */
export function slideTo(row: HTMLElement, left: number): void {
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
