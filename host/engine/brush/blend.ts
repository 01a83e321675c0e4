/** The ways in which paint and layers mix with the colour below, all on values from 0 to 1. */
export type BlendMode =
  | 'normal'
  | 'multiply'
  | 'screen'
  | 'overlay'
  | 'darken'
  | 'lighten'
  | 'colorBurn'
  | 'colorDodge'
  | 'linearBurn'
  | 'linearDodge'
  | 'hardLight'
  | 'softLight'
  | 'vividLight'
  | 'linearLight'
  | 'pinLight'
  | 'hardMix'
  | 'difference'
  | 'exclusion'
  | 'divide'
  | 'subtract'
  | 'darkerColor'
  | 'lighterColor'
  | 'hue'
  | 'saturation'
  | 'color'
  | 'luminosity';

type Color = [red: number, green: number, blue: number];

/** Mixes `source` with the `base` below it, into `source`. */
export function blendColor(mode: BlendMode, base: Readonly<Color>, source: Color): void {
  switch (mode) {
    case 'darkerColor':
      return luminosity(source) < luminosity(base) ? undefined : copy(base, source);
    case 'lighterColor':
      return luminosity(source) > luminosity(base) ? undefined : copy(base, source);
    case 'hue':
      setSaturation(source, saturation(base));
      return setLuminosity(source, luminosity(base));
    case 'saturation': {
      const wanted = saturation(source);
      copy(base, source);
      setSaturation(source, wanted);
      return setLuminosity(source, luminosity(base));
    }
    case 'color':
      return setLuminosity(source, luminosity(base));
    case 'luminosity': {
      const wanted = luminosity(source);
      copy(base, source);
      return setLuminosity(source, wanted);
    }
    default:
      source[0] = blendChannel(mode, base[0], source[0]);
      source[1] = blendChannel(mode, base[1], source[1]);
      source[2] = blendChannel(mode, base[2], source[2]);
  }
}

function blendChannel(mode: BlendMode, base: number, source: number): number {
  switch (mode) {
    case 'multiply':
      return base * source;
    case 'screen':
      return base + source - base * source;
    case 'overlay':
      return hardLight(source, base);
    case 'darken':
      return Math.min(base, source);
    case 'lighten':
      return Math.max(base, source);
    case 'colorBurn':
      return burn(base, source);
    case 'colorDodge':
      return dodge(base, source);
    case 'linearBurn':
      return Math.max(0, base + source - 1);
    case 'linearDodge':
      return Math.min(1, base + source);
    case 'hardLight':
      return hardLight(base, source);
    case 'softLight': {
      if (source <= 0.5) return base - (1 - 2 * source) * base * (1 - base);
      const lifted = base <= 0.25 ? ((16 * base - 12) * base + 4) * base : Math.sqrt(base);
      return base + (2 * source - 1) * (lifted - base);
    }
    case 'vividLight':
      return source < 0.5 ? burn(base, 2 * source) : dodge(base, 2 * source - 1);
    case 'linearLight':
      return Math.min(1, Math.max(0, base + 2 * source - 1));
    case 'pinLight':
      return source < 0.5 ? Math.min(base, 2 * source) : Math.max(base, 2 * source - 1);
    case 'hardMix':
      return base + source >= 1 ? 1 : 0;
    case 'difference':
      return Math.abs(base - source);
    case 'exclusion':
      return base + source - 2 * base * source;
    case 'divide':
      return base < source ? base / source : 1;
    case 'subtract':
      return Math.max(0, base - source);
    default:
      return source;
  }
}

const hardLight = (base: number, source: number) =>
  source < 0.5 ? 2 * base * source : 1 - 2 * (1 - base) * (1 - source);

function burn(base: number, source: number): number {
  if (base >= 1) return 1;
  return source > 0 ? Math.max(0, 1 - (1 - base) / source) : 0;
}

function dodge(base: number, source: number): number {
  if (base <= 0) return 0;
  return source < 1 ? Math.min(1, base / (1 - source)) : 1;
}

const luminosity = (color: Readonly<Color>) => 0.3 * color[0] + 0.59 * color[1] + 0.11 * color[2];
const saturation = (color: Readonly<Color>) => Math.max(...color) - Math.min(...color);

function copy(from: Readonly<Color>, to: Color): void {
  to[0] = from[0];
  to[1] = from[1];
  to[2] = from[2];
}

function setSaturation(color: Color, wanted: number): void {
  const least = Math.min(...color);
  const range = saturation(color);
  for (let part = 0; part < 3; part++)
    color[part] = range > 0 ? ((color[part]! - least) / range) * wanted : 0;
}

/** Shifts the colour to the wanted luminosity, and towards grey as far as it leaves the range. */
function setLuminosity(color: Color, wanted: number): void {
  const shift = wanted - luminosity(color);
  for (let part = 0; part < 3; part++) color[part]! += shift;
  const least = Math.min(...color);
  const most = Math.max(...color);
  const keep = Math.min(
    least < 0 ? wanted / (wanted - least) : 1,
    most > 1 ? (1 - wanted) / (most - wanted) : 1,
  );
  if (keep < 1) for (let part = 0; part < 3; part++) color[part] = wanted + (color[part]! - wanted) * keep;
}
