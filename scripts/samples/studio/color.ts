/** sRGB, from 0 to 1. */
export type Color = readonly [red: number, green: number, blue: number];
/** A colour, or its hex code. */
export type Paint = Color | string;

export const clamp = (value: number, least = 0, most = 1) => Math.min(most, Math.max(least, value));
export const lerp = (a: number, b: number, part: number) => a + (b - a) * part;
/**
 * The edges may be given in reverse for a falling curve: smoothstep(800, 200, y) is 1 at 200 and 0
 * at 800. They must not be equal, as their difference is the divisor.
 */
export const smoothstep = (from: number, to: number, value: number) => {
  const part = clamp((value - from) / (to - from));
  return part * part * (3 - 2 * part);
};

const known = new Map<string, Color>();

/**
 * Parses a hex code once and then returns the same stored colour to each caller, so it must not be
 * modified. Codes need the form #rrggbb, because the digits are read at fixed places.
 */
export function rgb(paint: Paint): Color {
  if (typeof paint !== 'string') return paint;
  let color = known.get(paint);
  if (!color) {
    const part = (at: number) => Number.parseInt(paint.slice(at, at + 2), 16) / 255;
    known.set(paint, (color = [part(1), part(3), part(5)]));
  }
  return color;
}

export const toBytes = (paint: Paint) =>
  rgb(paint).map((part) => Math.round(clamp(part) * 255)) as [number, number, number];

const toLinear = (part: number) => (part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4);
/**
 * Mixed or toned colours can fall outside what a screen shows. Negative values take the linear
 * branch, where no fractional power can turn them into NaN, and the clamp then cuts them to 0.
 */
const toScreen = (part: number) =>
  clamp(part <= 0.0031308 ? part * 12.92 : 1.055 * part ** (1 / 2.4) - 0.055);

/** A perceptual colour space: mixing in it looks natural. */
type Oklab = [lightness: number, greenRed: number, blueYellow: number];

function toOklab(paint: Paint): Oklab {
  const [r, g, b] = rgb(paint).map(toLinear) as [number, number, number];
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b);
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b);
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b);
  return [
    0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  ];
}

function fromOklab([lightness, a, b]: Oklab): Color {
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    toScreen(4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s),
    toScreen(-1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s),
    toScreen(-0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s),
  ];
}

/**
 * At or beyond either end the given colour comes back exactly, without rounding errors from the
 * conversion. Parts outside 0 to 1 therefore never extrapolate.
 */
export function mix(a: Paint, b: Paint, part: number): Color {
  if (part <= 0) return rgb(a);
  if (part >= 1) return rgb(b);
  const [from, to] = [toOklab(a), toOklab(b)];
  return fromOklab(from.map((value, index) => lerp(value, to[index]!, part)) as Oklab);
}

/** Changes a colour's lightness, saturation and hue, the last in degrees. */
export function tone(paint: Paint, lighter: number, colorful = 1, turn = 0): Color {
  // Hue is the angle of the pair a and b and saturation its length, so turning and scaling the
  // pair leaves lightness alone.
  const [lightness, a, b] = toOklab(paint);
  const angle = (turn * Math.PI) / 180;
  return fromOklab([
    clamp(lightness + lighter),
    (a * Math.cos(angle) - b * Math.sin(angle)) * colorful,
    (a * Math.sin(angle) + b * Math.cos(angle)) * colorful,
  ]);
}

/** A gradient's colour at a place from 0 to 1. */
export function ramp(colors: readonly Paint[], place: number): Color {
  // With five colours, place 0.6 gives 2.4: 40% of the way from the third to the fourth. The
  // minimum keeps place 1 on the last pair, with a part of 1. At least two colours are needed.
  const at = clamp(place) * (colors.length - 1);
  const index = Math.min(colors.length - 2, Math.floor(at));
  return mix(colors[index]!, colors[index + 1]!, at - index);
}
