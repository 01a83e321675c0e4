/*
 * Builds outlines as plain lists of points and turns them into antialiased selection masks. The
 * helpers that make or move points return new lists and leave their input alone. A closed shape
 * doesn't repeat its first corner; the code that fills it joins the last corner to the first.
 * Filling works row by row: it finds where the outline crosses, adds up the covered spans and
 * merges the result into the mask.
 */
import { emptySelection, type Selection } from '../../../host/engine/selection.ts';
import { clamp } from './color.ts';

export type Point = readonly [x: number, y: number];
/** The corners of a shape, or the points of a line. */
export type Points = readonly Point[];

export const distance = (a: Point, b: Point) => Math.hypot(a[0] - b[0], a[1] - b[1]);

/** Parses "x,y x,y …", relative to the given point. */
export function dots(list: string, x = 0, y = 0): Point[] {
  // Exactly one space has to separate the pairs, since an empty pair would give a y of NaN.
  // `dots('3,4 5,6', 10, 20)` gives 13,24 and 15,26.
  return list.split(' ').map((pair): Point => {
    const [u, v] = pair.split(',').map(Number);
    return [x + u!, y + v!];
  });
}

/** Points from x, y, x, y … */
export function trace(...places: readonly number[]): Point[] {
  // An odd number at the end is dropped, because the length is cut to a whole number.
  return Array.from({ length: places.length / 2 }, (_, i): Point => [places[i * 2]!, places[i * 2 + 1]!]);
}

/** A smooth line through the points, in steps of a few pixels. */
export function curve(points: Points, isClosed = false, step = 5): Point[] {
  const count = points.length;
  if (count < 2) return [...points];
  // A closed line wraps around. An open one repeats its end point, and `pull` recognises that by
  // identity, so this has to return the same array and not a copy.
  const at = (index: number): Point =>
    isClosed ? points[(index + count) % count]! : points[clamp(index, 0, count - 1)]!;
  const result: Point[] = [];
  for (let piece = 0; piece < (isClosed ? count : count - 1); piece += 1) {
    const [before, from, to, after] = [at(piece - 1), at(piece), at(piece + 1), at(piece + 2)];
    const steps = Math.max(1, Math.ceil(distance(from, to) / step));
    // A centripetal spline, which has no loops where points lie close together.
    const [d0, d1, d2] = [distance(before, from), distance(from, to), distance(to, after)].map((way) =>
      Math.max(1e-3, Math.sqrt(way)),
    ) as [number, number, number];
    // The slope at the start or end of this piece, from its own chord and the neighbouring one,
    // scaled to t from 0 to 1. At the end of an open line there is no neighbour, and the chord
    // alone is used. The lower limit on the distances avoids division by zero where points
    // coincide.
    const pull = (axis: 0 | 1, isStart: boolean) => {
      const [a, b, c, d] = [before[axis], from[axis], to[axis], after[axis]];
      const ends = (c - b) / d1;
      if (isStart) return before === from ? c - b : ((b - a) / d0 - (c - a) / (d0 + d1) + ends) * d1;
      return after === to ? c - b : (ends - (d - b) / (d1 + d2) + (d - c) / d2) * d1;
    };
    const pulls = [pull(0, true), pull(0, false), pull(1, true), pull(1, false)] as const;
    // Stops short of t = 1, because the next piece begins with that point. Only an open line needs
    // its last point added afterwards.
    for (let index = 0; index < steps; index += 1) {
      const t = index / steps;
      const place = (axis: 0 | 1) => {
        // A cubic that passes through p at t = 0 and q at t = 1, with the slopes m and n there.
        const [p, q, m, n] = [from[axis], to[axis], pulls[axis * 2]!, pulls[axis * 2 + 1]!];
        return p + m * t + (3 * (q - p) - 2 * m - n) * t * t + (2 * (p - q) + m + n) * t * t * t;
      };
      result.push([place(0), place(1)]);
    }
  }
  if (!isClosed) result.push(points.at(-1)!);
  return result;
}

export const blob = (points: Points) => curve(points, true);

export function ellipse(x: number, y: number, radiusX: number, radiusY = radiusX, turn = 0): Point[] {
  // Larger ellipses get more corners: a circle of radius 100 has 100 of them, about 6 pixels
  // apart.
  const count = Math.max(12, Math.ceil((radiusX + radiusY) / 2));
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
  return Array.from({ length: count }, (_, index) => {
    const angle = (index / count) * 2 * Math.PI;
    const [u, v] = [Math.cos(angle) * radiusX, Math.sin(angle) * radiusY];
    return [x + u * cos - v * sin, y + u * sin + v * cos];
  });
}

export const box = (left: number, top: number, width: number, height: number): Point[] => [
  [left, top],
  [left + width, top],
  [left + width, top + height],
  [left, top + height],
];

/** Scales and rotates points around the origin, then moves them. */
export function put(points: Points, x: number, y: number, scale = 1, turn = 0, flip = 1): Point[] {
  // A `flip` of -1 mirrors left and right before the rotation, so the turn keeps its sense.
  const [cos, sin] = [Math.cos(turn) * scale, Math.sin(turn) * scale];
  return points.map(([u, v]) => [x + u * flip * cos - v * sin, y + u * flip * sin + v * cos]);
}

/**
 * Without points the result is infinite and inverted, which makes `cover` visit no rows.
 */
export function boundsOf(points: Points): [left: number, top: number, right: number, bottom: number] {
  const xs = points.map(([x]) => x);
  const ys = points.map(([, y]) => y);
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

/** The union of the shapes without the `holes`, as a selection mask. */
export function select(
  width: number,
  height: number,
  shapes: readonly Points[],
  holes: readonly Points[] = [],
): Selection {
  const selection = emptySelection(width, height);
  for (const shape of shapes) cover(selection, shape, false);
  // Holes come after all shapes, so each cuts into the whole union.
  for (const hole of holes) cover(selection, hole, true);
  return selection;
}

/**
 * Coverage is exact across a pixel but measured in only four steps down it.
 */
const rowsAPixel = 4;

function cover({ width, height, values }: Selection, shape: Points, cuts: boolean): void {
  const [, top, , bottom] = boundsOf(shape);
  // A span that ends at the right border writes to index `width`, so the row needs room beyond the
  // last pixel.
  const covered = new Float32Array(width + 2);
  for (let y = Math.max(0, Math.floor(top)); y < Math.min(height, Math.ceil(bottom)); y += 1) {
    covered.fill(0);
    for (let row = 0; row < rowsAPixel; row += 1) {
      const at = y + (row + 0.5) / rowsAPixel;
      const crossings: [number, number][] = [];
      for (let index = 0; index < shape.length; index += 1) {
        const [a, b] = [shape[index]!, shape[(index + 1) % shape.length]!];
        // Counts a corner that lies exactly on the sample row for one of its edges only.
        // Horizontal edges are skipped too, which avoids a division by zero below.
        if (a[1] <= at === b[1] <= at) continue;
        crossings.push([a[0] + ((at - a[1]) / (b[1] - a[1])) * (b[0] - a[0]), a[1] < b[1] ? 1 : -1]);
      }
      crossings.sort((a, b) => a[0] - b[0]);
      // Fills wherever the winding number isn't zero, so a shape that overlaps itself has no gaps.
      // Crossings at 2 and 5 going down and at 8 and 11 going up fill everything from 2 to 11.
      for (let index = 0, wind = 0; index < crossings.length - 1; index += 1) {
        wind += crossings[index]![1];
        if (wind !== 0) addSpan(covered, crossings[index]![0], crossings[index + 1]![0], width);
      }
    }
    for (let x = 0; x < width; x += 1) {
      const amount = Math.min(255, Math.round((covered[x]! / rowsAPixel) * 255));
      if (!amount) continue;
      const place = y * width + x;
      // Takes the larger value instead of a sum, so two shapes that each cover half a pixel give
      // 128 and not 255.
      values[place] = cuts ? Math.min(values[place]!, 255 - amount) : Math.max(values[place]!, amount);
    }
  }
}

/**
 * Adds the covered part of each pixel. From 1.25 to 3.5, pixel 1 gets 0.75, pixel 2 gets 1 and
 * pixel 3 gets 0.5.
 */
function addSpan(covered: Float32Array, from: number, to: number, width: number): void {
  const [start, end] = [Math.max(0, from), Math.min(width, to)];
  if (start >= end) return;
  const [first, last] = [Math.floor(start), Math.floor(end)];
  if (first === last) {
    covered[first]! += end - start;
    return;
  }
  covered[first]! += first + 1 - start;
  for (let x = first + 1; x < last; x += 1) covered[x]! += 1;
  covered[last]! += end - last;
}
