import { useEffect, useState, type RefObject } from 'react';
import { container } from '../../../core/state.ts';
import { commentHighlightProvider } from './commentList.ts';

/** How long the comment that a page was opened for stays lit, in milliseconds. */
const litFor = 2800;

/** Brings the row into sight, and keeps it there while pictures above it load, until the person scrolls. */
export function useLocating(
  element: RefObject<HTMLElement | null>,
  isTarget: boolean,
  workId: number,
): boolean {
  const [isLit, setIsLit] = useState(false);
  useEffect(() => {
    const row = element.current!;
    // The work may be open on a covered page, too, which stays where it was.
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
    }, litFor);
    return () => {
      stop.abort();
      sizes.disconnect();
      clearTimeout(begin);
      clearTimeout(end);
    };
  }, [element, isTarget, workId]);
  return isLit;
}
