import { readBytes } from '../../core/files.ts';
import { readPicture, writePng } from '../../core/pixels/png.ts';
import { answerTask } from '../../core/task.ts';
import { bakeHead, bakeTexture, shapeOf, type HeadShape, type TextureShape } from './bake.ts';

/* A worker that makes one head or texture ready for the engine, and ends. */

export interface Baking {
  /** The path of a file, or its bytes. */
  readonly source: string | Uint8Array;
  /** It isn't one of ours, and may look like anything. */
  readonly isOwn: boolean;
  /** For heads that paint in their own colours. */
  readonly keepsColors: boolean;
  readonly shape: HeadShape | TextureShape;
}

async function bake({ source, isOwn, keepsColors, shape }: Baking): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = typeof source === 'string' ? await readBytes(source) : new Uint8Array(source);
  if (!bytes) throw new Error(`${String(source)} is not there`);
  const picture = await readPicture(bytes);
  const mask = isOwn && !keepsColors ? shapeOf(picture) : picture;
  return writePng('hardness' in shape ? bakeHead(mask, shape, keepsColors) : bakeTexture(mask, shape));
}

answerTask(bake);
