import { layerBlends } from '../../../src/core/pixels/blend.ts';
import { intersect, type Pixels, type Rect } from '../../../src/core/pixels/geometry.ts';
import { wordsOf } from '../../../src/core/pixels/surface.ts';
import type { StrokeSettings } from './settings.ts';
import { headOf, type BrushImages } from './images.ts';
import { behind, clear, modes, paintOver, replace } from './paint.ts';
import { PenPath, type PenPoint } from './path.ts';
import { tileArea, tileSide } from './plane.ts';
import { grainAt, Random } from './random.ts';
import { levelsOf, Texture } from './texture.ts';
import { Trail } from './trail.ts';

export type { PenPoint } from './path.ts';

interface StrokeOptions {
  readonly brush: StrokeSettings;
  readonly images: BrushImages;
  readonly color: readonly [number, number, number];
  readonly erases: boolean;
  readonly width: number;
  readonly height: number;
  /** The same seed gives the same stroke. */
  readonly seed: number;
  /** The size of a screen pixel, and whether the pointer only reports whole ones. */
  readonly grid?: number;
  readonly isCoarse?: boolean;
  /** The layer, for brushes that pick up its colour. It may change during the stroke. */
  readonly under: Pixels;
}

interface Limits {
  readonly selection?: Uint8Array;
  /** Limits the paint like the selection. */
  readonly field?: Uint8Array;
  readonly keepsAlpha: boolean;
}

/** Scales head and texture in advance, so that the first stroke starts quickly. */
export function prepareImages(brush: StrokeSettings, images: BrushImages): void {
  headOf(images.head, brush.usesHeadColors);
  if (images.dualHead) headOf(images.dualHead, false);
  if (images.texture) levelsOf(images.texture, brush.textureSettings);
}

/** How much pigment is left for each amount of water, from 0 to 255. */
interface Pooling {
  /** For edges where the water has left a dark rim. */
  readonly rimmed: Float32Array;
  /** For soft edges. */
  readonly soft: Float32Array;
}

function poolingOf(size: number): Pooling {
  // Wide enough to be visible as a line.
  const edge = Math.min(0.85, 0.2 + 4 / size);
  const table = (pigment: (water: number, between: (from: number, to: number) => number) => number) =>
    Float32Array.from({ length: 256 }, (_, value) => {
      const water = value / 255;
      const between = (from: number, to: number) => Math.min(1, Math.max(0, (water - from) / (to - from)));
      return (0.34 + 0.32 * water) * pigment(water, between);
    });
  return {
    rimmed: table(
      (_, between) => between(0.08, edge) * (1 + 1.4 * (1 - between(edge, Math.min(1, edge + 0.3))) ** 1.5),
    ),
    soft: table((_, between) => between(0.04, Math.min(1, edge + 0.35)) ** 0.8),
  };
}

/** Varies slowly across the document, from 0 to 1, because the rim of water is never even. */
function driftAt(x: number, y: number): number {
  return (
    0.5 + 0.5 * Math.sin(x / 39 + 2.1 * Math.sin(y / 57 + 1)) * Math.sin(y / 43 + 1.9 * Math.sin(x / 71))
  );
}

export class Stroke {
  private readonly options: StrokeOptions;
  private readonly path: PenPath;
  private readonly trail: Trail;
  /** Paint stays only where this second trail has also left some. */
  private readonly dual: Trail | undefined;
  /** A texture that is fixed on the document. Its jitter differs for each stroke. */
  private readonly paper: Texture | undefined;
  private readonly paperShift: number;
  private readonly paperDepth: number;
  private readonly pooling: Pooling | undefined;
  private readonly amounts = new Float32Array(tileSide);

  constructor(options: StrokeOptions) {
    this.options = options;
    const { brush, images, color, width, height, seed } = options;
    // More smoothing means a longer end that is redrawn each time. Large brushes need little: only if the pen reports
    // more than 120 points per second.
    const smoothing = brush.size < 40 ? 30 : brush.size < 150 ? 10 : 7;
    this.path = new PenPath(smoothing, options.grid ?? 0.1, options.isCoarse);
    const texture = images.texture && new Texture(images.texture, brush.textureSettings, brush.size);
    const { perDab } = brush.textureSettings;
    this.paper = perDab ? undefined : texture;
    const random = new Random(seed);
    this.paperShift = brush.jitter.texturePosition * random.next();
    this.paperDepth = brush.textureSettings.depth * (1 - brush.jitter.textureDepth * random.next());
    this.pooling = brush.pools && !options.erases ? poolingOf(brush.size) : undefined;
    const page = { color, width, height };
    const own = {
      brush,
      head: headOf(images.head, brush.usesHeadColors),
      texture: perDab ? texture : undefined,
      under: options.erases ? undefined : options.under,
    };
    this.trail = new Trail({ ...page, ...own }, seed);
    if (brush.dual && images.dualHead) {
      const head = headOf(images.dualHead, false);
      this.dual = new Trail(
        { ...page, brush: brush.dual, head, texture: undefined, under: undefined },
        ~seed,
      );
    }
  }

  /** Continues through these points, and provisionally through the predicted ones. Returns the changed rectangle. */
  add(points: readonly PenPoint[], expected: readonly PenPoint[] = []): Rect | undefined {
    this.path.add(points, expected);
    this.trail.follow(this.path);
    this.dual?.follow(this.path);
    return this.takeChanged();
  }

  end(): Rect | undefined {
    this.path.end();
    this.trail.end(this.path);
    this.dual?.end(this.path);
    return this.takeChanged();
  }

  /** Frees memory for the next stroke, which then starts faster. */
  release(): void {
    this.trail.nib.plane.release();
    this.dual?.nib.plane.release();
  }

  private takeChanged(): Rect | undefined {
    if (this.dual) this.trail.changed.join(this.dual.changed);
    this.dual?.changed.take();
    return this.trail.changed.take();
  }

  /**
   * Draws the stroke so far onto the old layer (`before`), and writes the result to `target`. Rounds randomly, so that
   * even strokes that are too light to change an 8-bit value add up. Returns the parts that have really changed, since
   * most redrawn pixels stay the same.
   */
  layOn(before: Pixels, target: Pixels, rect: Rect, limits: Limits): Rect[] {
    const { width, height } = this.options;
    const area = intersect(rect, { left: 0, top: 0, width, height });
    if (!area) return [];
    const parts: Rect[] = [];
    for (let top = area.top; top < area.top + area.height; top += tileSide - (top % tileSide)) {
      for (let left = area.left; left < area.left + area.width; left += tileSide - (left % tileSide)) {
        const room = { left, top, width: tileSide - (left % tileSide), height: tileSide - (top % tileSide) };
        const part = this.layTile(wordsOf(before), wordsOf(target), intersect(area, room)!, limits);
        if (part) parts.push(part);
      }
    }
    return parts;
  }

  /** `layOn` for a rectangle inside one tile. */
  private layTile(
    from: Uint32Array,
    to: Uint32Array,
    { left, top, width: count, height }: Rect,
    { selection, field, keepsAlpha }: Limits,
  ): Rect | undefined {
    const { width, brush, seed, erases } = this.options;
    const mode = erases ? clear : (modes[brush.blend] ?? layerBlends.normal);
    const { amounts } = this;
    const { plane, hasColors, wet } = this.trail.nib;
    const index = Math.floor(top / tileSide) * plane.columns + Math.floor(left / tileSide);
    const tile = keepsAlpha && (mode === clear || mode === behind) ? undefined : plane.tiles[index];
    let [red, green, blue] = this.options.color;
    const isPlain = mode === layerBlends.normal && !selection && !field && !keepsAlpha && !wet && !hasColors;
    const opaque = isPlain && brush.opacity === 1 ? red | (green << 8) | (blue << 16) | (255 << 24) : 0;
    let [first, last, start, end] = [count, -1, -1, -1];
    for (let y = top; y < top + height; y++) {
      const inTile = (y % tileSide) * tileSide + (left % tileSide);
      const hasPaint = tile !== undefined && this.readAmounts(index, inTile, count, left, y);
      for (let x = 0; x < count; x++) {
        const pixel = y * width + left + x;
        const old = to[pixel]!;
        let now = from[pixel]!;
        const amount = hasPaint ? amounts[x]! : 0;
        if (opaque && amount === 1) now = opaque;
        else if (amount) {
          // Dabs only approach full opacity, so round up.
          let alpha = (amount > 0.999 ? 1 : amount) * brush.opacity;
          if (selection) alpha *= selection[pixel]! / 255;
          if (field?.[pixel] === 0) alpha = 0;
          const at = inTile + x;
          const grain = grainAt(left + x, y, seed);
          if (hasColors) {
            red = tile![at + tileArea]!;
            green = tile![at + tileArea * 2]!;
            blue = tile![at + tileArea * 3]!;
          }
          if (alpha && wet) now = replace(now, tile!, at, alpha, keepsAlpha, grain);
          else if (alpha) now = paintOver(now, red, green, blue, alpha, mode, keepsAlpha, grain);
        }
        to[pixel] = now;
        if (to[pixel] === old) continue;
        if (start < 0) start = y;
        end = y;
        if (x < first) first = x;
        if (x > last) last = x;
      }
    }
    if (start < 0) return undefined;
    return { left: left + first, top: start, width: last - first + 1, height: end - start + 1 };
  }

  /** The amounts of paint on a row of pixels, reduced by the second trail and the paper. */
  private readAmounts(tileIndex: number, start: number, count: number, x: number, y: number): boolean {
    const { amounts, dual, paper, pooling } = this;
    const tile = this.trail.nib.plane.tiles[tileIndex]!;
    const other = dual?.nib.plane.tiles[tileIndex];
    if (dual && !other) return false;
    for (let index = 0; index < count; index++) amounts[index] = tile[start + index]!;
    if (other) for (let index = 0; index < count; index++) amounts[index]! *= other[start + index]!;
    if (pooling) {
      // First, the paper makes the water's edge a little uneven.
      paper?.roughen(amounts, count, x, y, this.paperShift, this.paperDepth / 4);
      for (let index = 0; index < count; index++) {
        const water = Math.round(amounts[index]! * 255);
        const soft = pooling.soft[water]!;
        const rim = pooling.rimmed[water]! - soft;
        amounts[index] = soft + (rim && rim * driftAt(x + index, y));
      }
    }
    paper?.roughen(amounts, count, x, y, this.paperShift, this.paperDepth);
    return true;
  }
}
