import type { Size } from '../core/pixels/geometry.ts';
import { writePng } from '../core/pixels/png.ts';
import { answerTask } from '../core/task.ts';

/*
 * A worker that makes the picture of a mask as the service reads it: magenta, as large as the document, and clear where
 * it is to be painted again. Clear pixels keep their colour, which a canvas would forget.
 */

/** The part of a document that is to be painted again: how far each pixel of a rectangle is selected, from 0 to 255. */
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
