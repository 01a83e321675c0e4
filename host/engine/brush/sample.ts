import type { Pixels } from '../../../src/core/pixels/geometry.ts';
import type { StrokeSettings } from './settings.ts';
import type { BrushImages } from './images.ts';
import { Stroke, type PenPoint } from './stroke.ts';

/**
 * A stroke that shows what a brush is like: a wave, light at both ends. At the lower right it leaves room for a name.
 */
export function samplePoints(width: number, height: number, margin: number): PenPoint[] {
  const count = 80;
  return Array.from({ length: count + 1 }, (_, index) => {
    const part = index / count;
    const swing = Math.max(0, height / 2 - margin) * 0.7;
    return {
      x: margin + (width - 2 * margin) * part,
      y: height / 2 + swing * Math.sin(part * Math.PI * 2),
      pressure: 0.15 + 0.85 * Math.sin(part * Math.PI) ** 0.8,
      tilt: 0,
      azimuth: 0,
      twist: 0,
      time: index * 8,
    };
  });
}

/** Draws a brush's sample stroke, on a transparent background or over some paint. */
export function drawSample(
  brush: StrokeSettings,
  images: BrushImages,
  color: readonly [number, number, number],
  width: number,
  height: number,
  under: Pixels = { width, height, data: new Uint8ClampedArray(width * height * 4) },
): Pixels {
  const pixels = { ...under, data: under.data.slice() };
  const stroke = new Stroke({ brush, images, color, erases: false, width, height, seed: 1, under });
  stroke.add(samplePoints(width, height, Math.min(height * 0.3, 8 + brush.size * 0.6)));
  stroke.end();
  stroke.layOn(under, pixels, { left: 0, top: 0, width, height }, { keepsAlpha: false });
  stroke.release();
  return pixels;
}

/** Lines of paint for smudging brushes, which have no visible effect on a transparent background. */
export function paintedLines(width: number, height: number): Pixels {
  const data = new Uint8ClampedArray(width * height * 4);
  for (let i = 0; i < width * height; i += 1) {
    const part = (i % width) / width;
    if ([0.3, 0.5, 0.7].some((line) => Math.abs(part - line) < 0.02)) data.set([30, 90, 200, 255], i * 4);
  }
  return { width, height, data };
}
