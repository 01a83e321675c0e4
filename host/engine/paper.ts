import type { Rect } from '../../src/core/pixels/geometry.ts';
import type { Layer } from '../../src/core/pixels/stack.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import { alphaAt, linesOf } from './sketches.ts';

/** Paper in a shadow is at least this bright, compared to the rest. Anything darker was drawn. */
const darkestShade = 0.5;
/** Weaker lines are the grain of the paper, or noise of the camera. */
const weakest = 32;
/** Photos often show the table around the paper. Whether they show a drawing is decided without this part of each side. */
const margin = 0.15;

/**
 * Keeps only the lines of a photographed or scanned drawing, in black on transparency. Its paper can have any colour,
 * and be darker in a corner or shadow: lines are what is darker than the paper around them.
 */
export function withoutPaper(layer: Layer): Layer {
  const { surface, isHidden } = layer;
  if (isHidden || !isOpaque(surface)) return layer;
  const paper = new Paper(surface);
  const { width, height } = surface;
  const isInside = (x: number, y: number) =>
    Math.abs(x / width - 0.5) < 0.5 - margin && Math.abs(y / height - 0.5) < 0.5 - margin;
  if (!linesOf(layer, (_, x, y) => (isInside(x, y) ? paper.lineAt(x, y) : 0))) return layer;
  return { ...layer, surface: paper.lines() };
}

function isOpaque(surface: Surface): boolean {
  const bounds = surface.bounds();
  if (!bounds) return false;
  const { left, top, width, height } = bounds;
  // A turned photo doesn't reach its corners.
  return [0.3, 0.4, 0.6, 0.7].every(
    (part) => alphaAt(surface, left + part * width, top + part * height) === 255,
  );
}

/** Measures the shade of the paper in cells, which are about as large as a line is wide. */
class Paper {
  readonly #surface: Surface;
  /** The painted part, which the cells cover. */
  readonly #area: Rect;
  readonly #cell: number;
  readonly #columns: number;
  /** The paper's colour in each cell. */
  readonly #colors: Float32Array;

  constructor(surface: Surface) {
    const { words } = surface;
    const area = surface.bounds()!;
    const [right, bottom] = [area.left + area.width, area.top + area.height];
    const longest = Math.max(surface.width, surface.height);
    const cell = Math.ceil(longest / 256);
    const columns = Math.ceil(area.width / cell);
    const count = columns * Math.ceil(area.height / cell);
    const means = new Float32Array(count * 3);
    const step = Math.ceil(cell / 4);
    for (let i = 0; i < count; i += 1) {
      const [left, top] = [area.left + (i % columns) * cell, area.top + Math.floor(i / columns) * cell];
      let [red, green, blue, pixels] = [0, 0, 0, 0];
      for (let y = top; y < Math.min(bottom, top + cell); y += step) {
        for (let x = left; x < Math.min(right, left + cell); x += step) {
          const word = words[y * surface.width + x]!;
          if (word >>> 24 < 255) continue;
          red += word & 255;
          green += (word >>> 8) & 255;
          blue += (word >>> 16) & 255;
          pixels += 1;
        }
      }
      means[i * 3] = red / (pixels || 1);
      means[i * 3 + 1] = green / (pixels || 1);
      means[i * 3 + 2] = blue / (pixels || 1);
    }
    const paper = brightColor(means);
    const shades = new Float32Array(count).fill(darkestShade);
    for (let i = 0; i < means.length; i += 1) {
      const shade = Math.min(1, means[i]! / paper[i % 3]!);
      const at = Math.floor(i / 3);
      if (shade > shades[at]!) shades[at] = shade;
    }
    // Lines disappear when each cell takes the brightest shade around it, and then the darkest of these.
    const reach = Math.ceil(Math.max(8, longest / 100) / cell) + 1;
    const darkness = highestAround(shades, columns, reach).map((shade) => -shade);
    const leastDark = highestAround(darkness, columns, reach);
    this.#surface = surface;
    this.#area = area;
    this.#cell = cell;
    this.#columns = columns;
    this.#colors = means.map((_, i) => -leastDark[Math.floor(i / 3)]! * paper[i % 3]!);
  }

  /** The strength of a line, from 0 to 255. */
  lineAt(x: number, y: number): number {
    const { width, words } = this.#surface;
    const { left, top, ...area } = this.#area;
    if (x < left || y < top || x >= left + area.width || y >= top + area.height) return 0;
    const cell = Math.floor((y - top) / this.#cell) * this.#columns + Math.floor((x - left) / this.#cell);
    return this.#strengthOf(words[Math.floor(y) * width + Math.floor(x)]!, cell * 3);
  }

  #strengthOf(word: number, cell: number): number {
    const colors = this.#colors;
    const red = (word & 255) / colors[cell]!;
    const green = ((word >>> 8) & 255) / colors[cell + 1]!;
    const blue = ((word >>> 16) & 255) / colors[cell + 2]!;
    const light = red < green ? (red < blue ? red : blue) : green < blue ? green : blue;
    const strength = (1 - light) * (word >>> 24);
    return strength > weakest ? strength : 0;
  }

  lines(): Surface {
    const { width, height, words } = this.#surface;
    const area = this.#area;
    const lines = new Surface(width, height);
    const found = lines.words;
    for (let y = 0; y < area.height; y += 1) {
      const row = (area.top + y) * width + area.left;
      let cell = Math.floor(y / this.#cell) * this.#columns * 3;
      for (let left = 0; left < area.width; left += this.#cell, cell += 3) {
        const end = row + Math.min(area.width, left + this.#cell);
        for (let i = row + left; i < end; i += 1) found[i] = this.#strengthOf(words[i]!, cell) << 24;
      }
    }
    this.#outline(found);
    lines.touch(area);
    return lines;
  }

  /** The end of the paper is a line, too, unless the document ends there. Otherwise colours would run around the photo. */
  #outline(found: Uint32Array): void {
    const { width, height, words } = this.#surface;
    const { left, top, ...area } = this.#area;
    const first = top * width + left;
    const last = first + (area.height - 1) * width + area.width - 1;
    const markEnd = (from: number, step: number, length: number) => {
      const beyond = from + length * step;
      let i = from;
      while (i !== beyond && words[i]! >>> 24 < 200) i += step;
      if (i === beyond) return;
      const [at, end] = Math.abs(step) === 1 ? [i % width, width - 1] : [Math.floor(i / width), height - 1];
      if (at > 0 && at < end) found[i] = 0xff_00_00_00;
    };
    for (let y = 0; y < area.height; y += 1) {
      markEnd(first + y * width, 1, area.width);
      markEnd(last - y * width, -1, area.width);
    }
    for (let x = 0; x < area.width; x += 1) {
      markEnd(first + x, width, area.height);
      markEnd(last - x, -width, area.height);
    }
  }
}

/** Paper is the brightest part of a drawing, except for a few reflections. */
function brightColor(colors: Float32Array): readonly number[] {
  const samples: number[][] = [];
  for (let i = 0; i < colors.length; i += 48) {
    const [red = 0, green = 0, blue = 0] = colors.subarray(i, i + 3);
    if (red + green + blue > 0) samples.push([red, green, blue]);
  }
  const light = ([red = 0, green = 0, blue = 0]: readonly number[]) => red + green + blue;
  samples.sort((a, b) => light(a) - light(b));
  return samples[Math.floor(samples.length * 0.9)] ?? [255, 255, 255];
}

/** The highest value within this distance, first in each row, then in each column. */
function highestAround(cells: Float32Array, columns: number, reach: number): Float32Array {
  const rows = cells.length / columns;
  const along = (from: Float32Array, step: number, length: number, lineStep: number) => {
    const highest = from.slice();
    for (let line = 0; line < from.length / length; line += 1) {
      for (let i = 0; i < length; i += 1) {
        const at = line * lineStep + i * step;
        for (let far = Math.max(-reach, -i); far <= reach && i + far < length; far += 1) {
          const value = from[at + far * step]!;
          if (value > highest[at]!) highest[at] = value;
        }
      }
    }
    return highest;
  };
  return along(along(cells, 1, columns, columns), columns, rows, 1);
}
