import { intersect, unite, type Pixels, type Rect } from '../geometry.ts';
import type { Brush } from './brush.ts';
import type { BrushImages } from './images.ts';

/** Where the pen was, in document pixels. Angles are in radians. */
export interface PenPoint {
  readonly x: number;
  readonly y: number;
  /** From 0 to 1; always 1 for a finger or a mouse, which have none. */
  readonly pressure: number;
  /** From 0 (upright) to π/2 (flat). */
  readonly tilt: number;
  /** Where the pen leans to: 0 is right, π/2 is down. */
  readonly azimuth: number;
  /** How the pen is turned around its own axis. */
  readonly twist: number;
  /** In milliseconds. */
  readonly time: number;
}

export interface StrokeOptions {
  readonly brush: Brush;
  readonly images: BrushImages;
  readonly color: readonly [number, number, number];
  readonly erases: boolean;
  readonly width: number;
  readonly height: number;
  /** The same seed gives the same stroke. */
  readonly seed: number;
  /** The layer as it was before the stroke, for brushes that pick up its colour. */
  readonly under: Pixels;
}

/** One stroke: how much paint it has left on each pixel, and how that looks on the layer. */
export class Stroke {
  private readonly options: StrokeOptions;
  private readonly coverage: Float32Array;
  private last: PenPoint | undefined;
  private sinceDab = 0;

  constructor(options: StrokeOptions) {
    this.options = options;
    this.coverage = new Float32Array(options.width * options.height);
  }

  /** Goes on through these points. Answers what has changed. */
  add(points: readonly PenPoint[]): Rect | undefined {
    let changed: Rect | undefined;
    for (const point of points) {
      const from = this.last;
      this.last = point;
      if (!from) {
        changed = unite(changed, this.dab(point, point.pressure));
        continue;
      }
      const length = Math.hypot(point.x - from.x, point.y - from.y);
      const step = Math.max(0.5, this.options.brush.size * this.options.brush.step);
      let at = step - this.sinceDab;
      for (; at <= length; at += step) {
        const part = at / length;
        const between = (a: number, b: number) => a + (b - a) * part;
        const place = { x: between(from.x, point.x), y: between(from.y, point.y) };
        changed = unite(changed, this.dab(place, between(from.pressure, point.pressure)));
      }
      this.sinceDab = length - (at - step);
    }
    return changed;
  }

  /** The pen was lifted. */
  end(): Rect | undefined {
    return undefined;
  }

  /**
   * Lays the stroke so far over the layer as it was before it, into `target`, inside `rect`. Rounds at random, so
   * that strokes too light to change an 8-bit value add up all the same.
   */
  layOn(
    before: Pixels,
    target: Pixels,
    rect: Rect,
    { selection, keepsAlpha }: { selection?: Uint8Array; keepsAlpha: boolean },
  ): void {
    const { width, height, brush, color, erases, seed } = this.options;
    const area = intersect(rect, { left: 0, top: 0, width, height });
    if (!area) return;
    const from = before.data;
    const to = target.data;
    for (let y = area.top; y < area.top + area.height; y++) {
      for (let x = area.left; x < area.left + area.width; x++) {
        const pixel = y * width + x;
        const at = pixel * 4;
        let alpha = this.coverage[pixel]!;
        alpha = (alpha > 0.999 ? 1 : alpha) * brush.opacity;
        if (selection) alpha *= selection[pixel]! / 255;
        const old = from[at + 3]! / 255;
        const result = erases ? old * (1 - alpha) : alpha + old * (1 - alpha);
        const share = result > 0 && !erases ? alpha / (keepsAlpha ? 1 : result) : 0;
        const threshold = noise(x, y, seed);
        for (let part = 0; part < 3; part++) {
          const value = from[at + part]!;
          to[at + part] = Math.floor(value + (color[part]! - value) * share + threshold);
        }
        to[at + 3] = keepsAlpha ? from[at + 3]! : Math.floor(result * 255 + threshold);
      }
    }
  }

  private dab(at: { x: number; y: number }, pressure: number): Rect | undefined {
    const { width, height, brush } = this.options;
    const radius =
      (brush.size / 2) * (brush.pressureToSize > 0 ? 1 - brush.pressureToSize * (1 - pressure) : 1);
    const left = Math.floor(at.x - radius - 1);
    const top = Math.floor(at.y - radius - 1);
    const side = Math.ceil(radius * 2 + 3);
    const area = intersect({ left, top, width: side, height: side }, { left: 0, top: 0, width, height });
    if (!area) return undefined;
    for (let y = area.top; y < area.top + area.height; y++) {
      for (let x = area.left; x < area.left + area.width; x++) {
        const edge = radius + 0.5 - Math.hypot(x + 0.5 - at.x, y + 0.5 - at.y);
        if (edge <= 0) continue;
        const shape = Math.min(1, edge);
        const pixel = y * width + x;
        const old = this.coverage[pixel]!;
        if (shape > old) this.coverage[pixel] = old + (shape - old) * brush.flow;
      }
    }
    return area;
  }
}

/** Between 0 and 1, never either of them, so that whole values stay as they are. */
function noise(x: number, y: number, seed: number): number {
  let hash = Math.imul(x, 0x27d4eb2d) ^ Math.imul(y, 0x165667b1) ^ seed;
  hash = Math.imul(hash ^ (hash >>> 15), 0x85ebca6b);
  hash ^= hash >>> 13;
  return ((hash & 0xffff) + 0.5) / 0x10000;
}
