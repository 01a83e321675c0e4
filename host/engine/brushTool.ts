import { readBrush } from './brush/brush.ts';
import { drawSample, paintedLines } from './brush/sample.ts';
import { prepareImages } from './brush/stroke.ts';
import { loadBrushImages } from './brushImages.ts';
import type { Workshop } from './workshop.ts';
import type { Pixels, Size } from '../../src/core/pixels/geometry.ts';
import type { Color } from '../../src/core/drawing/engine.ts';
import type { Pen } from './strokes.ts';

export interface BrushSettings {
  /** As the app describes a brush. */
  readonly properties: Readonly<Record<string, unknown>>;
  readonly erases: boolean;
  /** The head or the texture is another one than before. */
  readonly hasNewImages: boolean;
}

const ink = [17, 17, 17] as const;

/** What the next strokes are drawn with. */
export class BrushTool {
  readonly #workshop: Workshop;

  constructor(workshop: Workshop) {
    this.#workshop = workshop;
  }

  async choose({ properties, erases, hasNewImages }: BrushSettings): Promise<void> {
    const { strokes } = this.#workshop;
    strokes.pen = await this.#pen(properties, erases, hasNewImages ? undefined : strokes.pen);
  }

  async #pen(properties: BrushSettings['properties'], erases: boolean, old?: Pen): Promise<Pen> {
    const images = old?.images ?? (await loadBrushImages(properties, this.#workshop.readPicture));
    const brush = readBrush(properties);
    prepareImages(brush, images);
    return { brush, images, erases };
  }

  /** A stroke that shows what a brush is like. One that pulls colour along has some to pull. */
  async sample(properties: BrushSettings['properties'], { width, height }: Size): Promise<Pixels> {
    const { brush, images } = await this.#samplePen(properties, height);
    const under = brush.wetness && paintedLines(width, height);
    return drawSample(brush, images, ink, width, height, under);
  }

  /** The same as PNG, always on clear ground. */
  async preview(
    properties: BrushSettings['properties'],
    { width, height }: Size,
  ): Promise<Uint8Array<ArrayBuffer>> {
    const { brush, images } = await this.#samplePen(properties, height);
    return this.#workshop.pictures.tools.png.write(drawSample(brush, images, ink, width, height));
  }

  async #samplePen(properties: BrushSettings['properties'], height: number): Promise<Pen> {
    const pen = await this.#pen(properties, false);
    const { previewSize } = properties;
    const wanted = typeof previewSize === 'number' && previewSize > 0 ? previewSize : pen.brush.size / 4;
    return { ...pen, brush: { ...pen.brush, size: Math.max(3, Math.min(wanted, height * 0.4)) } };
  }

  setColor(color: Color): void {
    this.#workshop.strokes.color = color;
  }
}
