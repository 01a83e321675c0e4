import { expect, test } from 'vitest';
import sharp, { type Sharp } from 'sharp';
import { readPng, writePng } from './png.ts';

const width = 37;
const height = 23;
const data = Uint8ClampedArray.from({ length: width * height * 4 }, (_, i) => (i * 7919) % 256);

test('what is written comes back pixel for pixel, also where it is clear, and other programs read it', async () => {
  const png = writePng({ width, height, data });
  expect(readPng(png)).toEqual({ width, height, data });
  const read = await sharp(png).raw().toBuffer();
  expect(new Uint8ClampedArray(read)).toEqual(data);
});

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

test('leaves what it does not know to others, and fails on what is broken', async () => {
  const image = sharp(data, { raw: { width, height, channels: 4 } });
  expect(readPng(await image.clone().jpeg().toBuffer())).toBeUndefined();
  expect(readPng(await image.clone().png({ progressive: true }).toBuffer())).toBeUndefined();
  expect(() => readPng(writePng({ width, height, data }).subarray(0, -60))).toThrow();
});
