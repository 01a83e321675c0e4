import type { Rect } from './geometry.ts';

/** Codes of layer blend modes, as stored in documents. */
export const layerBlends = {
  normal: 0,
  multiply: 1,
  screen: 2,
  overlay: 3,
  darken: 4,
  lighten: 5,
  colorBurn: 6,
  colorDodge: 7,
  linearBurn: 8,
  linearDodge: 9,
  hardLight: 10,
  softLight: 11,
  saturation: 12,
  hue: 13,
  luminosity: 14,
  color: 15,
  difference: 16,
  exclusion: 17,
} as const;

/** Modes that only brushes offer. */
export const brushBlends = {
  vividLight: 32,
  linearLight: 33,
  pinLight: 34,
  hardMix: 35,
  divide: 36,
  subtract: 37,
  darkerColor: 38,
  lighterColor: 39,
} as const;

/** For one channel, from 0 to 1: `b` is the backdrop, `s` the source. */
const formulas: Readonly<Record<number, (b: number, s: number) => number>> = {
  [layerBlends.multiply]: (b, s) => b * s,
  [layerBlends.screen]: (b, s) => b + s - b * s,
  [layerBlends.overlay]: (b, s) => hardLight(s, b),
  [layerBlends.darken]: Math.min,
  [layerBlends.lighten]: Math.max,
  [layerBlends.colorBurn]: burn,
  [layerBlends.colorDodge]: dodge,
  [layerBlends.linearBurn]: (b, s) => Math.max(0, b + s - 1),
  [layerBlends.linearDodge]: (b, s) => Math.min(1, b + s),
  [layerBlends.hardLight]: hardLight,
  [layerBlends.softLight]: softLight,
  [layerBlends.difference]: (b, s) => Math.abs(b - s),
  [layerBlends.exclusion]: (b, s) => b + s - 2 * b * s,
  [brushBlends.vividLight]: (b, s) => (s < 0.5 ? burn(b, 2 * s) : dodge(b, 2 * s - 1)),
  [brushBlends.linearLight]: (b, s) => Math.min(1, Math.max(0, b + 2 * s - 1)),
  [brushBlends.pinLight]: (b, s) => (s < 0.5 ? Math.min(b, 2 * s) : Math.max(b, 2 * s - 1)),
  [brushBlends.hardMix]: (b, s) => (b + s >= 1 ? 1 : 0),
  [brushBlends.divide]: (b, s) => (b < s ? b / s : 1),
  [brushBlends.subtract]: (b, s) => Math.max(0, b - s),
};

function burn(b: number, s: number): number {
  if (b === 1) return 1;
  return s === 0 ? 0 : 1 - Math.min(1, (1 - b) / s);
}

function dodge(b: number, s: number): number {
  if (b === 0) return 0;
  return s === 1 ? 1 : Math.min(1, b / (1 - s));
}

function hardLight(b: number, s: number): number {
  return s <= 0.5 ? 2 * b * s : b + (2 * s - 1) - b * (2 * s - 1);
}

function softLight(b: number, s: number): number {
  if (s <= 0.5) return b - (1 - 2 * s) * b * (1 - b);
  const root = b <= 0.25 ? ((16 * b - 12) * b + 4) * b : Math.sqrt(b);
  return b + (2 * s - 1) * (root - b);
}

/** Lookup tables for all pairs of bytes, backdrop first. */
const tables = new Map<number, Uint8Array>();

function tableOf(blend: number): Uint8Array | undefined {
  const formula = formulas[blend];
  if (!formula) return undefined;
  let table = tables.get(blend);
  if (!table) {
    table = new Uint8Array(65536);
    for (let pair = 0; pair < 65536; pair += 1) {
      table[pair] = Math.round(formula((pair >>> 8) / 255, (pair & 255) / 255) * 255);
    }
    tables.set(blend, table);
  }
  return table;
}

export interface Words {
  readonly width: number;
  readonly words: Uint32Array;
}

interface BlendOptions {
  readonly blend: number;
  readonly opacity: number;
  /** Doesn't change the target's alpha. For clipped layers. */
  readonly keepsAlpha?: boolean;
}

/** Blends the source onto the target, inside the rectangle. */
export function blendPixels(target: Words, source: Words, rect: Rect, options: BlendOptions): void {
  const { blend, opacity, keepsAlpha = false } = options;
  const table = tableOf(blend);
  const mixes = isMixed(blend);
  const alphas = alphasFor(opacity);
  const { width, words: to } = target;
  const from = source.words;
  for (let y = rect.top; y < rect.top + rect.height; y += 1) {
    const end = y * width + rect.left + rect.width;
    for (let i = y * width + rect.left; i < end; i += 1) {
      const s = from[i]!;
      const alpha = alphas[s >>> 24]!;
      if (alpha === 0) continue;
      const b = to[i]!;
      const under = b >>> 24;
      if (under === 0) {
        if (!keepsAlpha) to[i] = (s & 0xffffff) | (alpha << 24);
        continue;
      }
      let color = s;
      if (table) color = lookUp(table, b, s);
      else if (mixes) color = mixColors(blend, b, s);
      if (under === 255 || keepsAlpha) {
        to[i] = alpha === 255 ? (color & 0xffffff) | (under << 24) : mix(b, color, alpha) | (under << 24);
      } else to[i] = layOnTranslucent(b, s, color, alpha);
    }
  }
}

/** Blends the colour `s` onto `b`, ignoring alpha. */
export function blendColors(blend: number, b: number, s: number): number {
  const table = tableOf(blend);
  if (table) return lookUp(table, b, s);
  if (blend === brushBlends.darkerColor) return luminosity(s) < luminosity(b) ? s : b;
  if (blend === brushBlends.lighterColor) return luminosity(s) > luminosity(b) ? s : b;
  return isMixed(blend) ? mixColors(blend, b, s) : s;
}

function lookUp(table: Uint8Array, b: number, s: number): number {
  return (
    table[((b & 255) << 8) | (s & 255)]! |
    (table[(b & 0xff00) | ((s >>> 8) & 255)]! << 8) |
    (table[((b >>> 8) & 0xff00) | ((s >>> 16) & 255)]! << 16)
  );
}

const isMixed = (blend: number) => blend >= layerBlends.saturation && blend <= layerBlends.color;

/** Interpolates two colours, two channels at a time. A `part` of 255 gives `b`. The result has no alpha. */
function mix(a: number, b: number, part: number): number {
  const rest = 255 - part;
  let redBlue = (Math.imul(b & 0xff00ff, part) + Math.imul(a & 0xff00ff, rest) + 0x800080) | 0;
  redBlue = ((redBlue + ((redBlue >>> 8) & 0xff00ff)) >>> 8) & 0xff00ff;
  const green = (((b >>> 8) & 255) * part + ((a >>> 8) & 255) * rest + 128) | 0;
  return redBlue | ((green + (green >>> 8)) & 0xff00);
}

/** The general case: the mode applies only as far as the backdrop is opaque. */
function layOnTranslucent(b: number, s: number, color: number, alpha: number): number {
  const under = b >>> 24;
  const blended = mix(s, color, under);
  const total = under * 255 + alpha * 255 - under * alpha;
  const share = alpha * 255;
  const rest = total - share;
  let result = Math.round(total / 255) << 24;
  for (let shift = 0; shift < 24; shift += 8) {
    const value = ((blended >>> shift) & 255) * share + ((b >>> shift) & 255) * rest;
    result |= Math.round(value / total) << shift;
  }
  return result;
}

let lastAlphas = { opacity: -1, alphas: new Uint8Array(256) };

function alphasFor(opacity: number): Uint8Array {
  if (lastAlphas.opacity !== opacity) {
    lastAlphas = {
      opacity,
      alphas: Uint8Array.from({ length: 256 }, (_, alpha) => Math.round(alpha * opacity)),
    };
  }
  return lastAlphas.alphas;
}

/** Hue, saturation, colour and luminosity. */
function mixColors(blend: number, b: number, s: number): number {
  const isSaturated = blend === layerBlends.hue || blend === layerBlends.saturation;
  const base = blend === layerBlends.hue || blend === layerBlends.color ? s : b;
  let red = base & 255;
  let green = (base >>> 8) & 255;
  let blue = (base >>> 16) & 255;
  if (isSaturated) {
    const least = Math.min(red, green, blue);
    const range = Math.max(red, green, blue) - least;
    const scale = range === 0 ? 0 : saturation(base === s ? b : s) / range;
    red = (red - least) * scale;
    green = (green - least) * scale;
    blue = (blue - least) * scale;
  }
  const wanted = blend === layerBlends.luminosity ? luminosity(s) : luminosity(b);
  const shift = wanted - (0.3 * red + 0.59 * green + 0.11 * blue);
  red += shift;
  green += shift;
  blue += shift;
  // Bring values into range by mixing them with the grey of the same luminosity.
  const least = Math.min(red, green, blue);
  const most = Math.max(red, green, blue);
  let scale = 1;
  if (least < 0) scale = wanted / (wanted - least);
  if (most > 255) scale = Math.min(scale, (255 - wanted) / (most - wanted));
  red = wanted + (red - wanted) * scale;
  green = wanted + (green - wanted) * scale;
  blue = wanted + (blue - wanted) * scale;
  return (red + 0.5) | ((green + 0.5) << 8) | ((blue + 0.5) << 16);
}

function luminosity(word: number): number {
  return 0.3 * (word & 255) + 0.59 * ((word >>> 8) & 255) + 0.11 * ((word >>> 16) & 255);
}

function saturation(word: number): number {
  const red = word & 255;
  const green = (word >>> 8) & 255;
  const blue = (word >>> 16) & 255;
  return Math.max(red, green, blue) - Math.min(red, green, blue);
}
