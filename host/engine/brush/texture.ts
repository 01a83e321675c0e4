import type { TextureSettings } from './settings.ts';
import type { Mask } from './images.ts';

/** The size of a texture at scale 1, in document pixels, regardless of its picture's size. */
const naturalSide = 512;

/** One mipmap level. The first row and column are repeated at the end, so that the texture tiles seamlessly. */
interface Level {
  readonly width: number;
  readonly height: number;
  readonly values: Float32Array;
}

/** A texture with the settings of a stroke. */
export class Texture {
  private readonly blend: number;
  private readonly level: Level;
  /** The step per pixel in the texture. */
  private readonly alongX: number;
  private readonly alongY: number;
  private readonly offset: number;

  constructor(mask: Mask, settings: TextureSettings, brushSize: number) {
    const scale = settings.scale * (settings.scalesWithSize ? Math.max(0.25, brushSize / 64) : 1);
    const levels = levelsOf(mask, settings);
    const step = mask.width / naturalSide / scale;
    const index = Math.min(levels.length - 1, Math.max(0, Math.round(Math.log2(step))));
    this.level = levels[index]!;
    this.alongX = (Math.cos(settings.angle) * step) / 2 ** index;
    this.alongY = (Math.sin(settings.angle) * step) / 2 ** index;
    this.offset = settings.position * this.level.width;
    this.blend = settings.blend;
  }

  /** Applies the texture to a row of paint. `shift` moves the texture, relative to its size. */
  roughen(row: Float32Array, count: number, x: number, y: number, shift: number, depth: number): void {
    const { width, height, values } = this.level;
    const { alongX, alongY, blend } = this;
    const stride = width + 1;
    const offset = this.offset + shift * width;
    let u = wrap(x * alongX + y * alongY + offset, width);
    let v = wrap(y * alongX - x * alongY + offset * 0.618, height);
    for (let index = 0; index < count; index++) {
      const paint = row[index]!;
      if (paint > 0) {
        const left = u | 0;
        const top = v | 0;
        const at = top * stride + left;
        const part = u - left;
        const upper = values[at]! + (values[at + 1]! - values[at]!) * part;
        const lower = values[at + stride]! + (values[at + stride + 1]! - values[at + stride]!) * part;
        const grain = upper + (lower - upper) * (v - top);
        row[index] = paint + (stick(blend, paint, grain) - paint) * depth;
      }
      u += alongX;
      v -= alongY;
      if (u >= width) u -= width;
      else if (u < 0) u += width;
      if (v >= height) v -= height;
      else if (v < 0) v += height;
    }
  }
}

/**
 * How much paint sticks to a grain: 1 is a peak of the paper, 0 a valley. Never adds paint where there is none. `blend`
 * is a `BrushBlendCode`.
 */
function stick(blend: number, paint: number, grain: number): number {
  switch (blend) {
    case 1:
      return paint < 0.5 ? 2 * paint * grain : 1 - 2 * (1 - paint) * (1 - grain);
    case 2:
      return Math.min(paint, grain);
    case 3:
      return paint * grain;
    case 4:
      return grain > 0 ? Math.max(0, 1 - (1 - paint) / grain) : 0;
    case 5:
      return Math.max(0, paint + grain - 1);
    case 7:
      return Math.max(paint, grain * edge(paint));
    case 9:
      return grain < 1 ? Math.min(1, paint / (1 - grain)) : 1;
    case 18:
      return Math.min(1, Math.max(0, (paint + grain - 1) * 4 + 0.5)) * edge(paint);
    case 19:
      return Math.abs(paint - grain) * edge(paint);
    case 22:
      return grain > paint ? paint / grain : 1;
    case 29:
      return Math.max(0, paint - grain);
    default:
      return grain * edge(paint);
  }
}

/** Some modes would add paint where there is none, so they fade out with the paint. */
const edge = (paint: number) => Math.min(1, paint * 4);

const wrap = (value: number, length: number) => value - Math.floor(value / length) * length;

const known = new WeakMap<Mask, { key: string; levels: readonly Level[] }>();

/** All mipmap levels, cached by tone settings. */
export function levelsOf(mask: Mask, { brightness, contrast, inverted }: TextureSettings): readonly Level[] {
  const key = [brightness, contrast, inverted].join();
  const found = known.get(mask);
  if (found?.key === key) return found.levels;

  const steepness = contrast < 0 ? 1 + contrast / 100 : 1 / (1.01 - contrast / 100);
  const tones = Float32Array.from({ length: 256 }, (_, value) => {
    const tone = (value / 255 + brightness / 255 - 0.5) * steepness + 0.5;
    const inside = Math.min(1, Math.max(0, tone));
    return inverted ? 1 - inside : inside;
  });
  let level = repeating(mask.width, mask.height, (x, y) => tones[mask.alpha[y * mask.width + x]!]!);
  const levels = [level];
  while (Math.min(level.width, level.height) > 8) {
    const { values, width } = level;
    level = repeating(width >> 1, level.height >> 1, (x, y) => {
      const at = 2 * y * (width + 1) + 2 * x;
      return (values[at]! + values[at + 1]! + values[at + width + 1]! + values[at + width + 2]!) / 4;
    });
    levels.push(level);
  }
  known.set(mask, { key, levels });
  return levels;
}

function repeating(width: number, height: number, valueAt: (x: number, y: number) => number): Level {
  const stride = width + 1;
  const values = new Float32Array(stride * (height + 1));
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) values[y * stride + x] = valueAt(x, y);
    values[y * stride + width] = values[y * stride]!;
  }
  values.copyWithin(height * stride, 0, stride);
  return { width, height, values };
}
