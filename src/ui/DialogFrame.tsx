import { useEffect, useId, useRef, type CSSProperties, type ReactNode } from 'react';
import styles from './DialogFrame.module.css';
import { usePage } from './PageStackView.tsx';
import { usePullDown } from './pullDown.ts';
import { useKeyboardInset } from './theme.ts';

export interface DialogLook {
  /** Whether a tap outside closes the dialog. */
  readonly isDismissible?: boolean;
  readonly isBackDismissible?: boolean;
  /** The colour over the page. */
  readonly barrier?: string;
  readonly blursBelow?: boolean;
}

export type DialogPlace = 'centre' | 'bottom' | 'right' | 'beside';

interface DialogFrameProps extends DialogLook {
  readonly place: DialogPlace;
  /** The element that a popover opens beside. */
  readonly anchorBox?: DOMRect;
  readonly children: ReactNode;
}

/** Dims the page and places the dialog. */
export function DialogFrame({
  place,
  isDismissible = true,
  isBackDismissible = true,
  barrier = 'var(--barrier)',
  blursBelow,
  anchorBox,
  children,
}: DialogFrameProps) {
  const page = usePage();
  const titleId = useId();
  const card = useRef<HTMLDivElement>(null);
  const keyboard = useKeyboardInset();
  const pull = usePullDown(() => {
    page.leave();
    return !page.isOpen;
  });
  useEffect(
    () => (isBackDismissible ? undefined : page.addLeaveGuard(() => false)),
    [page, isBackDismissible],
  );
  useEffect(() => {
    // Screen readers use the first heading as the dialog's name.
    const title = card.current?.querySelector('h1, h2, h3');
    if (title) title.id = titleId;
    if (!card.current?.contains(document.activeElement)) card.current?.focus({ preventScroll: true });
  }, [titleId]);
  return (
    <div
      className={styles.frame}
      data-place={place}
      style={anchorBox ? placeBeside(anchorBox) : ({ '--keyboard': `${keyboard}px` } as CSSProperties)}
    >
      <div
        className={styles.barrier}
        style={{ background: barrier, backdropFilter: blursBelow ? 'blur(6px)' : undefined }}
        onClick={() => isDismissible && (isBackDismissible ? page.leave() : page.close())}
      />
      <div
        ref={card}
        className={styles.card}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        {...(place === 'bottom' && isDismissible && pull)}
      >
        {children}
      </div>
    </div>
  );
}

/** Between a popover and its anchor, in pixels. */
const popoverGap = 6;

/** Aligns the popover with the anchor's outer edge, so that it opens towards the middle of the screen. */
function placeBeside({ left, right, top, bottom }: DOMRect) {
  const isRight = left + right > innerWidth;
  const isAbove = top + bottom > innerHeight * 1.2;
  return {
    flexDirection: isRight ? 'row-reverse' : 'row',
    alignItems: isAbove ? 'flex-end' : 'flex-start',
    paddingBottom: isAbove ? innerHeight - top + popoverGap : undefined,
    paddingTop: isAbove ? undefined : bottom + popoverGap,
    '--edge': `${isRight ? innerWidth - right : left}px`,
    '--origin': `${isRight ? 'right' : 'left'} ${isAbove ? 'bottom' : 'top'}`,
  } as CSSProperties;
}
