import { blendColors, brushBlends, layerBlends } from '../../../src/core/pixels/blend.ts';
import { tileArea } from './plane.ts';

/*
 * How paint changes a pixel. Pixels are numbers: 0xAABBGGRR. `grain` is a random threshold for rounding.
 */

const dissolve = -2;
export const behind = -3;
export const clear = -4;

/** The codes in brush settings, and our blend modes. */
export const modes: Readonly<Record<number, number>> = {
  1: layerBlends.overlay,
  2: layerBlends.darken,
  3: layerBlends.multiply,
  4: layerBlends.colorBurn,
  5: layerBlends.linearBurn,
  6: brushBlends.darkerColor,
  7: layerBlends.lighten,
  8: layerBlends.screen,
  9: layerBlends.colorDodge,
  10: layerBlends.linearDodge,
  11: brushBlends.lighterColor,
  12: layerBlends.softLight,
  14: layerBlends.hardLight,
  15: brushBlends.vividLight,
  16: brushBlends.linearLight,
  17: brushBlends.pinLight,
  18: brushBlends.hardMix,
  19: layerBlends.difference,
  20: layerBlends.exclusion,
  22: brushBlends.divide,
  25: layerBlends.hue,
  26: layerBlends.saturation,
  27: layerBlends.color,
  28: layerBlends.luminosity,
  29: brushBlends.subtract,
  30: dissolve,
  31: behind,
  32: clear,
};

/** Returns the pixel `below` with paint on it. */
export function paintOver(
  below: number,
  red: number,
  green: number,
  blue: number,
  amount: number,
  mode: number,
  keepsAlpha: boolean,
  grain: number,
): number {
  const old = (below >>> 24) / 255;
  let alpha = amount;
  let total = alpha + old * (1 - alpha);
  if (mode !== layerBlends.normal) {
    if (mode === clear) return (below & 0xffffff) | ((old * (1 - alpha) * 255 + grain) << 24);
    if (mode === dissolve) {
      if (alpha < grain) return below;
      alpha = total = 1;
    } else if (mode === behind) {
      alpha *= 1 - old;
      total = old + alpha;
    } else if (old > 0) {
      const blended = blendColors(mode, below, red | (green << 8) | (blue << 16));
      // The mode applies only as far as the pixel below is opaque.
      red += ((blended & 255) - red) * old;
      green += (((blended >>> 8) & 255) - green) * old;
      blue += (((blended >>> 16) & 255) - blue) * old;
    }
  }
  const share = keepsAlpha || total === 1 ? alpha : alpha / total;
  const rest = 1 - share;
  return (
    ((below & 255) * rest + red * share + grain) |
    ((((below >>> 8) & 255) * rest + green * share + grain) << 8) |
    ((((below >>> 16) & 255) * rest + blue * share + grain) << 16) |
    (keepsAlpha ? below & 0xff000000 : (total * 255 + grain) << 24)
  );
}

/** For wet brushes, which can also remove paint. */
export function replace(
  below: number,
  tile: Float32Array,
  at: number,
  alpha: number,
  keepsAlpha: boolean,
  grain: number,
): number {
  const share = alpha / tile[at]!;
  const rest = ((below >>> 24) / 255) * (1 - alpha);
  const total = rest + tile[at + 4 * tileArea]! * share;
  if (total < 0.002) return keepsAlpha ? below : below & 0xffffff;
  const old = rest / total;
  const fresh = share / total;
  const red = (below & 255) * old + tile[at + tileArea]! * fresh + grain;
  const green = ((below >>> 8) & 255) * old + tile[at + 2 * tileArea]! * fresh + grain;
  const blue = ((below >>> 16) & 255) * old + tile[at + 3 * tileArea]! * fresh + grain;
  const color = Math.min(255, red) | (Math.min(255, green) << 8) | (Math.min(255, blue) << 16);
  return color | (keepsAlpha ? below & 0xff000000 : Math.min(255, total * 255 + grain) << 24);
}
