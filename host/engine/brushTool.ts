import { readStrokeSettings } from './brush/settings.ts';
import { drawSample, paintedLines } from './brush/sample.ts';
import { prepareImages } from './brush/stroke.ts';
import { loadBrushImages } from './brushImages.ts';
import type { EngineState } from './engineState.ts';
import type { Pixels, Size } from '../../src/core/pixels/geometry.ts';
import type { Rgb } from '../../src/core/color.ts';
import type { BrushChoice } from '../../src/core/drawing/engine.ts';
import type { Pen } from './strokes.ts';

const ink = [17, 17, 17] as const;

/** Sets the brush and colour for the next strokes. */
export class BrushTool {
  readonly #state: EngineState;

  constructor(state: EngineState) {
    this.#state = state;
  }

  async choose({ properties, erases, hasNewImages }: BrushChoice): Promise<void> {
    const { strokes } = this.#state;
    strokes.pen = await this.#pen(properties, erases, hasNewImages ? undefined : strokes.pen);
    // Such strokes depend on all layers. While a canvas opens, they wait for this call.
    if (strokes.pen.brush.boundary) await this.#state.openDoc?.whole;
  }

  async #pen(properties: BrushChoice['properties'], erases: boolean, old?: Pen): Promise<Pen> {
    const images = old?.images ?? (await loadBrushImages(properties, this.#state.readPicture));
    const brush = readStrokeSettings(properties);
    prepareImages(brush, images);
    return { brush, images, erases };
  }

  /** A sample stroke. Smudging brushes get some paint below it to smudge. */
  async sample(properties: BrushChoice['properties'], { width, height }: Size): Promise<Pixels> {
    const { brush, images } = await this.#samplePen(properties, height);
    const under = brush.wetness && paintedLines(width, height);
    return drawSample(brush, images, ink, width, height, under);
  }

  /** The same as PNG, always on a transparent background. */
  async preview(
    properties: BrushChoice['properties'],
    { width, height }: Size,
  ): Promise<Uint8Array<ArrayBuffer>> {
    const { brush, images } = await this.#samplePen(properties, height);
    return this.#state.pictures.tools.png.write(drawSample(brush, images, ink, width, height));
  }

  async #samplePen(properties: BrushChoice['properties'], height: number): Promise<Pen> {
    const pen = await this.#pen(properties, false);
    const { previewSize } = properties;
    const wanted = typeof previewSize === 'number' && previewSize > 0 ? previewSize : pen.brush.size / 4;
    return { ...pen, brush: { ...pen.brush, size: Math.max(3, Math.min(wanted, height * 0.4)) } };
  }

  setColor(color: Rgb): void {
    this.#state.strokes.color = color;
  }
}
