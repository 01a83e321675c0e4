import { readBytes } from '../../core/files.ts';
import type { Pixels } from '../../core/pixels/geometry.ts';
import { readPicture, writePng } from '../../core/pixels/png.ts';
import { answerTask } from '../../core/task.ts';
import { bakeHead, bakeTexture, shapeOf, type HeadShape, type TextureShape } from './bake.ts';

/* A worker that makes heads and textures ready for the engine. */

export interface Baking {
  /** The path of a file, or its bytes. */
  readonly source: string | Uint8Array;
  /** Another one for another picture. */
  readonly origin: string;
  /** It isn't one of ours, and may look like anything. */
  readonly isOwn: boolean;
  /** For heads that paint in their own colours. */
  readonly keepsColors: boolean;
  readonly shape: HeadShape | TextureShape;
  /** Of a head's square, in pixels. */
  readonly side: number;
}

/** While a slider moves, the same picture comes in one shape after the other. */
let last: { readonly key: string; readonly mask: Pixels } | undefined;

async function bake({
  source,
  origin,
  isOwn,
  keepsColors,
  shape,
  side,
}: Baking): Promise<Uint8Array<ArrayBuffer>> {
  const key = `${origin} ${keepsColors}`;
  if (last?.key !== key) {
    const bytes = typeof source === 'string' ? await readBytes(source) : new Uint8Array(source);
    if (!bytes) throw new Error(`${String(source)} is not there`);
    const picture = await readPicture(bytes);
    last = { key, mask: isOwn && !keepsColors ? shapeOf(picture) : picture };
  }
  const { mask } = last;
  return writePng('hardness' in shape ? bakeHead(mask, shape, keepsColors, side) : bakeTexture(mask, shape));
}

answerTask(bake);
