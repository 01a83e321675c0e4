import type { Argb } from '../../core/color.ts';

/* What the layer panel shows, and what it calls. */

export interface PanelLayer {
  readonly id: string;
  readonly name: string;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly isAlphaLocked: boolean;
  readonly isClipped: boolean;
  readonly opacity: number;
  /** A code from `layerBlendModes`. */
  readonly blend: number;
}

export interface PanelBackground {
  readonly color: Argb;
  readonly isHidden: boolean;
}

type LayerChanges = Partial<Omit<PanelLayer, 'id'>>;

/** What the panel can do with layers. `isEnded` is false while a finger is still on a slider. */
export interface LayerActions {
  /** Missing if no layer can be added. */
  create?: (() => void) | undefined;
  /** Properties that this engine can't change. The panel hides their controls. */
  readonly fixed?: Partial<Readonly<Record<keyof LayerChanges, boolean>>> | undefined;
  select: (id: string) => void;
  change: (id: string, changes: LayerChanges, isEnded?: boolean) => void;
  /** Moves it directly above another layer, or to the bottom. */
  move: (id: string, above: string | undefined) => void;
  copy: (id: string) => void;
  clear: (id: string) => void;
  remove: (id: string) => void;
  mergeDown: (id: string) => void;
  changeBackground: (background: Partial<PanelBackground>, isEnded?: boolean) => void;
}
