import { useEffect, useEffectEvent, type CSSProperties } from 'react';
import { MdOutlineImage } from 'react-icons/md';
import { resolveStoredPath } from '../../../core/files.ts';
import { AppCachedImage } from '../../../ui/AppImage.tsx';
import type { CanvasDocumentMeta } from '../canvasList.ts';
import { CanvasAutosaveService } from './preview.ts';
import styles from './CanvasThumbnailView.module.css';

interface CanvasThumbnailViewProps {
  readonly canvas: CanvasDocumentMeta;
  readonly fit?: 'cover' | 'contain';
  readonly cornerRadius?: number;
  /** Raised for a selected canvas, lifted for one that is dragged. */
  readonly frame?: 'raised' | 'lifted' | undefined;
  /** Of the picture itself, without the space that it leaves. */
  readonly id?: string | undefined;
}

/** A small picture of a canvas, wherever canvases are listed. It fills its parent, and shows each new save by itself. */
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
            errorBackground={<MissingPreview canvas={canvas} />}
            url={resolveStoredPath(previewImagePath)}
            fit={fit === 'cover' ? 'cover' : 'fill'}
          />
        )}
      </span>
    </span>
  );
}

/** Makes the picture anew; it shows by itself when it is there. */
function MissingPreview({ canvas }: { readonly canvas: CanvasDocumentMeta }) {
  const repair = useEffectEvent(() => CanvasAutosaveService.repairWorkPreview(canvas));
  useEffect(() => void repair(), []);
  return <MdOutlineImage className={styles.missing} />;
}
