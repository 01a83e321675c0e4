import {
  blur,
  brightness,
  clamp,
  mean,
  planeOf,
  scaleOf,
  smoothStep,
  type Picture,
  type Plane,
} from './planes.ts';

/** The light of a time of day. Its colour changes from `sky` at the top of the picture to `ground` at the bottom. */
interface Light {
  readonly words: readonly string[];
  readonly sky: readonly [number, number, number];
  readonly ground: readonly [number, number, number];
  readonly shadow: readonly [number, number, number];
  /** Below 1 makes the picture darker. */
  readonly exposure: number;
  readonly glow: number;
}

const lights: readonly Light[] = [
  {
    words: ['清晨', '早晨', '晨', '日出'],
    sky: [1.02, 1.0, 1.04],
    ground: [1.1, 1.03, 0.92],
    shadow: [0.1, 0.13, 0.2],
    exposure: 1.04,
    glow: 0.35,
  },
  {
    words: ['夜', '月', '星'],
    sky: [0.42, 0.55, 0.95],
    ground: [0.5, 0.58, 0.86],
    shadow: [0.015, 0.03, 0.11],
    exposure: 0.5,
    glow: 0.5,
  },
  {
    words: ['雨', '雾', '阴'],
    sky: [0.86, 0.94, 1.02],
    ground: [0.84, 0.92, 0.98],
    shadow: [0.14, 0.17, 0.2],
    exposure: 0.9,
    glow: 0.25,
  },
  {
    words: ['黄昏', '夕阳', '傍晚', '日落', '晚霞'],
    sky: [0.98, 0.8, 0.88],
    ground: [1.16, 0.92, 0.66],
    shadow: [0.13, 0.06, 0.17],
    exposure: 0.98,
    glow: 0.55,
  },
];

/** The light that the prompt names, if any. */
export const lightIn = (prompt: string): Light | undefined =>
  lights.find(({ words }) => words.some((word) => prompt.includes(word)));

/** Repaints the picture with smooth areas, coloured light and paper grain. */
export function paintMood(picture: Picture, strength: number, light: Light): Picture {
  const { width, height } = picture;
  const scale = scaleOf(picture);
  const painted = smoothAreas(picture, Math.max(1, Math.round((1 + 4 * strength) * scale)));
  const bright = planeOf(painted, (red, green, blue) => smoothStep(0.62, 1, brightness(red, green, blue)));
  const glow = blur(bright, picture, 34 * scale);
  const grain = paperGrain(picture);
  const amount = 0.35 + 0.65 * strength;
  const { data } = painted;
  for (let y = 0, i = 0; y < height; y += 1) {
    const down = y / height;
    for (let x = 0; x < width; x += 1, i += 1) {
      const value = brightness(data[i * 4]!, data[i * 4 + 1]!, data[i * 4 + 2]!) / 255;
      for (let part = 0; part < 3; part += 1) {
        const old = data[i * 4 + part]! / 255;
        const tint = light.sky[part]! * (1 - down) + light.ground[part]! * down;
        const lit = old * light.exposure * tint + light.shadow[part]! * (1 - value) ** 2;
        const shining = lit + light.glow * glow[i]! * tint * (1 - lit) * 0.5;
        data[i * 4 + part] = 255 * clamp(old * (1 - amount) + shining * amount) * (1 + 0.05 * grain[i]!);
      }
    }
  }
  return painted;
}

/** A background to paint on, in the colours of the light. */
export function moodBackground(picture: Picture, light: Light): Picture {
  const { width, height, data } = picture;
  const grain = paperGrain(picture);
  const wash = blur(grain, picture, 60 * scaleOf(picture));
  const result = { width, height, data: new Uint8ClampedArray(data.length) };
  for (let y = 0, i = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1, i += 1) {
      const down = clamp(y / height + 2.5 * wash[i]!);
      for (let part = 0; part < 3; part += 1) {
        const tint = light.sky[part]! * (1 - down) + light.ground[part]! * down;
        const value = 0.86 * light.exposure * tint + light.shadow[part]! * 0.6;
        result.data[i * 4 + part] = 255 * clamp(value) * (1 + 0.04 * grain[i]!);
      }
      result.data[i * 4 + 3] = 255;
    }
  }
  return result;
}

/**
 * Smooths areas but keeps edges: each pixel takes the mean of the least varied of four squares around it (a Kuwahara
 * filter). Pixels that would change a lot stay, which saves thin lines.
 */
function smoothAreas(picture: Picture, reach: number): Picture {
  const { width, height, data: own } = picture;
  const { calmest } = smoothLight(picture, reach);
  const colors = [0, 1, 2].map((part) =>
    mean(
      planeOf(picture, (...rgb) => rgb[part]!),
      picture,
      reach,
    ),
  );
  const data = new Uint8ClampedArray(own.length);
  for (let i = 0, at = 0; i < calmest.length; i += 1, at += 4) {
    let most = 0;
    for (let part = 0; part < 3; part += 1) {
      const smooth = 255 * colors[part]![calmest[i]!]!;
      data[at + part] = smooth;
      most = Math.max(most, Math.abs(own[at + part]! - smooth));
    }
    const kept = smoothStep(40, 100, most);
    for (let part = 0; part < 3; part += 1) data[at + part]! += (own[at + part]! - data[at + part]!) * kept;
    data[at + 3] = 255;
  }
  return { width, height, data };
}

/** The same filter for the brightness alone. `calmest` has the centre of the square that each pixel has taken. */
export function smoothLight(
  picture: Picture,
  reach: number,
): { readonly light: Plane; readonly calmest: Int32Array } {
  const { width, height } = picture;
  const value = planeOf(picture, brightness);
  const means = mean(value, picture, reach);
  const squares = mean(
    value.map((one) => one * one),
    picture,
    reach,
  );
  const light = new Float32Array(value.length);
  const calmest = new Int32Array(value.length);
  for (let y = 0, i = 0; y < height; y += 1) {
    const up = Math.max(0, y - reach) * width;
    const down = Math.min(height - 1, y + reach) * width;
    for (let x = 0; x < width; x += 1, i += 1) {
      const left = Math.max(0, x - reach);
      const right = Math.min(width - 1, x + reach);
      let best = i;
      let least = Infinity;
      for (let corner = 0; corner < 4; corner += 1) {
        const at = (corner < 2 ? up : down) + (corner % 2 === 0 ? left : right);
        const variance = squares[at]! - means[at]! * means[at]!;
        if (variance >= least) continue;
        least = variance;
        best = at;
      }
      calmest[i] = best;
      light[i] = means[best]!;
    }
  }
  return { light, calmest };
}

/** Noise from -1 to 1, always the same for a size. */
function paperGrain(picture: Picture): Plane {
  let seed = 7;
  const noise = new Float32Array(picture.width * picture.height).map(() => {
    seed = (seed * 48271) % 2147483647;
    return seed / 1073741823.5 - 1;
  });
  const soft = mean(noise, picture, 1);
  return noise.map((value, i) => 0.35 * value + 1.3 * soft[i]!);
}
