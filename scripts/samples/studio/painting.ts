import sharp from 'sharp';
import { Stroke, type PenPoint } from '../../../host/engine/brush/stroke.ts';
import { featherSelection, type Selection } from '../../../host/engine/selection.ts';
import type { Brush as Settings } from '../../../src/brush/model/brush.ts';
import { layerBlends } from '../../../src/core/pixels/blend.ts';
import { Compositor } from '../../../src/core/pixels/compositor.ts';
import { unite, type Rect } from '../../../src/core/pixels/geometry.ts';
import type { Layer } from '../../../src/core/pixels/stack.ts';
import { Surface } from '../../../src/core/pixels/surface.ts';
import { brushOf } from './brushes.ts';
import { clamp, toBytes, type Color, type Paint } from './color.ts';
import { curve, select, type Point, type Points } from './shapes.ts';

/** The pen's pressure, constant or as a function of the position along the stroke, from 0 to 1. */
type Pressure = number | ((part: number) => number);

export const pressures = {
  /** Light at both ends. */
  swell: (part: number) => 0.12 + 0.88 * Math.sin(part * Math.PI) ** 0.7,
  /** Lands firmly and leaves lightly. */
  flick: (part: number) => 1 - 0.95 * part ** 1.4,
  /** Lands lightly and leaves firmly. */
  press: (part: number) => 0.1 + 0.9 * part ** 0.8,
};

export interface StrokeOptions {
  /** Group and title of a built-in brush. */
  readonly brush?: string;
  readonly size?: number;
  readonly color?: Paint;
  readonly pressure?: Pressure;
  readonly opacity?: number;
  readonly erases?: boolean;
  /** From 0 to 1. Fast strokes look dry and streaky. */
  readonly speed?: number;
  /** Connects the points with straight lines, not with a curve. */
  readonly isStraight?: boolean;
  readonly settings?: Settings;
}

interface LayerOptions {
  readonly blend?: keyof typeof layerBlends;
  readonly opacity?: number;
  /** Clips the layer to the one below. */
  readonly clip?: boolean;
}

/** What a stroke has changed in the picture. */
export interface Change extends Rect {
  readonly pixels: Uint32Array;
}

/** A picture in progress, with the app's own layers and brush engine. */
export class Painting {
  readonly width: number;
  readonly height: number;
  /** Pictures of earlier states, published with the finished one. */
  readonly stages: Buffer[] = [];
  /** The frames of a film of the growing picture. Empty unless `startFilm` was called. */
  readonly frames: Change[] = [];
  readonly #ground: Paint;
  readonly #layers: Layer[] = [];
  readonly #before: Surface;
  #selection: Selection | undefined;
  #seed = 1;

  constructor(width: number, height: number, ground: Paint = '#ffffff') {
    this.width = width;
    this.height = height;
    this.#ground = ground;
    this.#before = new Surface(width, height);
  }

  /** Adds a layer on top, which later strokes go to. */
  layer({ blend = 'normal', opacity = 1, clip = false }: LayerOptions = {}): this {
    const surface = new Surface(this.width, this.height);
    const id = this.#layers.length + 1;
    const flags = {
      isHidden: false,
      isLocked: false,
      isAlphaLocked: false,
      isClipped: clip,
      isAiGenerated: false,
    };
    this.#layers.push({ id, name: `${id}`, opacity, blend: layerBlends[blend], surface, ...flags });
    return this;
  }

  get #surface(): Surface {
    if (this.#layers.length === 0) this.layer();
    return this.#layers.at(-1)!.surface;
  }

  /** Limits painting to the shapes. */
  within(shapes: readonly Points[], paint: () => void, feather = 0, holes: readonly Points[] = []): this {
    const outer = this.#selection;
    const own = featherSelection(select(this.width, this.height, shapes, holes), feather);
    if (outer) {
      const { values } = own;
      for (let i = 0; i < values.length; i += 1) values[i] = (values[i]! * outer.values[i]!) / 255;
    }
    this.#selection = own;
    paint();
    this.#selection = outer;
    return this;
  }

  stroke(points: Points, options: StrokeOptions = {}): this {
    const { brush = '硬笔 基础', size, color = '#000000', pressure = 1, opacity, erases = false } = options;
    const { speed = 0.15 } = options;
    const settings: Record<string, unknown> = { ...options.settings };
    if (size !== undefined) settings.currentSize = Math.max(0.5, Math.round(size * 4) / 4);
    if (opacity !== undefined) settings.opacity = Math.round(opacity * 50) / 50;
    const way = options.isStraight ? points : curve(points, false, 4);
    const last = Math.max(1, way.length - 1);
    // People move large brushes faster.
    const pixelsPerMs = ((size ?? 40) + 30) * (0.015 + 0.07 * speed);
    const pen = way.map(([x, y], index): PenPoint => {
      const force = typeof pressure === 'number' ? pressure : pressure(index / last);
      return { x, y, pressure: clamp(force), tilt: 0, azimuth: 0, twist: 0, time: (index * 4) / pixelsPerMs };
    });
    const surface = this.#surface;
    const { width, height } = this;
    this.#seed += 1;
    const stroke = new Stroke({
      ...brushOf(brush, settings as Settings),
      color: toBytes(color),
      erases,
      width,
      height,
      seed: this.#seed,
      under: surface,
    });
    const changed = unite(stroke.add(pen), stroke.end());
    if (changed) this.#lay(stroke, surface, changed);
    stroke.release();
    return this;
  }

  #lay(stroke: Stroke, surface: Surface, rect: Rect): void {
    this.#before.copy(surface, rect);
    const selection = this.#selection?.values;
    stroke.layOn(this.#before, surface, rect, { keepsAlpha: false, ...(selection && { selection }) });
    surface.touch(rect);
    if (this.frames.length > 0) this.#addFrame(rect);
  }

  /** Adds a frame for the picture as it is, and one after each later stroke. */
  startFilm(): this {
    this.#addFrame(this.#before.whole);
    return this;
  }

  #addFrame(rect: Rect): void {
    this.frames.push({ ...rect, pixels: this.picture.cut(rect)! });
  }

  /** Fills the selection, or the whole layer. */
  fill(
    paint: Paint | ((x: number, y: number) => Paint),
    opacity: number | ((x: number, y: number) => number) = 1,
  ): this {
    const { width, height } = this;
    const surface = this.#surface;
    const { words } = surface;
    const chosen = this.#selection?.values;
    const plain = typeof paint === 'function' ? undefined : toBytes(paint);
    for (let y = 0, i = 0; y < height; y += 1) {
      for (let x = 0; x < width; x += 1, i += 1) {
        let alpha = chosen ? chosen[i]! / 255 : 1;
        if (!alpha) continue;
        alpha *= typeof opacity === 'number' ? opacity : opacity(x, y);
        if (alpha <= 0) continue;
        const [r, g, b] = plain ?? toBytes((paint as (x: number, y: number) => Paint)(x, y));
        const old = words[i]!;
        const under = (old >>> 24) / 255;
        const total = alpha + under * (1 - alpha);
        const share = alpha / total;
        const part = (shift: number, value: number) =>
          Math.round(((old >>> shift) & 255) * (1 - share) + value * share) << shift;
        words[i] = part(0, r) | part(8, g) | part(16, b) | (Math.round(total * 255) << 24);
      }
    }
    surface.touch(surface.whole);
    if (this.frames.length > 0) this.#addFrame(surface.whole);
    return this;
  }

  shape(shape: Points, paint: Paint | ((x: number, y: number) => Paint), opacity = 1, feather = 0): this {
    return this.within([shape], () => this.fill(paint, opacity), feather);
  }

  get picture(): Surface {
    const compositor = new Compositor(this.width, this.height);
    const background = { color: toBytes(this.#ground), isHidden: false };
    compositor.compose({ background, layers: this.#layers }, 0, compositor.picture.whole);
    return compositor.picture;
  }

  /** Captures the current colours, to look them up by position. */
  look(): (x: number, y: number) => Color {
    const { width, height, data } = this.picture;
    return (x, y) => {
      const at = (clamp(Math.round(y), 0, height - 1) * width + clamp(Math.round(x), 0, width - 1)) * 4;
      return [data[at]! / 255, data[at + 1]! / 255, data[at + 2]! / 255];
    };
  }

  async keepStage(): Promise<void> {
    this.stages.push(await this.file());
  }

  file(): Promise<Buffer> {
    const { width, height, data } = this.picture;
    return sharp(data, { raw: { width, height, channels: 4 } })
      .removeAlpha()
      .png({ compressionLevel: 1 })
      .toBuffer();
  }
}

export type { Point, Points };
