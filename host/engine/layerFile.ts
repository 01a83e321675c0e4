import { readBytes } from '../../src/core/files.ts';
import { engineError } from '../../src/core/host/engine/errors.ts';
import type { Pixels, Size } from '../../src/core/pixels/geometry.ts';
import { isIntactPng, pngSize, readPicture } from '../../src/core/pixels/png.ts';

/** Fails even if a single byte is wrong, so that the app can repair the layer from a backup. */
async function readIntact(path: string): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = await readBytes(path);
  if (!bytes) throw engineError('MISSING_FILE', `${path} is not there`);
  if (!isIntactPng(bytes)) throw engineError('INVALID_IMAGE', `${path} is damaged`);
  return bytes;
}

/** Files that were checked, but not yet decoded. */
const checked = new Map<string, Uint8Array<ArrayBuffer>>();

/** Reads the files of stored layers. Several workers offer this. */
export const layerFiles = {
  /** The next `read` needs no file access. */
  async check(path: string): Promise<Size> {
    const bytes = await readIntact(path);
    checked.set(path, bytes);
    return pngSize(bytes);
  },

  async read(path: string): Promise<Pixels> {
    const bytes = checked.get(path) ?? (await readIntact(path));
    checked.delete(path);
    return readPicture(bytes);
  },

  /** For files that were checked, but won't be read. */
  forget: (): void => checked.clear(),
};
