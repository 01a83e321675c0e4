import type { Subject } from '../../ai/generation.ts';
import type { InpaintMask } from '../../ai/maskPicture.ts';
import type { Drawing } from '../../canvas/desk/drawing.ts';
import { joinPath, openTemporaryFolder, readFile, writeFile } from '../../core/files.ts';
import { HostError } from '../../core/host/channel.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { wait } from '../../core/wait.ts';

/** How long a run waits for the end of a stroke, in milliseconds, and how often it looks. */
const strokePatience = 5000;
const pause = 120;

/** An open canvas as an AI works on it: how it is photographed, and how what comes of it looks there. */
export class CanvasSubject implements Subject {
  readonly document: Size;
  readonly #drawing: Drawing;
  readonly #isPenDown: () => boolean;
  /** The drawing as the last run has seen it. */
  #photographed: Uint8Array<ArrayBuffer> | undefined;
  /** What was selected last, and the layer that has it. */
  #isolated: { readonly mask: string; readonly layerId: number } | undefined;

  constructor(drawing: Drawing, isPenDown: () => boolean) {
    this.document = drawing.document;
    this.#drawing = drawing;
    this.#isPenDown = isPenDown;
  }

  /** A stroke may be under way: it comes onto the picture when it has ended. */
  async picture(wanted: Size): Promise<Uint8Array<ArrayBuffer> | undefined> {
    const { document } = this.#drawing;
    // The engine is quick only at halves of its own size. What is too large yet is scaled when it is packed.
    const part = 2 ** Math.floor(Math.log2(document.width / wanted.width));
    const [width, height] = [document.width / part, document.height / part].map(Math.ceil) as [
      number,
      number,
    ];
    const end = performance.now() + strokePatience;
    for (;;) {
      try {
        if (!this.#isPenDown()) {
          this.#photographed = await this.#drawing.engine.tools.document.workImage(width, height);
          return this.#photographed;
        }
      } catch (error) {
        if (!(error instanceof HostError) || error.code !== 'STROKE_IN_PROGRESS') throw error;
      }
      if (performance.now() > end) return undefined;
      await wait(pause);
    }
  }

  /** The selected part of the picture as it was, on a layer of its own; once for each selection. */
  async isolate(mask: InpaintMask): Promise<() => Promise<void>> {
    const { layers, document } = this.#drawing.engine.tools;
    const key = `${mask.left} ${mask.top} ${mask.width} ${mask.height} ${mask.values.reduce((a, b) => (a * 31 + b) | 0, 0)}`;
    const known = this.#isolated;
    if (known?.mask === key) {
      const { layers: present } = await document.snapshot();
      if (present.some(({ layer }) => layer.id === known.layerId)) return async () => undefined;
    }
    const { width, height } = this.#drawing.document;
    const bitmap = await createImageBitmap(new Blob([await document.workImage(width, height)]));
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext('2d')!;
    const shape = new ImageData(mask.width, mask.height);
    for (let i = 0; i < mask.values.length; i += 1) shape.data[i * 4 + 3] = mask.values[i]!;
    context.putImageData(shape, mask.left, mask.top);
    context.globalCompositeOperation = 'source-in';
    context.drawImage(bitmap, 0, 0);
    bitmap.close();
    const folder = await openTemporaryFolder();
    try {
      const path = joinPath(folder.path, 'selection.png');
      await writeFile(path, await canvas.convertToBlob({ type: 'image/png' }));
      const layerId = await layers.createLayerWithImage(path, undefined, '选区图层');
      this.#isolated = { mask: key, layerId };
      return () => layers.deleteLayers([layerId]);
    } finally {
      await folder.release();
    }
  }

  mask() {
    return this.#drawing.engine.tools.selection.read();
  }

  /** A picture with clear parts, upon the drawing that it was made of, or on paper. */
  async asShown(path: string, isOver: boolean): Promise<Blob> {
    const layers = [isOver && this.#photographed, await readFile(path)].filter((layer) => !!layer);
    const pictures = await Promise.all(layers.map((layer) => createImageBitmap(new Blob([layer]))));
    const { width, height } = pictures.at(-1)!;
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext('2d')!;
    context.fillStyle = 'white';
    context.fillRect(0, 0, width, height);
    for (const picture of pictures) {
      context.drawImage(picture, 0, 0, width, height);
      picture.close();
    }
    return canvas.convertToBlob({ type: 'image/png' });
  }
}
