import { createContext, useContext, useRef, useState, type ReactNode, type UIEvent } from 'react';
import { MdArrowUpward } from 'react-icons/md';
import styles from './HideOnScrollBottomBar.module.css';
import { useIsKeyboardOpen, useLayout } from './theme.ts';

/** Scrolling by less in one go changes nothing. */
const scrollThreshold = 8;

interface HideOnScrollProps {
  readonly children: ReactNode;
  readonly bar: ReactNode;
  /** Names what the body shows: something new begins with the bar. */
  readonly view?: string;
}

const ShowBarContext = createContext<() => void>(() => undefined);

/** Brings the bar back, as when a page turns to another list: nobody can scroll up at its top. */
export function useShowBottomBar(): () => void {
  return useContext(ShowBarContext);
}

/** A bar that makes room while the person scrolls down anywhere in the body, and a button back to the top. */
export function HideOnScrollBottomBar({ children, bar, view }: HideOnScrollProps) {
  const [isShown, setIsShown] = useState(true);
  const { isLandscape } = useLayout();
  // A turned device shows something new, too.
  const shown = `${view} ${isLandscape}`;
  const [lastShown, setLastShown] = useState(shown);
  if (shown !== lastShown) {
    setLastShown(shown);
    setIsShown(true);
  }
  const [showBar] = useState(() => () => setIsShown(true));
  const isBarShown = !useIsKeyboardOpen() && isShown;
  const scroller = useRef<Element | null>(null);
  const places = useRef(new WeakMap<Element, { readonly top: number; readonly width: number }>());
  const follow = (event: UIEvent) => {
    const element = event.target as Element;
    const { scrollTop: top, clientWidth: width } = element;
    const last = places.current.get(element) ?? { top: 0, width };
    places.current.set(element, { top, width });
    const change = top - last.top;
    // The browser has moved the list, to keep in sight what was there before it got another width.
    const isMoved = width !== last.width;
    if (Math.abs(change) < scrollThreshold && !isMoved) return;
    scroller.current = element;
    setIsShown(change < 0 || isMoved);
  };
  return (
    <div className={styles.scrollArea} onScrollCapture={follow}>
      <ShowBarContext value={showBar}>{children}</ShowBarContext>
      <button
        className={styles.toTop}
        data-shown={!isShown || undefined}
        aria-label="回到顶部"
        onClick={() => {
          scroller.current?.scrollTo({ top: 0, behavior: 'smooth' });
          setIsShown(true);
        }}
      >
        <MdArrowUpward />
      </button>
      <div className={styles.bar} data-shown={isBarShown || undefined} inert={!isBarShown}>
        {bar}
      </div>
    </div>
  );
}
