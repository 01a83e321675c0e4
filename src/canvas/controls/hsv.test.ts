import { expect, test } from 'vitest';
import { colorFromHsv, hsvFromColor } from './hsv.ts';

test("converting a colour to HSV and back doesn't change it", () => {
  for (let color = 0xff000000; color <= 0xffffffff; color += 9973) {
    expect(colorFromHsv(hsvFromColor(color))).toBe(color);
  }
});

test('hue 360 is the same as hue 0', () => {
  expect(colorFromHsv({ hue: 360, saturation: 1, brightness: 1 })).toBe(0xffff0000);
});
