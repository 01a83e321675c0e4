import { createContext, useContext, useRef, useState, type ReactNode, type UIEvent } from 'react';
import { MdArrowUpward } from 'react-icons/md';
import styles from './motion.module.css';
import { useIsKeyboardOpen } from './theme.ts';

interface SpinnerProps {
  readonly size?: number;
  readonly color?: string;
  /** What a screen reader says; nothing where a text beside it says it already. */
  readonly label?: string;
}

const dots = Array.from({ length: 12 }, (_, index) => (index * Math.PI) / 6);

export function LoadingSpinner({ size = 24, color = 'var(--accent)', label = '正在加载' }: SpinnerProps) {
  return (
    <svg
      className={styles.spinner}
      viewBox="-12 -12 24 24"
      width={size}
      height={size}
      fill={color}
      role="img"
      aria-label={label}
      aria-hidden={label === ''}
    >
      {dots.map((angle, index) => (
        <circle
          key={angle}
          cx={9.6 * Math.sin(angle)}
          cy={-9.6 * Math.cos(angle)}
          r={1.9}
          opacity={0.15 + (0.85 * index) / (dots.length - 1)}
        />
      ))}
    </svg>
  );
}

interface PressScaleProps {
  readonly children: ReactNode;
  readonly onTap: () => unknown;
  /** What a screen reader calls it. */
  readonly label: string;
}

/** A card that shrinks a little under the finger. Buttons and links inside it keep their taps for themselves. */
export function PressScaleWrapper({ children, onTap, label }: PressScaleProps) {
  return (
    <div
      className={styles.press}
      onClick={({ target, currentTarget }) => {
        const control = (target as Element).closest('button, a, [role="link"]');
        if (!control || control === currentTarget.firstElementChild) onTap();
      }}
    >
      <button className={styles.cover} aria-label={label} />
      {children}
    </div>
  );
}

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
  const [lastView, setLastView] = useState(view);
  if (view !== lastView) {
    setLastView(view);
    setIsShown(true);
  }
  const [showBar] = useState(() => () => setIsShown(true));
  const isBarShown = !useIsKeyboardOpen() && isShown;
  const scroller = useRef<Element | null>(null);
  const offsets = useRef(new WeakMap<Element, number>());
  const follow = (event: UIEvent) => {
    const element = event.target as Element;
    const change = element.scrollTop - (offsets.current.get(element) ?? 0);
    offsets.current.set(element, element.scrollTop);
    if (Math.abs(change) < scrollThreshold) return;
    scroller.current = element;
    setIsShown(change < 0);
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
