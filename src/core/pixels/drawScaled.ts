import type { Rect, Size } from './geometry.ts';

interface Options {
  /** By default, the picture fills the canvas. */
  readonly place?: Rect;
  /** White background, for formats without transparency. */
  readonly isPaper?: boolean;
}

export function drawScaled(
  picture: ImageBitmap | OffscreenCanvas,
  { width, height }: Size,
  { place = { left: 0, top: 0, width, height }, isPaper = false }: Options = {},
): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  if (isPaper) {
    context.fillStyle = 'white';
    context.fillRect(0, 0, width, height);
  }
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, place.left, place.top, place.width, place.height);
  return canvas;
}
