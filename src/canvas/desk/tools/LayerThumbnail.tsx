import { useEffect, useState } from 'react';
import type { Pixels, Size } from '../../../core/pixels/geometry.ts';
import { PixelsView } from '../../controls/PixelsView.tsx';
import type { DrawingEngine } from '../../../core/drawing/engine.ts';
import styles from './LayerThumbnail.module.css';

/** In logical pixels. */
const side = 44;

interface LayerThumbnailProps {
  readonly engine: DrawingEngine;
  readonly document: Size;
  readonly layerId: string;
  /** Changes with the layer's pixels. */
  readonly version: number;
}

export function LayerThumbnail({ engine, document, layerId, version }: LayerThumbnailProps) {
  const [pixels, setPixels] = useState<Pixels>();
  useEffect(() => {
    let isCurrent = true;
    engine.tools.document.thumbnail(Number(layerId), side * 2).then(
      (answer) => isCurrent && setPixels(answer),
      // The layer may be gone by now.
      () => undefined,
    );
    return () => {
      isCurrent = false;
    };
  }, [engine, layerId, version]);
  const scale = side / Math.max(document.width, document.height);
  const size = { width: document.width * scale, height: document.height * scale };
  return <PixelsView pixels={pixels} className={styles.thumbnail} style={size} />;
}
