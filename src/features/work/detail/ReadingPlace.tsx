import { useLayoutEffect, useRef, type ReactNode, type UIEvent } from 'react';

interface ReadingPlaceProps {
  /** A change replaces the children. */
  readonly isLandscape: boolean;
  readonly children: ReactNode;
}

/** When the device is turned, keeps the picture or comment on the screen that the user was looking at. */
export function ReadingPlace({ isLandscape, children }: ReadingPlaceProps) {
  const root = useRef<HTMLDivElement>(null);
  const part = useRef<string>(undefined);
  const follow = ({ target }: UIEvent) => {
    const scroller = target as HTMLElement;
    const { left, top, width, height } = scroller.getBoundingClientRect();
    const middle = document.elementFromPoint(left + width / 2, top + height / 2);
    const seen = middle?.closest<HTMLElement>('[data-part]');
    if (scroller.scrollTop <= 0) part.current = undefined;
    else if (seen && scroller.contains(seen)) part.current = seen.dataset.part;
  };
  useLayoutEffect(() => {
    if (!part.current) return;
    const shown = root.current!.querySelector(`[data-part="${CSS.escape(part.current)}"]`);
    shown?.scrollIntoView({ block: 'center' });
  }, [isLandscape]);
  return (
    <div ref={root} style={{ display: 'contents' }} onScrollCapture={follow}>
      {children}
    </div>
  );
}
