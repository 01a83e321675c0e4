import type { Pixels } from '../geometry.ts';

/** A head or a texture: its shape, and the colours of a head that paints with its own. */
export interface Mask {
  readonly width: number;
  readonly height: number;
  readonly alpha: Uint8Array;
  /** Straight RGBA of the same size. */
  readonly colors?: Uint8ClampedArray;
  /** The part of the width that counts as the brush's size; baked heads leave a margin. */
  readonly span?: number;
}

export interface BrushImages {
  readonly head: Mask;
  readonly texture?: Mask;
  readonly dualHead?: Mask;
}

/** Heads that the app has baked fill only this part of their picture. */
export const bakedSpan = 0.7;

export function maskOf(pixels: Pixels, span = 1): Mask {
  const { width, height, data } = pixels;
  const alpha = new Uint8Array(width * height);
  for (let at = 0; at < alpha.length; at++) alpha[at] = data[at * 4 + 3]!;
  return { width, height, alpha, colors: data, span };
}
