import { lerp } from './color.ts';

export function hash(x: number, y: number, seed: number): number {
  let value = Math.imul(x, 0x27d4eb2d) ^ Math.imul(y, 0x165667b1) ^ Math.imul(seed + 1, 0x9e3779b1);
  value = Math.imul(value ^ (value >>> 15), 0x85ebca6b);
  value = Math.imul(value ^ (value >>> 13), 0xc2b2ae35);
  return ((value ^ (value >>> 16)) >>> 0) / 0x100000000;
}

/** Random numbers with a seed, so that each run paints the same picture. */
export class Chance {
  readonly #seed: number;
  #count = 0;

  constructor(seed: number) {
    this.#seed = seed;
  }

  /** From 0 to 1. */
  part = (): number => hash((this.#count += 1), 11, this.#seed);
  between = (least: number, most: number): number => lerp(least, most, this.part());
  /** Centred on 0; large values are rare. */
  near = (reach: number): number => (this.part() + this.part() + this.part() - 1.5) * reach;
  whole = (least: number, most: number): number => Math.floor(this.between(least, most + 1));
  pick = <T>(list: readonly T[]): T => list[Math.floor(this.part() * list.length)]!;
  shuffle<T>(list: T[]): T[] {
    for (let last = list.length - 1; last > 0; last -= 1) {
      const other = Math.floor(this.part() * (last + 1));
      [list[last], list[other]] = [list[other]!, list[last]!];
    }
    return list;
  }
}

/** Value noise from 0 to 1, with features about one unit wide. */
export function noise(x: number, y: number, seed = 0): number {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  const ease = (part: number) => part * part * part * (part * (part * 6 - 15) + 10);
  const [u, v] = [ease(x - left), ease(y - top)];
  const upper = lerp(hash(left, top, seed), hash(left + 1, top, seed), u);
  return lerp(upper, lerp(hash(left, top + 1, seed), hash(left + 1, top + 1, seed), u), v);
}

/** Noise with finer noise on top, for clouds and mountains. */
export function fractalNoise(x: number, y: number, seed = 0, layers = 5): number {
  let [sum, weight, total] = [0, 1, 0];
  for (let layer = 0; layer < layers; layer += 1) {
    sum += weight * noise(x * 2 ** layer + layer * 17.3, y * 2 ** layer + layer * 9.1, seed + layer);
    total += weight;
    weight /= 2;
  }
  return sum / total;
}
