import type { CSSProperties } from 'react';
import placeholder from '../assets/avatar-placeholder.svg';
import styles from './Avatar.module.css';
import { usePicture } from './usePicture.ts';

interface AvatarImageProps {
  /** A web address, or the path of a file on the device. */
  readonly url: string | undefined;
  /** The diameter in pixels, including the ring. */
  readonly size: number;
  readonly ringColor?: string;
  readonly ringWidth?: number;
  readonly backgroundColor?: string;
  readonly shadow?: string;
  readonly label?: string;
  readonly onTap?: () => unknown;
}

export function AvatarImage({
  url = '',
  size,
  ringColor,
  ringWidth = 0,
  backgroundColor,
  shadow,
  label = '用户头像',
  onTap,
}: AvatarImageProps) {
  const look = {
    width: size,
    height: size,
    padding: ringWidth,
    background: ringWidth > 0 ? ringColor : undefined,
    boxShadow: shadow,
    '--back': backgroundColor,
  } as CSSProperties;
  const picture =
    url === '' ? (
      <img className={styles.picture} src={placeholder} alt={label} />
    ) : (
      <LoadedPicture url={url} label={label} />
    );
  return onTap ? (
    <button type="button" className={styles.avatar} style={look} onClick={onTap}>
      {picture}
    </button>
  ) : (
    <span className={styles.avatar} style={look}>
      {picture}
    </span>
  );
}

function LoadedPicture({ url, label }: { readonly url: string; readonly label: string }) {
  const { src, hasFailed } = usePicture({ url, businessTag: label });
  const shown = hasFailed ? placeholder : src;
  return shown === undefined ? (
    <span className={styles.picture} role="img" aria-label={label} />
  ) : (
    <img className={styles.picture} src={shown} alt={label} />
  );
}
