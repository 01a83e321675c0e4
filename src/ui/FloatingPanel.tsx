import type { CSSProperties, ReactNode } from 'react';
import { MdOutlinePushPin, MdPushPin } from 'react-icons/md';
import styles from './FloatingPanel.module.css';
import { usePullDown } from './pullDown.ts';
import { useLayout, type Layout } from './theme.ts';

interface FloatingPanelProps {
  readonly title: string;
  /** In pixels; a sheet is as wide as the screen. */
  readonly width: number;
  readonly isPinned: boolean;
  /** Without it, the panel stays where its parent has it. */
  readonly onTogglePinned?: (() => void) | undefined;
  readonly onClose: () => void;
  /** Stands beside the title. */
  readonly beside?: ReactNode;
  /** `PanelButton`s at the end of the title's row. */
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

/**
 * A panel of tools above a drawing. It floats where its parent puts it; on a phone held upright it is a sheet at the
 * lower edge, which can't be pinned, since it covers half of the drawing.
 */
export function FloatingPanel({
  title,
  width,
  isPinned,
  onTogglePinned,
  onClose,
  beside,
  actions,
  children,
}: FloatingPanelProps) {
  const isSheet = usePanelsAreSheets();
  const pull = usePullDown(() => {
    onClose();
    return true;
  });
  return (
    <section
      className={styles.panel}
      style={{ '--width': `${width}px` } as CSSProperties}
      aria-label={title}
      data-sheet={isSheet || undefined}
      {...(isSheet && pull)}
    >
      <header className={styles.header}>
        <h2>{title}</h2>
        {beside}
        {!isSheet && onTogglePinned && (
          <PanelButton label="固定面板" isOn={isPinned} onTap={onTogglePinned}>
            {isPinned ? <MdPushPin /> : <MdOutlinePushPin />}
          </PanelButton>
        )}
        {actions}
      </header>
      <div className={styles.body}>{children}</div>
    </section>
  );
}

/** Whether panels rise from the lower edge: a phone held upright has no room beside the drawing. */
export const panelsAreSheets = ({ isExpanded, isLandscape }: Layout): boolean => !isExpanded && !isLandscape;

export const usePanelsAreSheets = (): boolean => panelsAreSheets(useLayout());

interface PanelButtonProps {
  readonly label: string;
  readonly onTap?: (() => void) | undefined;
  /** For buttons that switch something on and off. */
  readonly isOn?: boolean;
  /** A symbol. */
  readonly children: ReactNode;
}

/** Without an action the button is dimmed. */
export function PanelButton({ label, onTap, isOn, children }: PanelButtonProps) {
  return (
    <button
      className={styles.button}
      aria-label={label}
      aria-pressed={isOn}
      disabled={!onTap}
      onClick={onTap}
    >
      {children}
    </button>
  );
}
