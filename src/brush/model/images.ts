import { isPngBytes } from '../../core/pixels/isPng.ts';
import { toByteList } from '../../core/json.ts';
import { drawScaled } from '../../core/pixels/drawScaled.ts';
import { fitWithin } from '../../core/pixels/geometry.ts';
import { pngSize, readPng } from '../../core/pixels/png.ts';

export type PictureBytes = Uint8Array<ArrayBuffer>;

/** Reads a brush's picture from a PNG as bytes, in Base64 or in hexadecimal. */
export function decodePicture(value: unknown): Uint8Array | undefined {
  if (typeof value !== 'string') {
    const bytes = toByteList(value);
    return bytes && isPngBytes(bytes) ? bytes : undefined;
  }
  for (const decode of [fromBase64, fromHex]) {
    const bytes = decode(value.trim());
    if (bytes && isPngBytes(bytes)) return bytes;
  }
  return undefined;
}

function fromBase64(text: string): Uint8Array | undefined {
  try {
    const read = atob(text);
    // A loop, since a set of brushes can have many megabytes.
    const bytes = new Uint8Array(read.length);
    for (let i = 0; i < read.length; i += 1) bytes[i] = read.charCodeAt(i);
    return bytes;
  } catch {
    return undefined;
  }
}

function fromHex(text: string): Uint8Array | undefined {
  if (!/^(?:[\da-f]{2})+$/i.test(text)) return undefined;
  return Uint8Array.from(text.match(/../g)!, (pair) => Number.parseInt(pair, 16));
}

/** A file name derived from everything that the file is made from. */
export async function fingerprint(origin: unknown, bytes?: Uint8Array): Promise<string> {
  const text = new TextEncoder().encode(JSON.stringify(origin));
  const whole = new Uint8Array(text.length + (bytes?.length ?? 0));
  whole.set(text);
  if (bytes) whole.set(bytes, text.length);
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', whole));
  return Array.from(digest.subarray(0, 12), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** More detail than this can't be seen in a stroke. */
const largestSide = 1024;
/** In pixels. Even a small file can contain a picture that would exhaust the memory. */
const largestArea = 8192 ** 2;

/**
 * Checks a picture for a brush. A plain PNG that isn't very large stays as it is; anything else becomes one. Returns
 * `undefined` if it can't be read.
 */
export async function usablePicture(bytes: Uint8Array | undefined): Promise<PictureBytes | undefined> {
  if (!bytes?.length) return undefined;
  const picture = new Uint8Array(bytes);
  try {
    const { width, height } = sizeOf(picture);
    if (width * height > largestArea) return undefined;
    const isPlain = Math.max(width, height) <= 2 * largestSide && readPng(picture) !== undefined;
    return isPlain ? picture : await shrink(picture);
  } catch {
    return undefined;
  }
}

/** Reads the size from a PNG's header. Returns 0 × 0 for other formats. */
export function sizeOf(picture: Uint8Array | undefined) {
  if (!picture || picture.length < 24 || !isPngBytes(picture)) return { width: 0, height: 0 };
  return pngSize(picture);
}

async function shrink(picture: PictureBytes): Promise<PictureBytes> {
  const bitmap = await createImageBitmap(new Blob([picture]), { imageOrientation: 'from-image' });
  const canvas = drawScaled(bitmap, fitWithin(bitmap, largestSide));
  bitmap.close();
  return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer());
}
