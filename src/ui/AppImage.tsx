import { useState, type CSSProperties, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react';
import { MdRefresh } from 'react-icons/md';
import { isLocalFile } from '../core/files.ts';
import styles from './AppImage.module.css';
import { usePicture } from './usePicture.ts';

interface AppCachedImageProps {
  /** An address of the network, or the path of a file on the device, which begins with "/". */
  readonly url: string;
  /** Sizes in pixels. What isn't given fills the parent or, where that has no height, follows the picture. */
  readonly width?: number;
  readonly height?: number;
  readonly borderRadius?: number | string;
  readonly fit?: 'cover' | 'contain' | 'fill';
  /** Where the picture lies in its box, as CSS says it. */
  readonly alignment?: string;
  /** What a screen reader calls it; without it, the picture is decoration. */
  readonly label?: string;
  readonly placeholder?: ReactNode;
  readonly errorBackground?: ReactNode;
  /** The width that is asked for, in pixels of the device, where it differs from the one shown. */
  readonly decodeWidth?: number | undefined;
  /** In milliseconds. */
  readonly fadeInDuration?: number;
  /** Whose picture it is, for the log. */
  readonly businessTag?: string;
  /** A failed picture shows a button in words, not only a symbol. */
  readonly showReloadButton?: boolean;
}

/** Every picture that the app shows from the network or from the device. */
export function AppCachedImage({
  url,
  width,
  height,
  borderRadius,
  fit = 'cover',
  alignment,
  label = '',
  placeholder = <ImagePlaceholder />,
  errorBackground = <span className={styles.blank} />,
  decodeWidth = neededWidth(width, height),
  fadeInDuration = 150,
  businessTag,
  showReloadButton = false,
}: AppCachedImageProps) {
  // Drawings have no smaller copies.
  const isDrawing = (URL.parse(url)?.pathname ?? url).toLowerCase().endsWith('.svg');
  const picture = usePicture({ url, width: isDrawing ? undefined : decodeWidth, businessTag });
  const { hasWaited, retry } = picture;
  // A file of the device may turn out to be no picture.
  const [brokenSrc, setBrokenSrc] = useState<string>();
  const src = picture.src === brokenSrc ? undefined : picture.src;
  const hasFailed = picture.hasFailed || (picture.src !== undefined && src === undefined);
  const look: CSSProperties = {
    objectFit: fit,
    objectPosition: alignment,
    animationDuration: hasWaited ? `${fadeInDuration}ms` : undefined,
    // Without a placeholder there was nothing that the picture could take over from.
    ...(placeholder === null && { '--fill': 'transparent' }),
  };
  return (
    <span className={styles.box} style={{ width, height, borderRadius }}>
      {src !== undefined && (
        <img
          className={styles.picture}
          style={look}
          src={src}
          alt={label}
          onError={() => setBrokenSrc(src)}
        />
      )}
      {src === undefined && (hasFailed ? errorBackground : placeholder)}
      {hasFailed && !isLocalFile(url) && <Reload onTap={retry} inWords={showReloadButton} />}
    </span>
  );
}

function neededWidth(width: number | undefined, height: number | undefined): number | undefined {
  if (width === undefined && height !== undefined) return undefined;
  return Math.trunc(Math.max(width ?? innerWidth, height ?? 0) * devicePixelRatio);
}

/** Shimmers until a picture is there. */
export function ImagePlaceholder() {
  return <span className={styles.blank} data-shimmer />;
}

interface ReloadProps {
  readonly onTap: () => void;
  readonly inWords: boolean;
}

/** Covers the picture's place. It may lie in a card that is a button itself. */
function Reload({ onTap, inWords }: ReloadProps) {
  const reload = (event: MouseEvent | KeyboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onTap();
  };
  return (
    <span
      className={styles.reload}
      role="button"
      tabIndex={0}
      aria-label="重新加载图片"
      onClick={reload}
      onKeyDown={(event) => (event.key === 'Enter' || event.key === ' ') && reload(event)}
    >
      {inWords ? (
        <span className={styles.reloadButton}>
          <MdRefresh />
          <span>重新加载</span>
        </span>
      ) : (
        <MdRefresh />
      )}
    </span>
  );
}
