import { useState, type CSSProperties, type ReactNode } from 'react';
import { MdFavorite, MdFavoriteBorder } from 'react-icons/md';
import { formatCompactCount } from '../../core/format.ts';
import styles from './LikeButton.module.css';

interface LikeButtonProps {
  readonly isActive: boolean;
  readonly count: number;
  /** Must update `isActive` itself. Without it, the button is disabled. */
  readonly onTap?: () => unknown;
  readonly iconSize?: number;
  readonly countFontSize?: number;
  readonly activeIcon?: ReactNode;
  readonly inactiveIcon?: ReactNode;
  readonly activeColor?: string;
  readonly countColor?: string;
  readonly showZero?: boolean;
  readonly countFormatter?: (count: number) => string;
  /** Replaces the count with a text. */
  readonly labelBuilder?: (isActive: boolean) => string;
  /** For screen readers. */
  readonly name?: string;
}

/** A toggle with a count and a small animation, for likes and collections. */
export function LikeButton({
  isActive,
  count,
  onTap,
  iconSize = 16,
  countFontSize = 12,
  activeIcon = <MdFavorite />,
  inactiveIcon = <MdFavoriteBorder />,
  activeColor = '#fa5151',
  countColor,
  showZero = false,
  countFormatter = formatCompactCount,
  labelBuilder,
  name = '点赞',
}: LikeButtonProps) {
  /** Only the user's own tap is celebrated: cached pages turn active when they are updated. */
  const [isTapped, setIsTapped] = useState(false);
  const look = {
    '--size': `${iconSize}px`,
    '--active': activeColor,
    '--count-color': countColor,
    fontSize: `${countFontSize / 16}rem`,
  } as CSSProperties;
  const text =
    labelBuilder?.(isActive) ?? (count > 0 || (showZero && count === 0) ? countFormatter(count) : '');
  return (
    <button
      type="button"
      className={styles.button}
      style={look}
      aria-pressed={isActive}
      aria-label={
        (labelBuilder?.(isActive) ?? (isActive ? `取消${name}` : name)) + (count > 0 ? `，${count}次` : '')
      }
      disabled={!onTap}
      onClick={() => {
        setIsTapped(!isActive);
        void onTap?.();
      }}
    >
      <span className={styles.icon} data-active={isActive || undefined}>
        {isActive ? activeIcon : inactiveIcon}
        {isActive && isTapped && (
          // A list that was hidden would show it once more.
          <span className={styles.burst} onAnimationEnd={() => setIsTapped(false)} />
        )}
      </span>
      {text !== '' && <span className={styles.count}>{text}</span>}
    </button>
  );
}
