/** Shows the label of buttons without a text when a mouse rests on them. Returns a function that ends this. */
export function showTooltips(): () => void {
  const stop = new AbortController();
  const show = ({ target, pointerType }: PointerEvent) => {
    if (pointerType !== 'mouse' || !(target instanceof Element)) return;
    const button = target.closest<HTMLElement>('button, a, [role="button"]');
    const label = button?.getAttribute('aria-label');
    // A count doesn't say what it counts. The label can change with the button's state.
    if (label && !/\p{L}/u.test(button!.textContent)) button!.title = label;
  };
  document.addEventListener('pointerover', show, { signal: stop.signal });
  return () => stop.abort();
}
