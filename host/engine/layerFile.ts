import { readBytes } from '../../src/core/files.ts';
import { engineError } from '../../src/core/host/engine/errors.ts';
import type { Pixels } from '../../src/core/pixels/geometry.ts';
import { isIntactPng, readPicture } from '../../src/core/pixels/png.ts';

/** Reads a stored layer. Fails even if a single byte is wrong, so that the app can repair the layer from a backup. */
export async function readLayerFile(path: string): Promise<Pixels> {
  const bytes = await readBytes(path);
  if (!bytes) throw engineError('MISSING_FILE', `${path} is not there`);
  if (!isIntactPng(bytes)) throw engineError('INVALID_IMAGE', `${path} is damaged`);
  return readPicture(bytes);
}
