import { intersect, type Rect } from '../../src/core/pixels/geometry.ts';
import { selectionBounds, type Selection } from './selection.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';

/** The connected area around a pixel whose colours differ from its own by no more than the tolerance. */
export function findArea(
  { width, height, words }: Surface,
  x: number,
  y: number,
  tolerance: number,
): Selection {
  const values = new Uint8Array(width * height);
  const start = y * width + x;
  const seed = words[start]! | 0;
  const [alpha, most] = [seed >>> 24, tolerance * 255];
  const red = (seed & 255) * alpha;
  const green = ((seed >>> 8) & 255) * alpha;
  const blue = ((seed >>> 16) & 255) * alpha;
  /** Colours come in runs, so most need no measuring. */
  let last = seed;
  /** Parts of rows that may hold more of the area: where each starts and ends, and how far the next row on is. */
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
      if (word !== last && !isNear(word, red, green, blue, alpha, most)) continue;
      last = word;
      let left = i;
      while (left > rowStart && values[left - 1] === 0) {
        word = words[left - 1]! | 0;
        if (word !== last && !isNear(word, red, green, blue, alpha, most)) break;
        last = word;
        left -= 1;
      }
      i += 1;
      while (i < rowEnd && values[i] === 0) {
        word = words[i]! | 0;
        if (word !== last && !isNear(word, red, green, blue, alpha, most)) break;
        last = word;
        i += 1;
      }
      values.fill(255, left, i);
      look(left + onward, i + onward, onward);
      // Back from where this part was found, only what lies beyond it can be new.
      look(left - onward, Math.min(i, begin) - onward, -onward);
      look(Math.max(left, end) - onward, i - onward, -onward);
    }
  }
  return { width, height, values };
}

/**
 * Whether no channel differs by more than a 255th of `most`, as it shows: the colour of clear pixels doesn't count, so
 * colours come multiplied with their alpha.
 */
function isNear(
  word: number,
  red: number,
  green: number,
  blue: number,
  alpha: number,
  most: number,
): boolean {
  const own = word >>> 24;
  return (
    Math.abs((word & 255) * own - red) <= most &&
    Math.abs(((word >>> 8) & 255) * own - green) <= most &&
    Math.abs(((word >>> 16) & 255) * own - blue) <= most &&
    Math.abs(own - alpha) * 255 <= most
  );
}

export interface PaintOptions {
  readonly color: readonly [red: number, green: number, blue: number];
  readonly selection: Selection | undefined;
  readonly keepsAlpha: boolean;
}

/** How far the colour of an area runs on beneath soft edges, in pixels, and how far of that it keeps its strength. */
const reach = 12;
const strongReach = 4;

/**
 * Marks the soft edges around an area with how much of its colour they get beneath them, from 1 to `reach`: else a light
 * seam is left along every soft line. The colour runs to where a line is strongest, and fades beneath a wash.
 */
export function runBeneath({ words }: Surface, { width, values }: Selection): void {
  let open: readonly number[] = rimOf(width, values);
  for (let part = reach; part > 0 && open.length > 0; part -= 1) {
    const next: number[] = [];
    const climb = (from: number, to: number) => {
      if (values[to] !== 0) return;
      const alpha = words[to]! >>> 24;
      // Paint has its grain; what is much fainter lies beyond a line.
      if (alpha === 255 || alpha < (words[from]! >>> 24) * 0.9 - 2) return;
      values[to] = part;
      next.push(to);
    };
    for (const i of open) {
      const x = i % width;
      if (x > 0) climb(i, i - 1);
      if (x < width - 1) climb(i, i + 1);
      if (i >= width) climb(i, i - width);
      if (i + width < values.length) climb(i, i + width);
    }
    open = next;
  }
}

/** The pixels of an area that others lie beside. */
function rimOf(width: number, values: Uint8Array): readonly number[] {
  const rim: number[] = [];
  for (let i = 0; i < values.length; i += 1) {
    if (values[i] === 0) continue;
    const isInside =
      values[i - 1] !== 0 && values[i + 1] !== 0 && values[i - width] !== 0 && values[i + width] !== 0;
    if (!isInside) rim.push(i);
  }
  return rim;
}

/** Where painting an area changes pixels. */
export function paintedRect(area: Selection): Rect | undefined {
  const bounds = selectionBounds(area);
  if (!bounds) return undefined;
  const { left, top, width, height } = bounds;
  const whole = { left: 0, top: 0, width: area.width, height: area.height };
  return intersect({ left: left - 1, top: top - 1, width: width + 2, height: height + 2 }, whole);
}

/**
 * Paints the area inside its `paintedRect`. Lines have soft edges that no tolerance catches whole, so the colour
 * also runs at least one pixel on, beneath them.
 */
export function paintArea(target: Surface, area: Selection, rect: Rect, options: PaintOptions): void {
  const { width, values } = area;
  const { data, words } = target;
  const { color, selection, keepsAlpha } = options;
  const full = (color[0] | (color[1] << 8) | (color[2] << 16) | (255 << 24)) >>> 0;
  const isPlain = !selection && !keepsAlpha;
  const runsUnder = (i: number, x: number) =>
    (x > 0 && values[i - 1] === 255) ||
    (x < width - 1 && values[i + 1] === 255) ||
    (i >= width && values[i - width] === 255) ||
    (i + width < values.length && values[i + width] === 255);
  for (let y = rect.top; y < rect.top + rect.height; y += 1) {
    for (let x = rect.left; x < rect.left + rect.width; x += 1) {
      const i = y * width + x;
      const isInside = values[i] === 255;
      if (isInside && isPlain) {
        words[i] = full;
        continue;
      }
      const edge = isInside || runsUnder(i, x) ? 1 : Math.min(1, values[i]! / (reach - strongReach + 1));
      if (edge === 0) continue;
      const at = i * 4;
      const old = data[at + 3]!;
      const alpha = selection ? (edge * selection.values[i]!) / 255 : edge;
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
    }
  }
  target.touch(rect);
}
