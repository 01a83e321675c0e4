import { expect, test } from 'vitest';
import { colorFromHsv, hsvFromColor } from './hsv.ts';

test('every colour comes back as it was', () => {
  for (let color = 0xff000000; color <= 0xffffffff; color += 9973) {
    expect(colorFromHsv(hsvFromColor(color))).toBe(color);
  }
});

test('the end of the hues is their start', () => {
  expect(colorFromHsv({ hue: 360, saturation: 1, brightness: 1 })).toBe(0xffff0000);
});
