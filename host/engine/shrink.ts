import { intersect, type Rect } from '../../src/core/pixels/geometry.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';

/** Pixels that were copied from a surface. */
export interface Piece {
  readonly rect: Rect;
  readonly pixels: Uint32Array<ArrayBuffer>;
}

/** Halves the size. Each new pixel is the mean of four. */
export function halve(pixels: Uint32Array, { width, height }: Rect): Piece {
  const half = new Uint32Array(Math.ceil(width / 2) * Math.ceil(height / 2));
  const halfWidth = Math.ceil(width / 2);
  for (let y = 0; y < height; y += 2) {
    const below = y + 1 < height ? width : 0;
    for (let x = 0; x < width; x += 2) {
      const i = y * width + x;
      const beside = x + 1 < width ? 1 : 0;
      const [a, b, c, d] = [pixels[i]!, pixels[i + beside]!, pixels[i + below]!, pixels[i + below + beside]!];
      const isOpaque = (a & b & c & d) >>> 24 === 255;
      half[(y / 2) * halfWidth + x / 2] = isOpaque ? opaqueMean(a, b, c, d) : mean(a, b, c, d);
    }
  }
  return { pixels: half, rect: { left: 0, top: 0, width: halfWidth, height: Math.ceil(height / 2) } };
}

/** A part of a picture after halving it `level` times. */
export function shrinkPart(picture: Surface, part: Rect, level: number): Piece {
  const scale = 2 ** level;
  const left = Math.floor(part.left / scale) * scale;
  const top = Math.floor(part.top / scale) * scale;
  const right = Math.ceil((part.left + part.width) / scale) * scale;
  const bottom = Math.ceil((part.top + part.height) / scale) * scale;
  let rect = intersect({ left, top, width: right - left, height: bottom - top }, picture.whole)!;
  let pixels = picture.cut(rect) ?? new Uint32Array(rect.width * rect.height);
  for (let i = 0; i < level; i += 1) ({ pixels, rect } = halve(pixels, rect));
  return { pixels, rect: { ...rect, left: left / scale, top: top / scale } };
}

/** Weights colours by alpha, so that transparent pixels don't darken edges. */
function mean(a: number, b: number, c: number, d: number): number {
  const alphaA = a >>> 24;
  const alphaB = b >>> 24;
  const alphaC = c >>> 24;
  const alphaD = d >>> 24;
  const alpha = alphaA + alphaB + alphaC + alphaD;
  if (alpha < 2) return 0;
  let word = Math.round(alpha / 4) << 24;
  for (let shift = 0; shift < 24; shift += 8) {
    const sum =
      ((a >>> shift) & 255) * alphaA +
      ((b >>> shift) & 255) * alphaB +
      ((c >>> shift) & 255) * alphaC +
      ((d >>> shift) & 255) * alphaD;
    word |= Math.round(sum / alpha) << shift;
  }
  return word >>> 0;
}

/** Handles two channels at a time. */
function opaqueMean(a: number, b: number, c: number, d: number): number {
  const redBlue = (a & 0xff00ff) + (b & 0xff00ff) + (c & 0xff00ff) + (d & 0xff00ff) + 0x20002;
  const green = (a & 0xff00) + (b & 0xff00) + (c & 0xff00) + (d & 0xff00) + 0x200;
  return (((redBlue >>> 2) & 0xff00ff) | ((green >>> 2) & 0xff00) | 0xff000000) >>> 0;
}
