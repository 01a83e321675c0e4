import { blendColors, brushBlends, layerBlends } from '../../../src/core/pixels/blend.ts';
import { intersect, type Pixels, type Rect } from '../../../src/core/pixels/geometry.ts';
import { wordsOf } from '../../../src/core/pixels/surface.ts';
import type { Brush } from './brush.ts';
import { headOf, type BrushImages } from './images.ts';
import { PenPath, type PenPoint } from './path.ts';
import { tileArea, tileSide } from './plane.ts';
import { grainAt, Random } from './random.ts';
import { levelsOf, Texture } from './texture.ts';
import { Trail } from './trail.ts';

export type { PenPoint } from './path.ts';

export interface StrokeOptions {
  readonly brush: Brush;
  readonly images: BrushImages;
  readonly color: readonly [number, number, number];
  readonly erases: boolean;
  readonly width: number;
  readonly height: number;
  /** The same seed gives the same stroke. */
  readonly seed: number;
  /** The layer, for brushes that pick up its colour. It may change as the stroke is laid on it. */
  readonly under: Pixels;
}

/** Scales head and texture now, so that the first stroke starts as fast as any other. */
export function prepareImages(brush: Brush, images: BrushImages): void {
  headOf(images.head, brush.usesHeadColors);
  if (images.dualHead) headOf(images.dualHead, false);
  if (images.texture) levelsOf(images.texture, brush.textureSettings);
}

/** One stroke: the paint that it has left so far, and how that looks on the layer. */
export class Stroke {
  private readonly options: StrokeOptions;
  private readonly path: PenPath;
  private readonly trail: Trail;
  /** Paint stays only where this second trail has passed too. */
  private readonly dual: Trail | undefined;
  /** The paper's grain, where the texture lies still. Its jitter is another one for each stroke. */
  private readonly paper: Texture | undefined;
  private readonly paperShift: number;
  private readonly paperDepth: number;

  constructor(options: StrokeOptions) {
    this.options = options;
    const { brush, images, color, width, height, seed } = options;
    // What is still open to change is drawn again each time, which a large brush has no need for.
    this.path = new PenPath(brush.size < 50 ? 30 : 10);
    const texture = images.texture && new Texture(images.texture, brush.textureSettings, brush.size);
    const { perDab } = brush.textureSettings;
    this.paper = perDab ? undefined : texture;
    const random = new Random(seed);
    this.paperShift = brush.jitter.texturePosition * random.next();
    this.paperDepth = brush.textureSettings.depth * (1 - brush.jitter.textureDepth * random.next());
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

  /** Goes on through these points. Answers what has changed. */
  add(points: readonly PenPoint[]): Rect | undefined {
    this.path.add(points);
    this.trail.follow(this.path);
    this.dual?.follow(this.path);
    return this.takeChanged();
  }

  /** The pen was lifted. */
  end(): Rect | undefined {
    this.path.end();
    this.trail.end(this.path);
    this.dual?.end(this.path);
    return this.takeChanged();
  }

  /** Hands the stroke's memory on to the next one, which then starts faster. */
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
   * Lays the stroke so far over the layer as it was before it, into `target`, inside `rect`. Rounds at random, so
   * that strokes too light to change an 8-bit value add up all the same.
   */
  layOn(
    before: Pixels,
    target: Pixels,
    rect: Rect,
    { selection, keepsAlpha }: { selection?: Uint8Array; keepsAlpha: boolean },
  ): void {
    const { width, height, brush, seed, erases } = this.options;
    const area = intersect(rect, { left: 0, top: 0, width, height });
    if (!area) return;
    const right = area.left + area.width;
    const bottom = area.top + area.height;
    const from = wordsOf(before);
    const to = wordsOf(target);
    for (let y = area.top; y < bottom; y++) {
      const start = y * width + area.left;
      to.set(from.subarray(start, start + area.width), start);
    }
    if (erases && keepsAlpha) return;

    const { plane, hasColors, wet } = this.trail.nib;
    const amounts = new Float32Array(tileSide);
    const mode = erases ? clear : (modes[brush.blend] ?? layerBlends.normal);
    let [red, green, blue] = this.options.color;
    const isPlain = mode === layerBlends.normal && !selection && !keepsAlpha && !wet && !hasColors;
    const opaque = isPlain && brush.opacity === 1 ? red | (green << 8) | (blue << 16) | (255 << 24) : 0;
    for (let tileY = Math.floor(area.top / tileSide); tileY * tileSide < bottom; tileY++) {
      for (let tileX = Math.floor(area.left / tileSide); tileX * tileSide < right; tileX++) {
        const index = tileY * plane.columns + tileX;
        const tile = plane.tiles[index];
        const dual = this.dual?.nib.plane.tiles[index];
        if (!tile || (this.dual && !dual)) continue;
        const firstX = Math.max(area.left, tileX * tileSide);
        const count = Math.min(right, (tileX + 1) * tileSide) - firstX;
        const lastY = Math.min(bottom, (tileY + 1) * tileSide);
        for (let y = Math.max(area.top, tileY * tileSide); y < lastY; y++) {
          const at = (y - tileY * tileSide) * tileSide + firstX - tileX * tileSide;
          for (let x = 0; x < count; x++) amounts[x] = tile[at + x]!;
          if (dual) for (let x = 0; x < count; x++) amounts[x]! *= dual[at + x]!;
          this.paper?.roughen(amounts, count, firstX, y, this.paperShift, this.paperDepth);
          for (let x = 0; x < count; x++) {
            const amount = amounts[x]!;
            if (!amount) continue;
            const pixel = y * width + firstX + x;
            if (opaque && amount === 1) {
              to[pixel] = opaque;
              continue;
            }
            // Paint comes close to being opaque but never gets there by itself.
            let alpha = (amount > 0.999 ? 1 : amount) * brush.opacity;
            if (selection) alpha *= selection[pixel]! / 255;
            if (!alpha) continue;
            if (wet) {
              to[pixel] = replace(to[pixel]!, tile, at + x, alpha, keepsAlpha, grainAt(firstX + x, y, seed));
              continue;
            }
            if (hasColors) {
              red = tile[at + x + tileArea]!;
              green = tile[at + x + tileArea * 2]!;
              blue = tile[at + x + tileArea * 3]!;
            }
            const grain = grainAt(firstX + x, y, seed);
            to[pixel] = paintOver(to[pixel]!, red, green, blue, alpha, mode, keepsAlpha, grain);
          }
        }
      }
    }
  }
}

const dissolve = -2;
const behind = -3;
const clear = -4;

/** What the codes in the settings of brushes mean to the engine. */
const modes: Readonly<Record<number, number>> = {
  1: layerBlends.overlay,
  2: layerBlends.darken,
  3: layerBlends.multiply,
  4: layerBlends.colorBurn,
  5: layerBlends.linearBurn,
  6: brushBlends.darkerColor,
  7: layerBlends.lighten,
  8: layerBlends.screen,
  9: layerBlends.colorDodge,
  10: layerBlends.linearDodge,
  11: brushBlends.lighterColor,
  12: layerBlends.softLight,
  14: layerBlends.hardLight,
  15: brushBlends.vividLight,
  16: brushBlends.linearLight,
  17: brushBlends.pinLight,
  18: brushBlends.hardMix,
  19: layerBlends.difference,
  20: layerBlends.exclusion,
  22: brushBlends.divide,
  25: layerBlends.hue,
  26: layerBlends.saturation,
  27: layerBlends.color,
  28: layerBlends.luminosity,
  29: brushBlends.subtract,
  30: dissolve,
  31: behind,
  32: clear,
};

/** The pixel `below` with paint on it. */
function paintOver(
  below: number,
  red: number,
  green: number,
  blue: number,
  amount: number,
  mode: number,
  keepsAlpha: boolean,
  grain: number,
): number {
  const old = (below >>> 24) / 255;
  let alpha = amount;
  let total = alpha + old * (1 - alpha);
  if (mode !== layerBlends.normal) {
    if (mode === clear) return (below & 0xffffff) | ((old * (1 - alpha) * 255 + grain) << 24);
    if (mode === dissolve) {
      if (alpha < grain) return below;
      alpha = total = 1;
    } else if (mode === behind) {
      alpha *= 1 - old;
      total = old + alpha;
    } else if (old > 0) {
      const blended = blendColors(mode, below, red | (green << 8) | (blue << 16));
      // The mode counts only as far as there is something below.
      red += ((blended & 255) - red) * old;
      green += (((blended >>> 8) & 255) - green) * old;
      blue += (((blended >>> 16) & 255) - blue) * old;
    }
  }
  const share = keepsAlpha || total === 1 ? alpha : alpha / total;
  const rest = 1 - share;
  return (
    ((below & 255) * rest + red * share + grain) |
    ((((below >>> 8) & 255) * rest + green * share + grain) << 8) |
    ((((below >>> 16) & 255) * rest + blue * share + grain) << 16) |
    (keepsAlpha ? below & 0xff000000 : (total * 255 + grain) << 24)
  );
}

/** The pixel `below` as a wet brush leaves it, which may also take paint away. */
function replace(
  below: number,
  tile: Float32Array,
  at: number,
  alpha: number,
  keepsAlpha: boolean,
  grain: number,
): number {
  const share = alpha / tile[at]!;
  const rest = ((below >>> 24) / 255) * (1 - alpha);
  const total = rest + tile[at + 4 * tileArea]! * share;
  if (total < 0.002) return keepsAlpha ? below : below & 0xffffff;
  const old = rest / total;
  const fresh = share / total;
  const red = (below & 255) * old + tile[at + tileArea]! * fresh + grain;
  const green = ((below >>> 8) & 255) * old + tile[at + 2 * tileArea]! * fresh + grain;
  const blue = ((below >>> 16) & 255) * old + tile[at + 3 * tileArea]! * fresh + grain;
  const color = Math.min(255, red) | (Math.min(255, green) << 8) | (Math.min(255, blue) << 16);
  return color | (keepsAlpha ? below & 0xff000000 : Math.min(255, total * 255 + grain) << 24);
}
