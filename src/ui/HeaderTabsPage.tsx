import { useEffectEvent, useLayoutEffect, useRef, useState, type CSSProperties, type ReactNode } from 'react';
import { clamp } from '../core/pixels/geometry.ts';
import styles from './HeaderTabsPage.module.css';
import { ScrollArea, useScroller, type ScrollAreaProps } from './ScrollArea.tsx';
import { useSwipe } from './swipe.ts';
import { AppTabBar } from './TabBar.tsx';

interface HeaderTabsProps {
  /** Stays at the top. Its content changes from white to dark while the header closes. */
  readonly bar: ReactNode;
  /** Behind the header. Stretches when the page is pulled down. */
  readonly background: ReactNode;
  /** Scrolls away under the bar. */
  readonly header: ReactNode;
  readonly tabs: readonly { readonly label: string; readonly content: ReactNode }[];
  readonly selectedIndex: number;
  readonly onSelect: (index: number) => void;
  /** For tabs with several parts: 1 asks for the next one, -1 for the previous one. By default, swipes change the tab. */
  readonly onSwipe?: (direction: 1 | -1) => void;
}

/**
 * A page with tabs below a header that closes on scrolling. Everything is in one scroll area, so the header only opens at
 * the top of a list. Each tab keeps its scroll position.
 */
export function HeaderTabsPage({
  onRefresh,
  ...parts
}: HeaderTabsProps & Pick<ScrollAreaProps, 'onRefresh'>) {
  return (
    <div className={styles.page}>
      <ScrollArea onRefresh={onRefresh}>
        <HeaderTabs {...parts} />
      </ScrollArea>
    </div>
  );
}

function HeaderTabs({
  bar,
  background,
  header,
  tabs,
  selectedIndex,
  onSelect,
  onSwipe = (direction) => {
    if (tabs[selectedIndex + direction]) onSelect(selectedIndex + direction);
  },
}: HeaderTabsProps) {
  const scroller = useScroller();
  const top = useRef<HTMLDivElement>(null);
  const barBox = useRef<HTMLDivElement>(null);
  const headerBox = useRef<HTMLDivElement>(null);
  /** Opened tabs, the latest last. */
  const [visited, setVisited] = useState([selectedIndex]);
  if (visited.at(-1) !== selectedIndex) {
    setVisited([...visited.filter((index) => index !== selectedIndex), selectedIndex]);
  }
  const direction = Math.sign(selectedIndex - (visited.at(-2) ?? selectedIndex));

  /** How far the page scrolls until the header is closed. */
  const closingDistance = () => headerBox.current!.offsetHeight - barBox.current!.offsetHeight;
  const offsets = useRef(new Map<number, number>());
  const shown = useRef(selectedIndex);
  const follow = useEffectEvent(() => {
    const offset = scroller?.scrollTop ?? 0;
    offsets.current.set(selectedIndex, offset);
    const closed = clamp(offset / closingDistance(), 0, 1);
    top.current!.style.setProperty('--closed', String(closed));
  });
  useLayoutEffect(() => {
    if (!scroller) return undefined;
    const onScroll = () => follow();
    scroller.addEventListener('scroll', onScroll, { passive: true });
    return () => scroller.removeEventListener('scroll', onScroll);
  }, [scroller]);

  const restorePlace = useEffectEvent(() => {
    if (shown.current === selectedIndex) return;
    const before = offsets.current.get(shown.current) ?? 0;
    const own = offsets.current.get(selectedIndex) ?? 0;
    shown.current = selectedIndex;
    // Leave the header as it is, unless this tab was scrolled further.
    const closed = closingDistance();
    const top = own > closed ? own : Math.min(before, closed);
    // If the position is the same, no scroll event will store it.
    offsets.current.set(selectedIndex, top);
    // Scroll to the top first, or the browser's scroll anchoring keeps the position of the last tab.
    scroller?.scrollTo({ top: 0, behavior: 'instant' });
    scroller?.scrollTo({ top, behavior: 'instant' });
  });
  useLayoutEffect(() => restorePlace(), [selectedIndex]);

  const swipe = useSwipe(onSwipe);
  return (
    <>
      <div ref={top} className={styles.top}>
        <header ref={barBox} className={styles.bar}>
          {bar}
        </header>
        <div ref={headerBox} className={styles.header}>
          <div className={styles.background}>{background}</div>
          {header}
        </div>
        <div className={styles.tabs}>
          <AppTabBar
            labels={tabs.map(({ label }) => label)}
            selectedIndex={selectedIndex}
            onSelect={onSelect}
          />
        </div>
      </div>
      {tabs.map(
        ({ label, content }, index) =>
          visited.includes(index) && (
            <div
              key={label}
              className={styles.panel}
              role="tabpanel"
              aria-label={label}
              hidden={index !== selectedIndex}
              style={{ '--direction': direction } as CSSProperties}
              {...swipe}
            >
              {content}
            </div>
          ),
      )}
    </>
  );
}
