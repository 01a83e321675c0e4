import { useState, type CSSProperties, type ReactNode } from 'react';
import { MdFavorite, MdFavoriteBorder } from 'react-icons/md';
import { formatCompactCount } from '../../core/format.ts';
import styles from './LikeButton.module.css';

interface LikeButtonProps {
  readonly isActive: boolean;
  readonly count: number;
  /** Changes what the button shows, which it never does by itself; without it the button is only a sign. */
  readonly onTap?: () => unknown;
  /** Sizes in pixels. */
  readonly iconSize?: number;
  readonly countFontSize?: number;
  readonly activeIcon?: ReactNode;
  readonly inactiveIcon?: ReactNode;
  readonly activeColor?: string;
  readonly countColor?: string;
  readonly showZero?: boolean;
  readonly countFormatter?: (count: number) => string;
  /** Words in the place of the count. */
  readonly labelBuilder?: (isActive: boolean) => string;
  /** What it does, for a screen reader. */
  readonly name?: string;
}

/** Likes or collects something; it bursts with joy when that happens. */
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
  const [before, setBefore] = useState({ isActive, bursts: 0 });
  if (before.isActive !== isActive) setBefore({ isActive, bursts: before.bursts + Number(isActive) });
  const look = {
    '--size': `${iconSize}px`,
    '--active': activeColor,
    '--count-color': countColor,
    fontSize: countFontSize,
  } as CSSProperties;
  const text =
    labelBuilder?.(isActive) ?? (count > 0 || (showZero && count === 0) ? countFormatter(count) : '');
  return (
    <button
      type="button"
      className={styles.button}
      style={look}
      aria-pressed={isActive}
      aria-label={labelBuilder?.(isActive) ?? (isActive ? `取消${name}` : name)}
      disabled={!onTap}
      onClick={() => void onTap?.()}
    >
      <span className={styles.icon} data-active={isActive || undefined}>
        {isActive ? activeIcon : inactiveIcon}
        {isActive && before.bursts > 0 && <span key={before.bursts} className={styles.burst} />}
      </span>
      {text !== '' && <span className={styles.count}>{text}</span>}
    </button>
  );
}
