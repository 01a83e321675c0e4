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
