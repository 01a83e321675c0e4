/** Repeatable random numbers, so that a stroke looks the same each time it is drawn. */
export class Random {
  private readonly seed: number;
  private state: number;

  constructor(seed: number) {
    this.seed = seed;
    this.state = scatter(seed);
  }

  /** Restarts the sequence for a dab, so that the dab gets the same numbers each time. */
  start(dab: number): void {
    this.state = scatter(this.seed ^ Math.imul(dab + 1, 0x9e3779b1));
  }

  /** From 0 to 1. */
  next(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    return (scatter(this.state) >>> 0) / 0x100000000;
  }

  /** From -1 to 1. */
  both(): number {
    return this.next() * 2 - 1;
  }
}

function scatter(value: number): number {
  let hash = Math.imul(value ^ (value >>> 16), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return hash ^ (hash >>> 16);
}

/** A constant random number for a place, from 0 to 1. */
export function randomAt(x: number, y: number, seed: number): number {
  return (scatter(Math.imul(x + 1, 0x27d4eb2d) ^ Math.imul(y + 1, 0x165667b1) ^ seed) >>> 0) / 0x100000000;
}

/** A constant random number for a pixel, between 0 and 1 but never equal to them, so that integers aren't rounded. */
export function grainAt(x: number, y: number, seed: number): number {
  let hash = Math.imul(x, 0x27d4eb2d) ^ Math.imul(y, 0x165667b1) ^ seed;
  hash = Math.imul(hash ^ (hash >>> 15), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return ((hash >>> 16) + 0.5) / 0x10000;
}
