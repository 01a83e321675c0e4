import { zlibSync } from 'fflate';
import type { Pixels } from '../../../core/pixels/geometry.ts';
import { pngChunk, writePng } from '../../../core/pixels/png.ts';
import { wordsOf } from '../../../core/pixels/surface.ts';

/* Converts the colours of a PSD file from its profile to sRGB. */

/** Resolves to undefined for sRGB, which most files have. */
export async function conversionOf(
  profile: Uint8Array,
  isGrey: boolean,
): Promise<((picture: Pixels) => Promise<void> | void) | undefined> {
  if (isGrey) return greyConversionOf(profile);
  const data = Uint8ClampedArray.of(200, 50, 50, 255, 50, 200, 50, 255, 50, 50, 200, 255, 99, 99, 99, 255);
  const sample = { width: 4, height: 1, data: data.slice() };
  await convertColors(sample, profile);
  const isDifferent = sample.data.some((value, i) => Math.abs(value - data[i]!) > 2);
  return isDifferent ? (picture) => convertColors(picture, profile) : undefined;
}

async function convertColors(picture: Pixels, profile: Uint8Array): Promise<void> {
  const { width, height, data } = picture;
  // The canvas would change the colours of thin paint.
  const opaque = data.slice();
  for (let i = 3; i < opaque.length; i += 4) opaque[i] = 255;
  const converted = await convertPng(writePng({ width, height, data: opaque }), profile);
  const words = wordsOf(picture);
  for (let i = 0; i < words.length; i += 1) {
    words[i] = ((words[i]! & 0xff000000) | (converted[i]! & 0xffffff)) >>> 0;
  }
}

/** Browsers use the profiles of grey files only for grey pictures, so this converts one with all greys. */
async function greyConversionOf(profile: Uint8Array): Promise<(picture: Pixels) => void> {
  const png = writePng({ width: 256, height: 1, data: new Uint8ClampedArray(1024) });
  const header = png.slice(16, 29);
  header[9] = 0;
  const filterAndGreys = Uint8Array.from({ length: 257 }, (_, i) => Math.max(0, i - 1));
  const chunks = [pngChunk('IHDR', header), pngChunk('IDAT', zlibSync(filterAndGreys)), png.slice(-12)];
  const grey = new Uint8Array(await new Blob([png.slice(0, 8), ...chunks]).arrayBuffer());
  const greys = await convertPng(grey, profile);
  return (picture) => {
    const words = wordsOf(picture);
    for (let i = 0; i < words.length; i += 1) {
      words[i] = ((words[i]! & 0xff000000) | (greys[words[i]! & 0xff]! & 0xffffff)) >>> 0;
    }
  };
}

/** The browser converts the colours of a PNG file to sRGB if the file has a profile. */
async function convertPng(png: Uint8Array<ArrayBuffer>, profile: Uint8Array): Promise<Uint32Array> {
  const packed = zlibSync(profile);
  const content = new Uint8Array(packed.length + 3);
  content[0] = 'p'.charCodeAt(0);
  content.set(packed, 3);
  const headerEnd = 33;
  const file = new Blob([png.subarray(0, headerEnd), pngChunk('iCCP', content), png.subarray(headerEnd)]);
  const bitmap = await createImageBitmap(file);
  const { width, height } = bitmap;
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!;
  context.drawImage(bitmap, 0, 0);
  bitmap.close();
  return wordsOf(context.getImageData(0, 0, width, height));
}
