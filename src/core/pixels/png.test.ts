import { expect, test } from 'vitest';
import sharp, { type Sharp } from 'sharp';
import { readPng, writePng } from './png.ts';

/** Blank, flat, noisy and mixed pictures, smaller and larger than what is packed at a time. */
const kinds: Readonly<Record<string, (i: number) => number>> = {
  blank: () => 0,
  flat: () => 0x80402010,
  noisy: (i) => (Math.imul(i + 1, 2654435761) ^ (i >> 3)) >>> 0,
  mixed: (i) => (i % 97 < 70 ? 0x01ff0003 : Math.imul(i, 40503) >>> 0),
};

test.each(Object.entries(kinds))('other programs read %s pictures of any size unchanged', async (_, kind) => {
  for (const [wide, high] of [
    [1, 1],
    [3, 300],
    [70, 257],
  ] as const) {
    const words = Uint32Array.from({ length: wide * high }, (__, i) => kind(i));
    const picture = { width: wide, height: high, data: new Uint8ClampedArray(words.buffer) };
    const png = writePng(picture);
    const read = await sharp(png).raw().toBuffer();
    expect(Buffer.compare(read, Buffer.from(words.buffer))).toBe(0);
    expect(readPng(png)).toEqual(picture);
  }
});

const width = 37;
const height = 23;
const data = Uint8ClampedArray.from({ length: width * height * 4 }, (_, i) => (i * 7919) % 256);

test.each([
  ['with a palette', (image: Sharp) => image.png({ palette: true, colours: 200 })],
  ['in grey', (image: Sharp) => image.flatten().greyscale().toColourspace('b-w').png()],
  ['without alpha', (image: Sharp) => image.flatten().png({ adaptiveFiltering: true })],
  ['with all filters', (image: Sharp) => image.png({ adaptiveFiltering: true })],
])('reads pictures %s', async (_, encode) => {
  const image = sharp(data, { raw: { width, height, channels: 4 } });
  const png = await encode(image).toBuffer();
  const expected = await sharp(png).toColourspace('srgb').ensureAlpha().raw().toBuffer();
  expect(readPng(png)?.data).toEqual(new Uint8ClampedArray(expected));
});

test('returns nothing for unsupported kinds, and fails on damaged files', async () => {
  const image = sharp(data, { raw: { width, height, channels: 4 } });
  expect(readPng(await image.clone().jpeg().toBuffer())).toBeUndefined();
  expect(readPng(await image.clone().png({ progressive: true }).toBuffer())).toBeUndefined();
  expect(() => readPng(writePng({ width, height, data }).subarray(0, -60))).toThrow();
});
