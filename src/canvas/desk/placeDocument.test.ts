import { expect, test, vi } from 'vitest';
import { placeDocument } from './placeDocument.ts';

test.each([
  ['no panel', 1180, 820, { left: 0, right: 0 }],
  ['a pinned panel', 1180, 820, { left: 0, right: 264 }],
  ['panels on both sides', 1180, 820, { left: 412, right: 264 }],
  ['panels on both sides of a tablet in portrait', 820, 1180, { left: 412, right: 264 }],
  ['a pinned panel on a phone in landscape', 844, 390, { left: 0, right: 384 }],
])('a document is large enough to draw on: %s', (_, width, height, insets) => {
  vi.stubGlobal('devicePixelRatio', 1);
  const layout = { width, height, isExpanded: Math.min(width, height) >= 600, isLandscape: width > height };
  const document = { width: 2000, height: 1000 };
  const place = placeDocument(layout, document, insets);
  expect(place.width).toBeGreaterThan(width / 4);
  expect(place.x - place.width / 2).toBeGreaterThanOrEqual(64 + insets.left);
  expect(place.x + place.width / 2).toBeLessThanOrEqual(width);
});
