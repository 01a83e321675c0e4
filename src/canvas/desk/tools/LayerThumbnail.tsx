import { useEffect, useRef } from 'react';
import type { DrawingEngine } from '../engine.ts';

/** In logical pixels. */
const side = 44;

interface LayerThumbnailProps {
  readonly engine: DrawingEngine;
  readonly document: { readonly width: number; readonly height: number };
  readonly layerId: string;
  /** Another one where the layer's pixels have changed. */
  readonly version: number;
}

export function LayerThumbnail({ engine, document, layerId, version }: LayerThumbnailProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isCurrent = true;
    const draw = async () => {
      const pixels = await engine.tools.document.thumbnail(Number(layerId), side * 2);
      const { width, height, data } = pixels;
      if (!isCurrent || !canvas.current) return;
      Object.assign(canvas.current, { width, height });
      const image = new ImageData(data as Uint8ClampedArray<ArrayBuffer>, width, height);
      canvas.current.getContext('2d')!.putImageData(image, 0, 0);
    };
    // The layer may be gone by now.
    draw().catch(() => undefined);
    return () => {
      isCurrent = false;
    };
  }, [engine, layerId, version]);
  const scale = side / Math.max(document.width, document.height);
  const size = { width: document.width * scale, height: document.height * scale };
  return <canvas ref={canvas} style={{ ...size, background: '#ffffff' }} />;
}
