import { readBytes } from '../../core/files.ts';
import type { Pixels } from '../../core/pixels/geometry.ts';
import { readPicture, writePng } from '../../core/pixels/png.ts';
import { answerTask } from '../../core/task.ts';
import { bakeHead, bakeTexture, extractShape, type HeadShape, type TextureShape } from './bake.ts';

/* A worker that prepares heads and textures for the engine. */

export interface Baking {
  /** A path or the bytes. */
  readonly source: string | Uint8Array;
  /** Identifies the picture, for the cache. */
  readonly origin: string;
  /** Added by the user, so its format has to be guessed. */
  readonly isOwn: boolean;
  /** Set for heads that paint in their own colours. */
  readonly keepsColors: boolean;
  readonly shape: HeadShape | TextureShape;
  /** The width and height of a head, in pixels. */
  readonly side: number;
}

/** While a slider moves, the same picture is baked again and again. */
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
    last = { key, mask: isOwn && !keepsColors ? extractShape(picture) : picture };
  }
  const { mask } = last;
  return writePng('hardness' in shape ? bakeHead(mask, shape, keepsColors, side) : bakeTexture(mask, shape));
}

answerTask(bake);
