import { intersect, type Rect } from '../../src/core/pixels/geometry.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';

/** Pixels that were cut out of a surface. */
export interface Piece {
  readonly rect: Rect;
  readonly pixels: Uint32Array<ArrayBuffer>;
}

/** Row by row: takes a point (x, y, 1) of the document to where it is shown. */
export type Matrix3 = readonly [number, number, number, number, number, number, number, number, number];

export function invert([a, b, c, d, e, f, g, h, i]: Matrix3): Matrix3 | undefined {
  const determinant = a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g);
  if (!Number.isFinite(determinant) || Math.abs(determinant) < 1e-12) return undefined;
  const cofactors = [
    e * i - f * h,
    c * h - b * i,
    b * f - c * e,
    f * g - d * i,
    a * i - c * g,
    c * d - a * f,
    d * h - e * g,
    b * g - a * h,
    a * e - b * d,
  ];
  return cofactors.map((value) => value / determinant) as unknown as Matrix3;
}

export function applyMatrix(
  [a, b, c, d, e, f, g, h, i]: Matrix3,
  x: number,
  y: number,
): readonly [number, number] {
  const w = g * x + h * y + i;
  return [(a * x + b * y + c) / w, (d * x + e * y + f) / w];
}

/** The whole pixels that a rectangle reaches once it is transformed. */
export function transformedRect(matrix: Matrix3, { left, top, width, height }: Rect): Rect {
  const corners = [
    applyMatrix(matrix, left, top),
    applyMatrix(matrix, left + width, top),
    applyMatrix(matrix, left, top + height),
    applyMatrix(matrix, left + width, top + height),
  ];
  const xs = corners.map(([x]) => x);
  const ys = corners.map(([, y]) => y);
  const [x, y] = [Math.floor(Math.min(...xs) + 1e-6), Math.floor(Math.min(...ys) + 1e-6)];
  return {
    left: x,
    top: y,
    width: Math.ceil(Math.max(...xs) - 1e-6) - x,
    height: Math.ceil(Math.max(...ys) - 1e-6) - y,
  };
}

/** Draws the piece transformed onto a surface that is blank there. `isDraft` is quicker and rougher. */
export function drawTransformed(
  target: Surface,
  piece: Piece,
  matrix: Matrix3,
  isDraft: boolean,
): Rect | undefined {
  const back = invert(matrix);
  const area = back && intersect(transformedRect(matrix, piece.rect), target.whole);
  if (!back || !area) return undefined;
  let { pixels, rect } = piece;
  let shrunk = 1;
  if (!isDraft) {
    // Each drawn pixel looks at four of the piece; more of them than that are put together first.
    const { width, height } = transformedRect(matrix, rect);
    const scale = Math.sqrt((width * height) / (rect.width * rect.height));
    for (; scale * shrunk < 0.5 && Math.min(rect.width, rect.height) > 1; shrunk *= 2) {
      ({ pixels, rect } = halve(pixels, rect));
    }
  }
  const [a, b, c, d, e, f, g, h, i] = back;
  const { words, width } = target;
  for (let y = area.top; y < area.top + area.height; y += 1) {
    for (let x = area.left; x < area.left + area.width; x += 1) {
      const w = g * (x + 0.5) + h * (y + 0.5) + i;
      const u = ((a * (x + 0.5) + b * (y + 0.5) + c) / w - piece.rect.left) / shrunk;
      const v = ((d * (x + 0.5) + e * (y + 0.5) + f) / w - piece.rect.top) / shrunk;
      if (isDraft) {
        const isInside = u >= 0 && v >= 0 && u < rect.width && v < rect.height;
        if (isInside) words[y * width + x] = pixels[Math.floor(v) * rect.width + Math.floor(u)]!;
      } else words[y * width + x] = sample(pixels, rect, u - 0.5, v - 0.5);
    }
  }
  target.touch(area);
  return area;
}

/** The mean of the four pixels around a point, each as far as it is near. */
function sample(pixels: Uint32Array, { width, height }: Rect, u: number, v: number): number {
  const x = Math.floor(u + 1e-6);
  const y = Math.floor(v + 1e-6);
  const fx = u - x;
  const fy = v - y;
  const at = (px: number, py: number) =>
    px < 0 || py < 0 || px >= width || py >= height ? 0 : pixels[py * width + px]!;
  const first = at(x, y);
  // Moved by whole pixels, or even: nothing may change.
  if (fx < 1e-3 && fy < 1e-3) return first;
  const [second, third, fourth] = [at(x + 1, y), at(x, y + 1), at(x + 1, y + 1)];
  if (first === second && first === third && first === fourth) return first;
  return mean(first, (1 - fx) * (1 - fy), second, fx * (1 - fy), third, (1 - fx) * fy, fourth, fx * fy);
}

/** Weighs colours by their alpha, so that clear pixels don't darken the edge. */
function mean(
  a: number,
  partA: number,
  b: number,
  partB: number,
  c: number,
  partC: number,
  d: number,
  partD: number,
): number {
  const alphaA = (a >>> 24) * partA;
  const alphaB = (b >>> 24) * partB;
  const alphaC = (c >>> 24) * partC;
  const alphaD = (d >>> 24) * partD;
  const alpha = alphaA + alphaB + alphaC + alphaD;
  if (alpha < 0.5) return 0;
  let word = Math.round(alpha) << 24;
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

/** Half the size, each pixel the mean of four. */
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
      half[(y / 2) * halfWidth + x / 2] = isOpaque
        ? opaqueMean(a, b, c, d)
        : mean(a, 0.25, b, 0.25, c, 0.25, d, 0.25);
    }
  }
  return { pixels: half, rect: { left: 0, top: 0, width: halfWidth, height: Math.ceil(height / 2) } };
}

/** Two channels at a time. */
function opaqueMean(a: number, b: number, c: number, d: number): number {
  const redBlue = (a & 0xff00ff) + (b & 0xff00ff) + (c & 0xff00ff) + (d & 0xff00ff) + 0x20002;
  const green = (a & 0xff00) + (b & 0xff00) + (c & 0xff00) + (d & 0xff00) + 0x200;
  return (((redBlue >>> 2) & 0xff00ff) | ((green >>> 2) & 0xff00) | 0xff000000) >>> 0;
}
