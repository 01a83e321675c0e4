import type { Surface } from './surface.ts';

export interface Layer {
  readonly id: number;
  readonly name: string;
  readonly opacity: number;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly isAlphaLocked: boolean;
  /** Shows only where the layer below it, the first that isn't clipped itself, has paint. */
  readonly isClipped: boolean;
  readonly blend: number;
  readonly surface: Surface;
}

export interface Ground {
  /** Bytes. */
  readonly color: readonly [red: number, green: number, blue: number];
  readonly isHidden: boolean;
}

/** All that makes the picture. Every change makes a new one, so a step back is to take the old one again. */
export interface Stack {
  readonly ground: Ground;
  /** The bottom one first. */
  readonly layers: readonly Layer[];
}
