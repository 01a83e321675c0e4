import type { Selection } from './selection.ts';

/** Closed lines around the selection, along the edges of pixels. Each line is a list of x and y of its corners. */
export function outlineSelection({ width, height, values }: Selection): number[][] {
  const xs: number[] = [];
  const ys: number[] = [];
  /** For each corner, the next one. */
  const next: number[] = [];
  const corner = (x: number, y: number) => {
    xs.push(x);
    ys.push(y);
    return next.push(-1) - 1;
  };
  const link = (from: number, to: number, isForward: boolean) => {
    if (isForward) next[from] = to;
    else next[to] = from;
  };
  /** Where the row above enters and leaves the selection, and the corner where each of these vertical lines began. */
  let above: Crossings = { places: [], corners: [] };
  for (let y = 0; y <= height; y += 1) {
    const here: Crossings = { places: y < height ? crossingsIn(values, y * width, width) : [], corners: [] };
    let [i, j] = [0, 0];
    /** The start of the current horizontal line, and whether the selection is below it. */
    let start = -1;
    let isBelow = false;
    while (i < above.places.length || j < here.places.length) {
      const upper = above.places[i] ?? Infinity;
      const lower = here.places[j] ?? Infinity;
      const x = Math.min(upper, lower);
      // The vertical line continues without a corner.
      if (upper === lower && i % 2 === j % 2) {
        here.corners.push(above.corners[i]!);
        i += 1;
        j += 1;
        continue;
      }
      // Where two areas touch diagonally, both lines have a corner at the same place.
      if (upper === x) {
        const at = corner(x, y);
        link(at, above.corners[i]!, i % 2 === 0);
        i += 1;
        if (start >= 0) link(start, at, isBelow);
        start = start >= 0 ? -1 : at;
        isBelow = j % 2 === 1;
      }
      if (lower === x) {
        const at = corner(x, y);
        here.corners.push(at);
        j += 1;
        if (start >= 0) link(start, at, isBelow);
        start = start >= 0 ? -1 : at;
        isBelow = j % 2 === 1;
      }
    }
    above = here;
  }
  return loopsOf(xs, ys, next);
}

interface Crossings {
  readonly places: readonly number[];
  readonly corners: number[];
}

function crossingsIn(values: Uint8Array, start: number, width: number): number[] {
  const places: number[] = [];
  let isInside = false;
  for (let x = 0; x < width; x += 1) {
    if (values[start + x]! >= 128 === isInside) continue;
    isInside = !isInside;
    places.push(x);
  }
  if (isInside) places.push(width);
  return places;
}

function loopsOf(xs: readonly number[], ys: readonly number[], next: number[]): number[][] {
  const loops: number[][] = [];
  for (let first = 0; first < next.length; first += 1) {
    const loop: number[] = [];
    for (let at = first; next[at]! >= 0;) {
      loop.push(xs[at]!, ys[at]!);
      const following = next[at]!;
      next[at] = -1;
      at = following;
    }
    if (loop.length > 0) loops.push(loop);
  }
  return loops;
}
