import { expect, test } from 'vitest';
import { blendPixels, layerBlends } from './blend.ts';
import { Surface } from './surface.ts';

type Pixel = readonly [red: number, green: number, blue: number, alpha: number];

/** One pixel over another. */
function blend(
  mode: keyof typeof layerBlends,
  under: Pixel,
  over: Pixel,
  opacity = 1,
  keepsAlpha = false,
): number[] {
  const [target, source] = [new Surface(1, 1), new Surface(1, 1)];
  target.data.set(under);
  source.data.set(over);
  blendPixels(target, source, target.whole, { blend: layerBlends[mode], opacity, keepsAlpha });
  return [...target.data];
}

test.each([
  ['normal', [200, 100, 50]],
  ['multiply', [78, 78, 39]],
  ['screen', [222, 222, 211]],
  ['overlay', [157, 188, 167]],
  ['darken', [100, 100, 50]],
  ['lighten', [200, 200, 200]],
  ['colorBurn', [57, 115, 0]],
  ['colorDodge', [255, 255, 249]],
  ['linearBurn', [45, 45, 0]],
  ['linearDodge', [255, 255, 250]],
  ['hardLight', [188, 157, 78]],
  ['softLight', [134, 191, 174]],
  ['difference', [100, 100, 150]],
  ['exclusion', [143, 143, 172]],
  ['hue', [220, 154, 120]],
  ['saturation', [65, 215, 215]],
  ['luminosity', [55, 155, 155]],
  ['color', [246, 146, 96]],
] as const)('%s mixes colours as its formula says', (mode, expected) => {
  expect(blend(mode, [100, 200, 200, 255], [200, 100, 50, 255])).toEqual([...expected, 255]);
});

test.each([
  ['half of the paint shows', [0, 0, 0, 255], [200, 100, 50, 255], 0.5, false, [100, 50, 25, 255]],
  ['clear ground takes paint as it is', [9, 9, 9, 0], [200, 100, 50, 3], 1, false, [200, 100, 50, 3]],
  ['clear paint changes nothing', [1, 2, 3, 4], [200, 100, 50, 0], 1, false, [1, 2, 3, 4]],
  ['thin ground shares by alpha', [0, 0, 0, 128], [200, 100, 50, 128], 1, false, [134, 67, 33, 192]],
  [
    'a clipped layer colours only what is there',
    [0, 0, 0, 128],
    [200, 100, 50, 255],
    1,
    true,
    [200, 100, 50, 128],
  ],
  ['and leaves clear ground clear', [0, 0, 0, 0], [200, 100, 50, 255], 1, true, [0, 0, 0, 0]],
] as const)('%s', (_, under, over, opacity, keepsAlpha, expected) => {
  expect(blend('normal', under, over, opacity, keepsAlpha)).toEqual(expected);
});

test('on a translucent backdrop, a mode applies only as far as that is opaque', () => {
  // A half-transparent black backdrop darkens the paint by half.
  expect(blend('multiply', [0, 0, 0, 128], [200, 200, 200, 255])).toEqual([100, 100, 100, 255]);
});
