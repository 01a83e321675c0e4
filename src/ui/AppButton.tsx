import { useRef, type CSSProperties, type ReactNode } from 'react';
import { repeatMs } from '../core/doubleTap.ts';
import styles from './AppButton.module.css';

export type AppButtonType =
  | 'primary'
  | 'primaryShadow'
  | 'gradient'
  | 'dark'
  | 'outline'
  | 'outlineDark'
  | 'outlineShadow'
  | 'light'
  | 'text'
  | 'glass'
  | 'white'
  | 'danger';

interface AppButtonProps {
  readonly children: ReactNode;
  /** For screen readers, if the text doesn't say enough. */
  readonly name?: string | undefined;
  readonly type?: AppButtonType;
  readonly onTap?: (() => unknown) | undefined;
  readonly enabled?: boolean;
  /** Makes it the form's submit button, so that Enter in a field taps it. */
  readonly submits?: boolean;
  /** Shown after the text. */
  readonly trailing?: ReactNode;
  /** Sizes are in pixels. Without a width, the button fills its parent. */
  readonly width?: number;
  readonly height?: number;
  readonly cornerRadius?: number;
  readonly fontSize?: number;
  readonly fontWeight?: number;
  readonly textColor?: string;
  readonly disabledBackgroundColor?: string;
  readonly disabledTextColor?: string;
}

/** The app's standard button. Ignores the second tap of a double tap. */
export function AppButton({
  children,
  name,
  type = 'primary',
  onTap,
  enabled = true,
  submits = false,
  trailing,
  width,
  height = 46,
  cornerRadius = 24,
  fontSize = 16,
  fontWeight = 500,
  textColor,
  disabledBackgroundColor,
  disabledTextColor,
}: AppButtonProps) {
  const lastTap = useRef(-Infinity);
  const look = {
    // Large text widens the button instead of being cut off.
    ...(width !== undefined && { flex: 'none', width: 'fit-content', minWidth: width }),
    height,
    borderRadius: cornerRadius,
    fontSize: `${fontSize / 16}rem`,
    fontWeight,
    '--given-ink': textColor,
    '--disabled-back': disabledBackgroundColor,
    '--disabled-ink': disabledTextColor,
  } as CSSProperties;
  return (
    <button
      type={submits ? 'submit' : 'button'}
      className={styles.button}
      style={look}
      data-type={type}
      aria-label={name}
      disabled={!enabled}
      onClick={({ timeStamp }) => {
        // Otherwise a double tap could send something twice.
        if (timeStamp - lastTap.current < repeatMs) return;
        lastTap.current = timeStamp;
        onTap?.();
      }}
    >
      <span className={styles.label}>{children}</span>
      {trailing}
    </button>
  );
}
