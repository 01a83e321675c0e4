import type { Size } from '../core/pixels/geometry.ts';
import { writePng } from '../core/pixels/png.ts';
import { answerTask } from '../core/task.ts';

/*
 * A worker that converts a selection to the service's mask format: a magenta picture of the document's size,
 * transparent where the AI should paint. Transparent pixels must stay magenta, which a browser's canvas can't do.
 */

/** The part of the document that the AI should repaint. Each value says how much a pixel is selected, from 0 to 255. */
export interface InpaintMask extends Size {
  readonly left: number;
  readonly top: number;
  readonly values: Uint8Array;
}

export interface MaskTask {
  readonly mask: InpaintMask;
  readonly document: Size;
}

const magenta = 0xff00ff;

async function paint({ mask, document }: MaskTask): Promise<Uint8Array<ArrayBuffer>> {
  const { width, height } = document;
  const words = new Uint32Array(width * height).fill(0xff000000 + magenta);
  for (let row = 0; row < mask.height; row += 1) {
    for (let column = 0; column < mask.width; column += 1) {
      const [x, y] = [mask.left + column, mask.top + row];
      if (x < 0 || y < 0 || x >= width || y >= height) continue;
      words[y * width + x] = (255 - mask.values[row * mask.width + column]!) * 0x1000000 + magenta;
    }
  }
  return writePng({ width, height, data: new Uint8ClampedArray(words.buffer) });
}

answerTask(paint);
