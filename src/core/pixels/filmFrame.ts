import { drawScaled } from './drawScaled.ts';
import { clamp } from './geometry.ts';

/* The frames of the film that shows how a work was drawn. */

/** More would make the film too long. */
export const maxFrames = 500;
/** For all frames together. */
export const maxFilmBytes = 20e6;

/** Frames are numbered from 1. */
export const frameName = (frame: number) => `${String(frame).padStart(8, '0')}.jpg`;

/** Undefined if the file isn't a frame. */
export function frameNumber(name: string): number | undefined {
  const digits = /^(\d+)\.jpg$/.exec(name)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

/** Of the longer side. */
const minLength = 240;

/**
 * Encodes a frame, at a smaller scale if it takes too many bytes. Also resolves to that scale, so that the next frame,
 * which looks much the same, can start with it.
 */
export async function encodeFrame(
  picture: ImageBitmap | OffscreenCanvas,
  maxBytes = maxFilmBytes / maxFrames,
  firstScale = 1,
): Promise<{ readonly jpeg: Blob; readonly scale: number }> {
  for (let scale = firstScale; ;) {
    const size = { width: Math.ceil(picture.width * scale), height: Math.ceil(picture.height * scale) };
    const sheet = drawScaled(picture, size, { isPaper: true });
    const jpeg = await sheet.convertToBlob({ type: 'image/jpeg', quality: 0.7 });
    if (jpeg.size <= maxBytes || Math.max(size.width, size.height) <= minLength) return { jpeg, scale };
    scale *= clamp(0.95 * Math.sqrt(maxBytes / jpeg.size), 0.5, 0.9);
  }
}
