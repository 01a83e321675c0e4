import { useEffect, useEffectEvent, useState, type CSSProperties } from 'react';
import { MdOutlineImage } from 'react-icons/md';
import { AppCachedImage, ImagePlaceholder } from '../../../ui/AppImage.tsx';
import type { CanvasDocumentMeta } from '../canvasList.ts';
import { CanvasPreviews, thumbnailPathOf } from './preview.ts';
import styles from './CanvasThumbnailView.module.css';

interface CanvasThumbnailViewProps {
  readonly canvas: CanvasDocumentMeta;
  readonly fit?: 'cover' | 'contain';
  readonly cornerRadius?: number;
  /** `raised` marks a selected canvas, `lifted` a dragged one. */
  readonly frame?: 'raised' | 'lifted' | undefined;
  /** Of the picture without its margins. */
  readonly id?: string | undefined;
}

/** A canvas's picture in a list. It fills its parent and updates after each save. */
export function CanvasThumbnailView({
  canvas,
  fit = 'contain',
  cornerRadius = 0,
  frame,
  id,
}: CanvasThumbnailViewProps) {
  const { width, height, previewImagePath } = canvas;
  const ratio = width > 0 && height > 0 ? width / height : 1;
  const look = { '--ratio': ratio, borderRadius: cornerRadius } as CSSProperties;
  return (
    <span className={styles.box}>
      <span id={id} className={styles.picture} data-fit={fit} data-frame={frame} style={look}>
        {previewImagePath && (
          <AppCachedImage
            errorBackground={<MissingThumbnail canvas={canvas} />}
            url={thumbnailPathOf(canvas.id)}
            fit={fit === 'cover' ? 'cover' : 'fill'}
          />
        )}
      </span>
    </span>
  );
}

/** Recreates the thumbnail, which then appears by itself. */
function MissingThumbnail({ canvas }: { readonly canvas: CanvasDocumentMeta }) {
  const [hasFailed, setHasFailed] = useState(false);
  const restore = useEffectEvent(() => CanvasPreviews.restoreThumbnail(canvas));
  useEffect(() => {
    void restore().then((isThere) => setHasFailed(!isThere));
  }, []);
  return hasFailed ? <MdOutlineImage className={styles.missing} /> : <ImagePlaceholder />;
}
