import type { Rect, Size } from './geometry.ts';

interface Ground {
  /** Where the picture lies; else it fills the canvas. */
  readonly place?: Rect;
  /** For formats without clear pixels, which would show them black. */
  readonly isPaper?: boolean;
}

/** A canvas of some size with a picture on it, as smooth as the browser can. */
export function drawScaled(
  picture: ImageBitmap | OffscreenCanvas,
  { width, height }: Size,
  { place = { left: 0, top: 0, width, height }, isPaper = false }: Ground = {},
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
