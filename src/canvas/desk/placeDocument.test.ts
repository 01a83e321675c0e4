import { beforeEach, expect, test, vi } from 'vitest';
import type { Size } from '../../core/pixels/geometry.ts';
import { placeDocument, wayIntoSight } from './placeDocument.ts';
import { Viewport } from './viewport.ts';

beforeEach(() => {
  vi.stubGlobal('devicePixelRatio', 1);
  vi.stubGlobal('document', {});
  vi.stubGlobal('getComputedStyle', () => ({ getPropertyValue: () => '24px' }));
});

const layoutOf = (width: number, height: number) => ({
  width,
  height,
  isExpanded: Math.min(width, height) >= 600,
  isLandscape: width > height,
});
const document = { width: 2000, height: 1000 };

test.each([
  ['no panel', 1180, 820, { left: 0, right: 0 }],
  ['a pinned panel', 1180, 820, { left: 0, right: 264 }],
  ['two pinned panels', 1180, 820, { left: 0, right: 476 }],
  ['panels on both sides', 1180, 820, { left: 412, right: 264 }],
  ['a pinned panel on a phone in landscape', 844, 390, { left: 0, right: 264 }],
])('a document lies between the panels, and is large enough to draw on: %s', (_, width, height, insets) => {
  const place = placeDocument(layoutOf(width, height), document, insets);
  expect(place.width).toBeGreaterThan(width / 4);
  expect(place.x - place.width / 2).toBeGreaterThanOrEqual(64 + insets.left);
  expect(place.x + place.width / 2).toBeLessThanOrEqual(width - insets.right);
});

test('on a tablet in portrait, a document lies below the pinned panels if it gets larger there', () => {
  const layout = layoutOf(820, 1180);
  const wide = placeDocument(layout, document, { left: 0, right: 384 });
  expect(wide.width).toBeGreaterThan(600);
  expect(wide.y - wide.width / 4).toBeGreaterThan(0.3 * 1180 + 64);
  const tall = placeDocument(layout, { width: 1000, height: 3000 }, { left: 0, right: 384 });
  expect(tall.x + tall.width / 2).toBeLessThan(820 - 384);
});

test('on a tablet in portrait, a wide document lies below the panel on the left, and a tall one beside it', () => {
  const layout = layoutOf(820, 1180);
  const placeOf = (size: Size) => placeDocument(layout, size, { left: 364, right: 0 });
  const wide = placeOf(document);
  expect(wide.width).toBeGreaterThan(600);
  expect(wide.y - wide.width / 4).toBeGreaterThan(1180 / 2);
  const tall = placeOf({ width: 1000, height: 2000 });
  expect(tall.x - tall.width / 2).toBeGreaterThan(364);
});

test.each([
  ['a document that is visible stays', 300, [0, 0]],
  ['a document behind the panel on the left comes back', -1000, [1020, 0]],
  ['a document beyond the right edge comes back', 1200, [-260, 0]],
])('%s', (_, left, way) => {
  const matrix = [0.5, 0, 0, 0, 0, 0.5, 0, 0, 0, 0, 1, 0, left, 100, 0, 1];
  const shown = new Viewport({ matrix, pixelScale: 1, viewWidth: 1180, viewHeight: 820 });
  const area = { left: 460, top: 84, width: 540, height: 700 };
  const { x, y } = wayIntoSight(shown, { width: 1000, height: 1000 }, area);
  expect([x, y]).toEqual(way);
});
