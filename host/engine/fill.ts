import type { Rgb } from '../../src/core/color.ts';
import { intersect, type Rect } from '../../src/core/pixels/geometry.ts';
import { selectionBounds, type Selection } from './selection.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';

/** The connected area of similar colour around a pixel. It never enters pixels that are 1 in `limits`. */
export function findArea(
  { width, height, words }: Surface,
  x: number,
  y: number,
  tolerance: number,
  limits?: Uint8Array<ArrayBuffer>,
): Selection {
  const values = limits ?? new Uint8Array(width * height);
  const start = y * width + x;
  /** Neighbours often have the same colour, so remember the last comparison. */
  let last = words[start]! | 0;
  const difference = differenceFrom(last);
  /** Parts of rows that may belong to the area: start, end, and the offset to the next row in that direction. */
  const open: number[] = [];
  const look = (begin: number, end: number, onward: number) => {
    if (begin < end && begin >= 0 && begin < values.length) open.push(begin, end, onward);
  };
  look(start, start + 1, width);
  look(start - width, start - width + 1, -width);
  while (open.length > 0) {
    const onward = open.pop()!;
    const end = open.pop()!;
    const begin = open.pop()!;
    const rowStart = begin - (begin % width);
    const rowEnd = rowStart + width;
    for (let i = begin; i < end; i += 1) {
      if (values[i] !== 0) continue;
      let word = words[i]! | 0;
      if (word !== last && difference(word) > tolerance) continue;
      last = word;
      let left = i;
      while (left > rowStart && values[left - 1] === 0) {
        word = words[left - 1]! | 0;
        if (word !== last && difference(word) > tolerance) break;
        last = word;
        left -= 1;
      }
      i += 1;
      while (i < rowEnd && values[i] === 0) {
        word = words[i]! | 0;
        if (word !== last && difference(word) > tolerance) break;
        last = word;
        i += 1;
      }
      values.fill(255, left, i);
      look(left + onward, i + onward, onward);
      // In the direction that we came from, only the parts beyond the old one can be new.
      look(left - onward, Math.min(i, begin) - onward, -onward);
      look(Math.max(left, end) - onward, i - onward, -onward);
    }
  }
  if (limits) for (let i = 0; i < values.length; i += 1) if (values[i] === 1) values[i] = 0;
  return { width, height, values };
}

export interface PaintOptions {
  readonly color: Rgb;
  readonly selection: Selection | undefined;
  readonly keepsAlpha: boolean;
  /** Set if the area's edges are marked. */
  readonly edges?: Edges | undefined;
  /** Paints only the part that is further from the area's edge than `from`, but no further than `to`. */
  readonly band?: { readonly depths: Uint8Array; readonly from: number; readonly to: number };
}

export interface Edges {
  /** Contains the lines around the area. */
  readonly seen: Surface;
  /** The colour mixes with this at soft edges. Contains only the lines that the colour would cover. */
  readonly backdrop: Surface;
  /** The area's old colour in each of them. */
  readonly seenColor: number;
  readonly backdropColor: number;
}

/** The maximum width of soft edges in pixels, and how far colour runs under faint paint at full strength. */
export const reach = 12;
const strongReach = 4;
/** Marks a pixel that has only the old colour. 1 marks a pixel without any of it. */
const allOldColor = 127;

/**
 * Marks the soft edges around an area: how much of each pixel is the area's old colour? That part gets the new colour,
 * so that no seam is left along soft lines. It decreases evenly towards the pixel that differs most. If the area was
 * transparent, that part is whatever the paint leaves visible.
 */
export function markEdges(area: Selection, { seen, backdrop, seenColor, backdropColor }: Edges): void {
  const { width, values } = area;
  const differenceSeen = differenceFrom(seenColor);
  // From the area outwards. The list grows during the loop.
  const edges = besideArea(area);
  for (const i of edges) values[i] = reach;
  for (const from of edges) {
    const left = values[from]! - 1;
    if (left === 0) break;
    // Allow for some grain. A pixel that is clearly more similar again is beyond the line.
    const least = differenceSeen(seen.words[from]!) * 0.9 - 2;
    lookBeside(from, width, (to) => {
      if (values[to] !== 0 || differenceSeen(seen.words[to]!) < least) return;
      values[to] = left;
      edges.push(to);
    });
  }
  const { words } = backdrop;
  const difference = differenceFrom(backdropColor);
  const highest = new Uint8Array(values.length);
  for (let at = edges.length - 1; at >= 0; at -= 1) {
    const i = edges[at]!;
    const visible = differenceSeen(seen.words[i]!);
    let most = Math.max(1, visible);
    lookBeside(i, width, (other) => {
      if (highest[other]! > most) most = highest[other]!;
    });
    highest[i] = most;
    const clear = backdropColor >>> 24 === 0 ? 1 - (words[i]! >>> 24) / 255 : 0;
    const strength = Math.min(1, values[i]! / (reach - strongReach + 1));
    // Under lines of higher layers, the colour ends where they are darkest.
    const isBelow = visible === most && values[i]! < reach && backdrop !== seen;
    const part = isBelow ? 0 : Math.max(1 - difference(words[i]!) / most, clear * strength);
    values[i] = 1 + Math.round(part * (allOldColor - 1));
  }
}

/** The largest difference of any channel, from 0 to 255. Premultiplies colours, so all transparent pixels are alike. */
export function differenceFrom(color: number): (word: number) => number {
  const alpha = color >>> 24;
  const red = (color & 255) * alpha;
  const green = ((color >>> 8) & 255) * alpha;
  const blue = ((color >>> 16) & 255) * alpha;
  return (word) => {
    const own = word >>> 24;
    const most = Math.max(
      Math.abs((word & 255) * own - red),
      Math.abs(((word >>> 8) & 255) * own - green),
      Math.abs(((word >>> 16) & 255) * own - blue),
      Math.abs(own - alpha) * 255,
    );
    return most / 255;
  };
}

/** From 0 to 255. */
export function darknessAt({ width, height, words }: Surface, x: number, y: number): number {
  if (x < 0 || y < 0 || x >= width || y >= height) return 0;
  const word = words[Math.floor(y) * width + Math.floor(x)]!;
  const light = (word & 255) + ((word >>> 8) & 255) + ((word >>> 16) & 255);
  return ((word >>> 24) * (765 - light)) / 765;
}

/** Across, down, and both diagonals. */
export const directions = [
  [1, 0],
  [0, 1],
  [0.7, 0.7],
  [0.7, -0.7],
] as const;

/** Whether a place lies on something thin: in one direction, it ends on both sides within this distance. */
export function isThinAt(
  x: number,
  y: number,
  widest: number,
  hasEnded: (x: number, y: number) => boolean,
): boolean {
  const ends = (dx: number, dy: number) => {
    for (let far = 1; far <= widest; far += 1) if (hasEnded(x + dx * far, y + dy * far)) return true;
    return false;
  };
  return directions.some(([dx, dy]) => ends(dx, dy) && ends(-dx, -dy));
}

function lookBeside(i: number, width: number, look: (other: number) => void): void {
  const x = i % width;
  if (x > 0) look(i - 1);
  if (x < width - 1) look(i + 1);
  look(i - width);
  look(i + width);
}

/** The pixels directly beside an area. */
function besideArea(area: Selection): number[] {
  const rect = paintedRect(area);
  const found: number[] = [];
  if (!rect) return found;
  for (let y = rect.top; y < rect.top + rect.height; y += 1) {
    for (let x = rect.left; x < rect.left + rect.width; x += 1) {
      const i = y * area.width + x;
      if (area.values[i] === 0 && isBeside(area, i, x)) found.push(i);
    }
  }
  return found;
}

const isBeside = ({ width, values }: Selection, i: number, x: number) =>
  (x > 0 && values[i - 1] === 255) ||
  (x < width - 1 && values[i + 1] === 255) ||
  values[i - width] === 255 ||
  values[i + width] === 255;

/** The rectangle that `paintArea` changes. */
export function paintedRect(area: Selection): Rect | undefined {
  const bounds = selectionBounds(area);
  if (!bounds) return undefined;
  const { left, top, width, height } = bounds;
  const whole = { left: 0, top: 0, width: area.width, height: area.height };
  return intersect({ left: left - 1, top: top - 1, width: width + 2, height: height + 2 }, whole);
}

/**
 * Fills an area inside its `paintedRect`. No tolerance covers the soft edges of lines completely, so unless edges are
 * marked, the colour runs one pixel further, under the lines. Returns whether something was painted.
 */
export function paintArea(target: Surface, area: Selection, rect: Rect, options: PaintOptions): boolean {
  const { width, values } = area;
  const { data, words } = target;
  const { color, selection, keepsAlpha, edges, band } = options;
  const full = (color[0] | (color[1] << 8) | (color[2] << 16) | (255 << 24)) >>> 0;
  const isPlain = !selection && !keepsAlpha;
  const seen = edges?.backdrop.data;
  const backdropColor = edges?.backdropColor ?? 0;
  const under = backdropColor >>> 24;
  let isPainted = false;
  for (let y = rect.top; y < rect.top + rect.height; y += 1) {
    for (let x = rect.left; x < rect.left + rect.width; x += 1) {
      const i = y * width + x;
      const isInside = values[i] === 255;
      if (band && (isInside ? band.depths[i]! <= band.from || band.depths[i]! > band.to : band.from > 0))
        continue;
      if (isInside && isPlain) {
        words[i] = full;
        isPainted = true;
        continue;
      }
      const at = i * 4;
      const old = data[at + 3]!;
      const alpha = selection ? selection.values[i]! / 255 : 1;
      if (!isInside && seen) {
        const part = values[i]! > 0 ? (alpha * (values[i]! - 1)) / (allOldColor - 1) : 0;
        const before = seen[at + 3]!;
        const total = before + (255 - under) * part;
        if (part === 0 || total === 0 || (keepsAlpha && under < 255)) continue;
        for (let c = 0; c < 3; c += 1) {
          const gone = ((backdropColor >>> (c * 8)) & 255) * under;
          data[at + c] = (seen[at + c]! * before + (color[c]! * 255 - gone) * part) / total;
        }
        data[at + 3] = total;
        isPainted = true;
        continue;
      }
      if (!isInside && !isBeside(area, i, x)) continue;
      const oldShare = isInside ? old * (1 - alpha) : old;
      const newShare = isInside ? 255 * alpha : (255 - old) * alpha;
      const total = keepsAlpha ? old : oldShare + newShare;
      if (total === 0) continue;
      const share = keepsAlpha ? (isInside ? alpha : 0) : newShare / total;
      for (let part = 0; part < 3; part += 1) {
        const value = data[at + part]!;
        data[at + part] = value + (color[part]! - value) * share;
      }
      data[at + 3] = total;
      isPainted = true;
    }
  }
  if (isPainted) target.touch(rect);
  return isPainted;
}
