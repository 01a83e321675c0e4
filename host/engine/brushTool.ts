import { readBrush } from './brush/brush.ts';
import { Stroke, type PenPoint } from './brush/stroke.ts';
import { loadBrushImages } from './brushImages.ts';
import type { Size } from './pictures.ts';
import type { Studio } from './studio.ts';
import type { Color, Pen } from './strokes.ts';
import { Surface } from '../../src/core/pixels/surface.ts';

export interface BrushSettings {
  /** As the app describes a brush. */
  readonly properties: Readonly<Record<string, unknown>>;
  readonly erases: boolean;
  /** The head or the texture is another one than before. */
  readonly hasNewImages: boolean;
}

/** What the next strokes are drawn with. */
export class BrushTool {
  readonly #studio: Studio;

  constructor(studio: Studio) {
    this.#studio = studio;
  }

  async choose({ properties, erases, hasNewImages }: BrushSettings): Promise<void> {
    const { strokes } = this.#studio;
    strokes.pen = await this.#pen(properties, erases, hasNewImages ? undefined : strokes.pen);
  }

  async #pen(properties: BrushSettings['properties'], erases: boolean, old?: Pen): Promise<Pen> {
    const { png } = this.#studio.pictures.tools;
    const read = (source: Uint8Array<ArrayBuffer> | string) =>
      typeof source === 'string' ? png.readFile(source) : png.read(source);
    const images = old?.images ?? (await loadBrushImages(properties, read));
    return { brush: readBrush(properties), images, erases };
  }

  /** A stroke that shows what a brush is like, on clear ground. */
  async preview(
    properties: BrushSettings['properties'],
    { width, height }: Size,
  ): Promise<Uint8Array<ArrayBuffer>> {
    const pen = await this.#pen(properties, false);
    const surface = new Surface(width, height);
    const size = Math.min(pen.brush.size / 4, height / 3);
    const options = { ...pen, brush: { ...pen.brush, size }, color: [17, 17, 17] as const, seed: 1 };
    const stroke = new Stroke({ ...options, width, height, under: surface });
    const points = Array.from({ length: 60 }, (_, i): PenPoint => {
      const part = i / 59;
      const x = width * (0.12 + 0.76 * part);
      const y = height * (0.5 - 0.22 * Math.sin(part * Math.PI * 2));
      return { x, y, pressure: Math.sin(part * Math.PI), tilt: 0, azimuth: 0, twist: 0, time: i * 8 };
    });
    stroke.add(points);
    stroke.end();
    stroke.layOn(new Surface(width, height), surface, surface.whole, { keepsAlpha: false });
    return this.#studio.pictures.tools.png.write({ width, height, data: surface.data });
  }

  setColor(color: Color): void {
    this.#studio.strokes.color = color;
  }
}
