import { useEffect, useState, type RefObject } from 'react';
import { container } from '../../../core/state.ts';
import { commentHighlightProvider } from './commentList.ts';

/** How long the comment stays highlighted. */
const litForMs = 2800;

/** Scrolls to the row and holds it there while pictures above it load, until the user scrolls. */
export function useHighlight(
  element: RefObject<HTMLElement | null>,
  isTarget: boolean,
  workId: number,
): boolean {
  const [isLit, setIsLit] = useState(false);
  useEffect(() => {
    const row = element.current!;
    // A covered page of the same work must not scroll.
    if (!isTarget || row.closest('[inert]')) return undefined;
    const stop = new AbortController();
    const { signal } = stop;
    const align = (behavior: ScrollBehavior) => row.scrollIntoView({ block: 'center', behavior });
    const sizes = new ResizeObserver(() => align('auto'));
    const begin = setTimeout(() => {
      setIsLit(true);
      align('smooth');
      const page = row.closest('[data-comment-scroll]') ?? row.parentElement!;
      setTimeout(() => !signal.aborted && sizes.observe(page), 400);
    }, 100);
    const leave = () => sizes.disconnect();
    for (const type of ['pointerdown', 'wheel']) addEventListener(type, leave, { signal, passive: true });
    const end = setTimeout(() => {
      setIsLit(false);
      container.controller(commentHighlightProvider(workId)).pointAt({});
    }, litForMs);
    return () => {
      stop.abort();
      sizes.disconnect();
      clearTimeout(begin);
      clearTimeout(end);
    };
  }, [element, isTarget, workId]);
  return isLit;
}
