import { useEffectEvent, useLayoutEffect, useRef, useState, type CSSProperties, type ReactNode } from 'react';
import { clamp } from '../core/pixels/geometry.ts';
import styles from './HeaderTabsPage.module.css';
import { ScrollArea, useScroller, type ScrollAreaProps } from './ScrollArea.tsx';
import { useSwipe } from './swipe.ts';
import { AppTabBar } from './TabBar.tsx';

interface HeaderTabsProps {
  /** Stays at the top. What lies in it goes from white to dark while the header closes. */
  readonly bar: ReactNode;
  /** Lies behind the header, and stretches when the page is pulled down. */
  readonly background: ReactNode;
  /** Scrolls away below the bar. */
  readonly header: ReactNode;
  readonly tabs: readonly { readonly label: string; readonly content: ReactNode }[];
  readonly selectedIndex: number;
  readonly onSelect: (index: number) => void;
  /** Where a tab has several parts: called when a finger has moved sideways, with 1 for what comes next, or -1. */
  readonly onSwipe?: (direction: 1 | -1) => void;
}

/**
 * A page with a header that closes while one scrolls, and tabs below it. All of it scrolls as one, so the header
 * can't open while a list is down. Each tab comes back at the place it was left at.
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
  /** Tabs in the order in which they were shown. */
  const [visited, setVisited] = useState([selectedIndex]);
  if (visited.at(-1) !== selectedIndex) {
    setVisited([...visited.filter((index) => index !== selectedIndex), selectedIndex]);
  }
  const direction = Math.sign(selectedIndex - (visited.at(-2) ?? selectedIndex));

  /** How far the header closes. */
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
    // The header stays as it is, unless this tab was left farther down.
    const closed = closingDistance();
    const top = own > closed ? own : Math.min(before, closed);
    // Where that is the place at which the last tab was left, nothing scrolls.
    offsets.current.set(selectedIndex, top);
    // A browser that holds on to what was in sight lets go of the last tab only where something really scrolls.
    scroller?.scrollTo({ top: 0, behavior: 'instant' });
    scroller?.scrollTo({ top, behavior: 'instant' });
  });
  useLayoutEffect(() => restorePlace(), [selectedIndex]);

  const swipe = useSwipe(onSwipe);
  return (
    <>
      <div ref={top} className={styles.top}>
        <div ref={barBox} className={styles.bar}>
          {bar}
        </div>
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
