/*
 * Checks that `darkTone` averages the pixels, fixes the lightness at 28% and keeps the saturation
 * between 15% and 60%.
 */
import { expect, test } from 'vitest';
import { darkTone } from './headerColor.ts';

test.each([
  ['grey', [128, 128, 128, 255], 'hsl(0 15% 28%)'],
  ['a bright colour', [255, 0, 0, 255], 'hsl(0 60% 28%)'],
  ['half sky, half sea', [200, 220, 255, 255, 0, 60, 120, 255], 'hsl(213 28% 28%)'],
])('the colour for %s is dark and has the same hue', (_, pixels, color) => {
  expect(darkTone(new Uint8ClampedArray(pixels))).toBe(color);
});
