import { expect, test } from 'vitest';
import { Placement } from '../../src/core/drawing/placement.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import { Screen } from './screen.ts';

test('a document without a background can be told from its surroundings', () => {
  const viewport = new Placement(100, 50);
  viewport.frame = { width: 100, height: 100, pixelRatio: 1, leftReserve: 0 };
  const canvas = new OffscreenCanvas(1, 1);
  const screen = new Screen(canvas, new Surface(100, 50), viewport);
  const alphaAt = (y: number) => canvas.getContext('2d')!.getImageData(50, y, 1, 1).data[3];
  screen.showAll();
  expect(alphaAt(50)).toBe(0);
  screen.isClear = true;
  screen.showAll();
  expect([alphaAt(10), alphaAt(50), alphaAt(90)]).toEqual([0, 255, 0]);
});

test.for([
  ['as it is', 1, 0],
  ['enlarged with sharp pixels', 4, 0],
  ['rotated', 1.3, 0.7],
  ['reduced', 0.6, 0],
  ['reduced and rotated', 0.3, 2],
] as const)('a stroke looks the same at once as in the next frame: %s', ([, scale, rotation]) => {
  const picture = new Surface(301, 203);
  picture.words.forEach((_, i) => (picture.words[i] = (Math.imul(i >> 3, 2654435761) | 0xff000000) >>> 0));
  picture.touch(picture.whole);
  const viewport = new Placement(picture.width, picture.height);
  viewport.frame = { width: 400, height: 300, pixelRatio: 1, leftReserve: 0 };
  viewport.view = { scale, rotation, offsetX: 7.3, offsetY: -4.6 };
  const canvas = new OffscreenCanvas(1, 1);
  const screen = new Screen(canvas, picture, viewport);
  const look = () => {
    const page = new OffscreenCanvas(400, 300).getContext('2d')!;
    page.fillStyle = '#ffffff';
    page.fillRect(0, 0, 400, 300);
    page.drawImage(canvas, 0, 0);
    return page.getImageData(0, 0, 400, 300).data;
  };
  screen.showAll();
  const before = look();
  // One part in the middle, one at the edge of the document.
  for (const part of [
    { left: 140, top: 90, width: 37, height: 21 },
    { left: 0, top: 60, width: 9, height: 30 },
  ]) {
    picture.put(part, new Uint32Array(part.width * part.height).fill(0xff2040c0));
    screen.showAtOnce([part]);
  }
  const atOnce = look();
  screen.showAll();
  const inFrame = look();
  const difference = (a: Uint8ClampedArray, b: Uint8ClampedArray) =>
    a.reduce((most, value, i) => Math.max(most, Math.abs(value - b[i]!)), 0);
  expect(difference(atOnce, before)).toBeGreaterThan(50);
  // Browsers round positions between pixels, and neighbours have very different colours here.
  expect(difference(atOnce, inFrame)).toBeLessThanOrEqual(16);
});
