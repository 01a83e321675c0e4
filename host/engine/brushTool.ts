import { readBrush } from './brush/brush.ts';
import { drawSample } from './brush/sample.ts';
import { prepareImages } from './brush/stroke.ts';
import { loadBrushImages } from './brushImages.ts';
import type { Size } from './pictures.ts';
import type { Studio } from './studio.ts';
import type { Pixels } from '../../src/core/pixels/geometry.ts';
import type { Color } from '../../src/canvas/desk/engine.ts';
import type { Pen } from './strokes.ts';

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
    const images = old?.images ?? (await loadBrushImages(properties, this.#studio.readPicture));
    const brush = readBrush(properties);
    prepareImages(brush, images);
    return { brush, images, erases };
  }

  /** A stroke that shows what a brush is like, on clear ground. */
  async sample(properties: BrushSettings['properties'], { width, height }: Size): Promise<Pixels> {
    const pen = await this.#pen(properties, false);
    const { previewSize } = properties;
    const wanted = typeof previewSize === 'number' && previewSize > 0 ? previewSize : pen.brush.size / 4;
    const brush = { ...pen.brush, size: Math.max(3, Math.min(wanted, height * 0.4)) };
    return drawSample(brush, pen.images, [17, 17, 17], width, height);
  }

  /** The same as PNG. */
  async preview(properties: BrushSettings['properties'], size: Size): Promise<Uint8Array<ArrayBuffer>> {
    return this.#studio.pictures.tools.png.write(await this.sample(properties, size));
  }

  setColor(color: Color): void {
    this.#studio.strokes.color = color;
  }
}
