import type { Rgb } from '../color.ts';
import type { Surface } from './surface.ts';

export interface Layer {
  readonly id: number;
  readonly name: string;
  readonly opacity: number;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly isAlphaLocked: boolean;
  /** Shows only where the next lower layer that isn't clipped has paint. */
  readonly isClipped: boolean;
  readonly blend: number;
  /** It has pixels made by AI. */
  readonly isAiGenerated: boolean;
  readonly surface: Surface;
}

export interface Background {
  readonly color: Rgb;
  readonly isHidden: boolean;
}

/** The whole picture. Immutable, so undo only has to bring back the old stack. */
export interface Stack {
  readonly background: Background;
  /** Bottom layer first. */
  readonly layers: readonly Layer[];
}

/** How a new layer looks. The engine's listeners assume these values. */
export const plainLook = {
  opacity: 1,
  isHidden: false,
  isLocked: false,
  isAlphaLocked: false,
  isClipped: false,
  blend: 0,
  isAiGenerated: false,
} as const;
