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

/** Reads the files of stored layers. Several workers offer this. */
export const layerFiles = {
  check: async (path: string): Promise<Size> => pngSize(await readIntact(path)),
  read: async (path: string): Promise<Pixels> => readPicture(await readIntact(path)),
};
