import { expect, test } from 'vitest';
import { coverHeightForAspect, feedColumnCount, type Layout } from './theme.ts';

test.each([
  ['phone', 390, 844, 2],
  ['small phone', 320, 568, 2],
  ['upright tablet', 820, 1180, 3],
  ['tablet', 1180, 820, 4],
  ['phone held sideways', 844, 390, 5],
  ['low laptop window', 1280, 593, 5],
  ['the same at 200 % zoom', 640, 296, 4],
])('%s: the feed shows whole pictures', (_, width, height, columns) => {
  const isExpanded = Math.min(width, height) >= 600;
  const layout: Layout = { width, height, isExpanded, isLandscape: width > height };
  expect(feedColumnCount(layout)).toBe(columns);
  expect(coverHeightForAspect(layout, { width: 9, height: 16 }, 0)).toBeLessThan(0.7 * height);
});
