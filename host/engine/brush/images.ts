import type { Pixels } from '../../../src/core/pixels/geometry.ts';

/** A head or a texture. Some heads have their own colours. */
export interface Mask {
  readonly width: number;
  readonly height: number;
  readonly alpha: Uint8Array;
  /** RGBA, not premultiplied, of the same size. */
  readonly colors?: Uint8ClampedArray;
  /** The part of the width that counts as the brush's size. Heads that the app has rendered have a margin. */
  readonly span?: number;
}

export interface BrushImages {
  readonly head: Mask;
  readonly texture?: Mask;
  readonly dualHead?: Mask;
}

/** Heads that the app has rendered fill only this part of their picture. */
export const bakedSpan = 0.7;

export function maskOf(pixels: Pixels, span = 1): Mask {
  const { width, height, data } = pixels;
  const alpha = new Uint8Array(width * height);
  for (let at = 0; at < alpha.length; at++) alpha[at] = data[at * 4 + 3]!;
  return { width, height, alpha, colors: data, span };
}

/** One mipmap level. It has an empty border of one pixel, so that readers can always access the next pixel. */
export interface Level {
  readonly width: number;
  readonly height: number;
  readonly stride: number;
  readonly alpha: Float32Array;
  /** Premultiplied: the red of all pixels, then their green, then their blue. */
  readonly colors: Float32Array | undefined;
  /** For each row: where the paint in it and in the next row begins, and where it ends. */
  readonly starts: Int16Array;
  readonly ends: Int16Array;
}

/** A head with its mipmaps: each level is half as large as the last one. */
export class Head {
  readonly levels: readonly Level[];
  /** The brush's size in pixels of the first level. */
  readonly size: number;
  /** The shape's extent from the centre, relative to the size. */
  readonly reachX: number;
  readonly reachY: number;
  /** The shape's narrowest side, relative to the size. Flat heads need closer dabs. */
  readonly thickness: number;

  constructor(mask: Mask, hasColors: boolean) {
    let level = firstLevel(mask, hasColors ? mask.colors : undefined);
    const levels = [level];
    while (Math.max(level.width, level.height) > 4) levels.push((level = halve(level)));
    this.levels = levels;
    this.size = Math.max(mask.width, mask.height) * (mask.span ?? 1);
    const { x, y, thickness } = reachOf(mask);
    this.reachX = x / this.size;
    this.reachY = y / this.size;
    this.thickness = Math.min(1, thickness / this.size);
  }

  /**
   * The smallest level that is still sharp enough for this size. The fraction is for blending with the next level, so
   * that flat heads don't show a step when their size changes.
   */
  levelFor(size: number): number {
    const isFine = this.thickness < 0.5 && size < 8;
    const wanted = Math.log2((this.size / size) * (isFine ? 0.5 : 0.7));
    return Math.min(this.levels.length - 1, Math.max(0, isFine ? wanted : Math.floor(wanted)));
  }
}

const heads = new WeakMap<Mask, Map<boolean, Head>>();

/** Cached by picture, so that only the first stroke has to scale it. */
export function headOf(mask: Mask, hasColors: boolean): Head {
  const known = heads.get(mask) ?? new Map<boolean, Head>();
  heads.set(mask, known);
  const head = known.get(hasColors) ?? new Head(mask, hasColors);
  known.set(hasColors, head);
  return head;
}

function firstLevel({ width, height, alpha }: Mask, colors: Uint8ClampedArray | undefined): Level {
  const stride = width + 2;
  const area = stride * (height + 2);
  const level = { alpha: new Float32Array(area), colors: colors && new Float32Array(area * 3) };
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const from = y * width + x;
      const to = (y + 1) * stride + x + 1;
      const value = alpha[from]! / 255;
      level.alpha[to] = value;
      if (!colors || !level.colors) continue;
      for (let part = 0; part < 3; part++) level.colors[part * area + to] = colors[from * 4 + part]! * value;
    }
  }
  return { width, height, stride, ...level, ...endsOf(level.alpha, stride) };
}

function halve(level: Level): Level {
  const width = Math.ceil(level.width / 2);
  const height = Math.ceil(level.height / 2);
  const stride = width + 2;
  const area = stride * (height + 2);
  const shrink = (from: Float32Array, start: number, to: Float32Array, end: number) => {
    for (let y = 0; y < height; y++) {
      for (let x = 0; x < width; x++) {
        const at = start + (2 * y + 1) * level.stride + 2 * x + 1;
        to[end + (y + 1) * stride + x + 1] =
          (from[at]! + from[at + 1]! + from[at + level.stride]! + from[at + level.stride + 1]!) / 4;
      }
    }
  };
  const alpha = new Float32Array(area);
  shrink(level.alpha, 0, alpha, 0);
  const colors = level.colors && new Float32Array(area * 3);
  for (let part = 0; colors && part < 3; part++) {
    shrink(level.colors!, part * level.alpha.length, colors, part * area);
  }
  return { width, height, stride, alpha, colors, ...endsOf(alpha, stride) };
}

function endsOf(alpha: Float32Array, stride: number): Pick<Level, 'starts' | 'ends'> {
  const rows = alpha.length / stride;
  const starts = new Int16Array(rows).fill(stride);
  const ends = new Int16Array(rows);
  for (let row = 1; row < rows; row++) {
    const paint = alpha.subarray(row * stride, (row + 1) * stride);
    const first = paint.findIndex((value) => value > 0);
    if (first < 0) continue;
    const end = paint.findLastIndex((value) => value > 0) + 1;
    for (const at of [row - 1, row]) {
      starts[at] = Math.min(starts[at]!, first);
      ends[at] = Math.max(ends[at]!, end);
    }
  }
  return { starts, ends };
}

function reachOf({ width, height, alpha }: Mask): { x: number; y: number; thickness: number } {
  const turns = Array.from({ length: 12 }, (_, turn) => (turn * Math.PI) / 12);
  const wide = turns.map(() => 0);
  let x = 1;
  let y = 1;
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const value = alpha[row * width + column]!;
      if (!value) continue;
      const [left, up] = [Math.abs(column + 0.5 - width / 2) + 0.5, Math.abs(row + 0.5 - height / 2) + 0.5];
      x = Math.max(x, left);
      y = Math.max(y, up);
      if (value < 64 || (row | column) & 3) continue;
      for (const [index, turn] of turns.entries()) {
        const away = Math.cos(turn) * (column - width / 2) + Math.sin(turn) * (row - height / 2);
        wide[index] = Math.max(wide[index]!, Math.abs(away) * 2);
      }
    }
  }
  return { x, y, thickness: Math.max(1, Math.min(...wide)) };
}
