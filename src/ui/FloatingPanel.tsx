import type { CSSProperties, ReactNode } from 'react';
import { MdOutlinePushPin, MdPushPin } from 'react-icons/md';
import styles from './FloatingPanel.module.css';
import { usePullDown } from './pullDown.ts';
import { useLayout, type Layout } from './theme.ts';

interface FloatingPanelProps {
  readonly title: string;
  /** In pixels. A sheet is always as wide as the screen. */
  readonly width: number;
  readonly isPinned: boolean;
  /** Without it, there is no pin button. */
  readonly onTogglePinned?: (() => void) | undefined;
  readonly onClose: () => void;
  /** Beside the title. */
  readonly beside?: ReactNode;
  /** `PanelButton`s at the end of the title row. */
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

/**
 * A tool panel above a drawing. It floats where its parent places it. In portrait on a phone, it is a sheet at the bottom
 * instead, which can't be pinned because it covers half of the drawing.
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

/** Whether panels are sheets: a phone in portrait has no room beside the drawing. */
export const panelsAreSheets = ({ isExpanded, isLandscape }: Layout): boolean => !isExpanded && !isLandscape;

export const usePanelsAreSheets = (): boolean => panelsAreSheets(useLayout());

interface PanelButtonProps {
  readonly label: string;
  readonly onTap?: (() => void) | undefined;
  /** For toggle buttons. */
  readonly isOn?: boolean;
  readonly children: ReactNode;
}

/** Disabled without an action. */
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
