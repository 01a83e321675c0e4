import type { ReactNode } from 'react';
import { MdArrowBackIosNew } from 'react-icons/md';
import { goHome } from '../core/navigation.ts';
import styles from './PageFrame.module.css';
import { usePage } from './PageStackView.tsx';
import { closeKeyboardOnClick } from './theme.ts';

interface BackButtonProps {
  /** By default, it leaves the page. */
  readonly onTap?: (() => unknown) | undefined;
}

/** Belongs in the top left corner, so that it has the same place on all pages. */
export function BackButton({ onTap }: BackButtonProps) {
  const { stack } = usePage();
  return (
    <button
      type="button"
      className={styles.back}
      aria-label="返回"
      onClick={onTap ?? (() => stack.back(goHome) || goHome())}
    >
      <MdArrowBackIosNew />
    </button>
  );
}

interface AppTopBarProps {
  readonly title?: string | undefined;
  /** Replaces the title. */
  readonly titleView?: ReactNode;
  /** Replaces the back button. */
  readonly leading?: ReactNode;
  readonly onBack?: BackButtonProps['onTap'];
  readonly actions?: ReactNode;
  /** As #RRGGBB. On a dark colour, the text and the back button are white. */
  readonly backgroundColor?: string;
  readonly foregroundColor?: string;
  /** Removes the background, for dark pages. */
  readonly transparent?: boolean;
}

/** The standard top bar with back button, title and actions. */
export function AppTopBar({
  title,
  titleView = title,
  leading,
  onBack,
  actions,
  backgroundColor = '#ffffff',
  foregroundColor,
  transparent = false,
}: AppTopBarProps) {
  return (
    <header
      className={styles.bar}
      data-dark={transparent || isDark(backgroundColor) || undefined}
      data-transparent={transparent || undefined}
      style={transparent ? undefined : { background: backgroundColor }}
    >
      <div className={styles.side}>{leading ?? <BackButton onTap={onBack} />}</div>
      <h1 className={styles.title} style={{ color: foregroundColor }}>
        {titleView}
      </h1>
      <div className={styles.side}>{actions}</div>
    </header>
  );
}

function isDark(color: string): boolean {
  const digits = /^#([\da-f]{6})$/i.exec(color)?.[1];
  if (digits === undefined) return false;
  const [red = 0, green = 0, blue = 0] = [0, 2, 4].map((at) => {
    const part = Number.parseInt(digits.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return (0.2126 * red + 0.7152 * green + 0.0722 * blue + 0.05) ** 2 <= 0.15;
}

interface AppPageFrameProps extends Pick<AppTopBarProps, 'title' | 'titleView' | 'actions'> {
  readonly children: ReactNode;
  /** Fixed at the bottom, for example a submit button. */
  readonly bottom?: ReactNode;
}

/** The standard page: a top bar, scrolling content, and an optional footer. */
export function AppPageFrame({ title, titleView, actions, children, bottom }: AppPageFrameProps) {
  return (
    <div className={styles.page} onClick={closeKeyboardOnClick}>
      <AppTopBar title={title} titleView={titleView} actions={actions} />
      <main className={styles.content}>{children}</main>
      {bottom !== undefined && <footer className={styles.bottom}>{bottom}</footer>}
    </div>
  );
}
