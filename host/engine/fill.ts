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
  const seed = words[y * width + x]!;
  const fits = (i: number) =>
    values[i] === 0 && (words[i] === seed || difference(words[i]!, seed) <= tolerance);
  const open = [y * width + x];
  while (open.length > 0) {
    const start = open.pop()!;
    if (!fits(start)) continue;
    const row = start - (start % width);
    let left = start;
    let right = start;
    while (left > row && fits(left - 1)) left -= 1;
    while (right < row + width - 1 && fits(right + 1)) right += 1;
    values.fill(255, left, right + 1);
    for (const next of [-width, width]) {
      if (row + next < 0 || row + next >= values.length) continue;
      let isInside = false;
      for (let i = left + next; i <= right + next; i += 1) {
        const isFitting = fits(i);
        if (isFitting && !isInside) open.push(i);
        isInside = isFitting;
      }
    }
  }
  return { width, height, values };
}

/** The largest difference of a channel, as it shows: the colour of clear pixels doesn't count. */
function difference(a: number, b: number): number {
  const alphaA = a >>> 24;
  const alphaB = b >>> 24;
  let most = Math.abs(alphaA - alphaB);
  for (let shift = 0; shift < 24; shift += 8) {
    const channel = Math.abs(((a >>> shift) & 255) * alphaA - ((b >>> shift) & 255) * alphaB) / 255;
    if (channel > most) most = channel;
  }
  return most;
}

export interface PaintOptions {
  readonly color: readonly [red: number, green: number, blue: number];
  readonly selection: Selection | undefined;
  readonly keepsAlpha: boolean;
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
 * also runs one pixel on, beneath them: no light seam is left.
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
      if (!isInside && !runsUnder(i, x)) continue;
      const at = i * 4;
      const old = data[at + 3]!;
      const alpha = selection ? selection.values[i]! / 255 : 1;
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
