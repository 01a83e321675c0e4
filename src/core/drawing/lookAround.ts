import type { Pixels, Point } from '../pixels/geometry.ts';
import { wordsOf } from '../pixels/surface.ts';

/**
 * Samples what the screen shows around a point of the view, one pixel for each logical one. The point is the middle
 * pixel. Places outside the picture stay transparent.
 */
export function lookAround(
  { x, y }: Point,
  reach: number,
  picture: Pixels,
  placeIn: (x: number, y: number) => readonly [number, number],
): Pixels {
  const { width, height } = picture;
  const words = wordsOf(picture);
  const side = 2 * reach + 1;
  const seen = new Uint32Array(side * side);
  for (let i = 0; i < seen.length; i += 1) {
    const [u, v] = placeIn(x + (i % side) - reach, y + Math.floor(i / side) - reach);
    const [column, row] = [Math.floor(u), Math.floor(v)];
    const isInside = column >= 0 && row >= 0 && column < width && row < height;
    if (isInside) seen[i] = words[row * width + column]!;
  }
  return { width: side, height: side, data: new Uint8ClampedArray(seen.buffer) };
}
