import { expect, test } from 'vitest';
import { moveByWheel } from './wheel.ts';

test.each([
  ['a notch of a mouse wheel', -100, 1.1],
  ['a fast wheel', 400, 0.9],
  ['a pinch on a trackpad', -5, 1.05],
])('%s zooms by the right factor', (_, deltaY, expected) => {
  const event = { ctrlKey: true, deltaX: 0, deltaY, clientX: 0, clientY: 0, preventDefault: () => undefined };
  let zoomed = 1;
  moveByWheel(event as unknown as WheelEvent, { left: 0, top: 0 }, (_from, _to, factor) => {
    zoomed = factor;
  });
  expect(Math.abs(zoomed - expected)).toBeLessThan(0.01);
});
