import type { Rgb } from '../../color.ts';
import type { Size } from '../../pixels/geometry.ts';
import { app } from '../channel.ts';
import type { LayerBlendCode } from './brush.ts';
import type { BrushImageName, BrushPreviewRequest, BrushSettings, PluginCalls } from './plugin.ts';

type Done = void | Promise<void>;

/**
 * Commands for the engine's document. They need no view, and the app doesn't retry them. Layers have the same ids as in
 * `PluginCalls`, and places are in document pixels unless a comment says otherwise.
 */
export type LegacyCalls = {
  /** Opens an empty document. This may come before the view exists. */
  bootstrapAndroidCanvasEnvironment: (document: Size & { readonly callbackMethod: Callback }) => unknown;
  /** Also answers if no document is open. */
  getCanvasSurfaceDiagnostics: () => SurfaceDiagnostics;
  /** Must answer within 3 seconds. Fails with `PREPARE_NOT_READY` if no document is open. */
  prepareForDrawing: () => Done;
  /** All layers are there. From now on, people can draw and undo changes. */
  notifyPrepareDone: (options: { readonly restartSurface: false }) => Done;
  /**
   * Adds stored layers on top, the bottom one first, and answers their ids in the same order. Either adds all or fails:
   * with `RENDER_NOT_READY` if no document is open, or with `MISSING_FILE` or `INVALID_IMAGE` because of a picture.
   */
  createCachedLayers: (layers: readonly (CachedLayer & { readonly type: 0 })[]) => Promise<readonly number[]>;
  /** Connects document and view again. */
  forceRebindRenderTargetIfNeeded: () => Done;
  /** Closes the document. */
  destroySDKContext: () => Done;
  undo: () => Done;
  redo: () => Done;

  /** Adds an empty layer above another one, or on top for -1. All commands that add a layer send its id as a notice. */
  createLayer: (layer: { readonly type: 0; readonly upon: number }) => Done;
  /** Puts the copy directly above. */
  copyLayer: (layerId: number) => Done;
  /** Fails with `LAYER_LOCKED`. */
  clearLayer: (layerId: number) => Done;
  switchToLayer: (layer: { readonly lid: number; readonly addHistory: false }) => Done;
  /** Puts layers directly above another one, or at the bottom for -1. */
  moveLayersPosition: (move: { readonly lids: readonly number[]; readonly upon: number }) => Done;
  setLayerProperty: (change: LayerPropertyChange) => Done;
  setBackgroundLayerColor: (change: {
    readonly color: Rgb;
    /** False while a slider still moves. */
    readonly isEnded: boolean;
    /** Whether this can be undone. */
    readonly addHistory: boolean;
  }) => Done;
  setBackgroundLayerHidden: (change: { readonly hidden: boolean; readonly addHistory: boolean }) => Done;

  /** From now on, strokes, fills and transforms only change what is selected, if anything is. */
  startSelectionRegion: (callback: Callback) => Done;
  /** Selects nothing. The layer ids don't matter. */
  clearSelectionRegion: (layerIds: readonly number[]) => Done;
  /** True shows only the outline. False also darkens what isn't selected. */
  setSelectionAntLineOnly: (isOutlineOnly: boolean) => Done;
  /** Between two corners, in any order. */
  rectangleSelectionRegion: (shape: TwoPoints & { readonly action: SelectionActionCode }) => Done;
  /** The first point is the centre, the second a corner of the box around the oval. */
  ovalSelectionRegion: (shape: TwoPoints & { readonly action: SelectionActionCode }) => Done;
  /** Selects the pixels that a mask covers. The app has already combined it with the old selection. */
  lassoSelectionRegion: (shape: SelectionMask & { readonly action: 0 }) => Done;
  /** The connected pixels that look like the one at a place, in logical pixels of the view. */
  magicSelectionRegion: (
    shape: MagicWand & {
      readonly posX: number;
      readonly posY: number;
      readonly action: SelectionActionCode;
    },
  ) => Done;
  startSelectionRegionExtending: () => Done;
  /**
   * Grows the selection by up to 20 pixels, or shrinks it. Each call starts from the selection at
   * `startSelectionRegionExtending`.
   */
  extendSelectionRegion: (change: {
    readonly pixels: number;
    /** 0 keeps corners square; 1 and 2 round them. */
    readonly type: number;
    readonly isEnded: boolean;
  }) => Done;
  /** False restores the selection. */
  stopSelectionRegionExtending: (isKept: boolean) => Done;
  /** Softens the edge by up to 64 pixels. Finishing with 0 restores the selection. */
  featherSelectionRegion: (change: {
    readonly layers: readonly number[];
    /** 1 starts, 2 adjusts, 3 finishes. */
    readonly stage: 1 | 2 | 3;
    readonly pixels: number;
  }) => Done;
  /**
   * Puts the selected pixels of a layer on a new one. Without `copy`, removes them from the old one. Fails with
   * `NO_SELECTION` or `LAYER_LOCKED`.
   */
  copySelectionRegion: (part: { readonly layers: readonly number[]; readonly copy: boolean }) => Done;
  /** Undefined if nothing is selected. */
  readSelectionRegion: () => Promise<SelectedPart | undefined>;

  /**
   * Starts to move, rotate or scale layers, or the selected part of them. A notice tells where their paint is. Fails
   * with `LAYER_LOCKED` or `LAYER_HIDDEN`.
   */
  startWarpOnLayers: (layers: { readonly lids: readonly number[]; readonly callback: Callback }) => Done;
  warpOnLayers: (change: {
    readonly lids: readonly number[];
    /** 4 × 4, column by column. Maps places at the start to the new ones. */
    readonly matrix: readonly number[];
    /** 1 begins a gesture, 2 moves, 3 ends it, -1 cancels it. */
    readonly stage: 1 | 2 | 3 | -1;
  }) => Done;
  /** Keeps the result as one undo step, or discards it. */
  stopWarpOnLayers: (end: { readonly lids: readonly number[]; readonly apply: boolean }) => Done;

  /** Until the preview is closed, each fill replaces the last one, and none can be undone. */
  openFloodfillPreview: () => Done;
  closeFloodfillPreview: () => Done;
  /** Fills the connected pixels that look like the one at a place, in logical pixels of the view. */
  floodfillAtPoint: (
    fill: FloodFill & { readonly x: number; readonly y: number; readonly color: Rgb },
  ) => Done;

  // This version of the app doesn't use the rest.

  combineCachedGroupContents: (groups: object) => Done;
  /** Deletes all layers but these. */
  purgeOrphanDrawableLayers: (layerIds: readonly number[]) => Done;
  /** Draws the view again. */
  forceHybridCompositePresent: (options: { readonly reason: string; readonly restartSurface: false }) => Done;
  getWorkImage: (size: Size) => Promise<{ readonly image: Uint8Array }>;
  createLayerWithImage: (layer: { readonly image: Uint8Array; readonly upon: number }) => Done;
  deleteLayers: (layerIds: readonly number[]) => Done;
  mergeLayer: (...layers: Parameters<PluginCalls['mergeLayerDown']>) => Done;
  /** Answers at once. The picture comes later, as the notice `layerImageReady`. */
  getImageOnLayer: (layerId: number) => void;
  /** Fails with `NOT_READY` until document and view are both there. */
  syncBrushProperties: (brush: BrushSettings) => Done;
  setBrushDrawColor: (color: Rgb) => Done;
  brushImagePathForName: (image: BrushImageName) => Promise<string | null>;
  observeBrushPreviewImage: (request: BrushPreviewRequest) => Done;
  /** The engine's own brushes. The app looks among them for a brush and an eraser, 11076. */
  getSystemBrushes: () => readonly {
    readonly groupId: string;
    readonly name: number;
    readonly brushes: readonly Readonly<Record<string, unknown>>[];
  }[];
  stopSelectionRegion: () => Done;
};

type LegacyNotices = {
  /**
   * The result of a command. A notice doesn't say which command it belongs to, so the engine sends them in the order of
   * the commands.
   */
  onZenvaEvent: (notice: LegacyNotice) => void;
};

export type LegacyNotice =
  /** A command has made a layer. */
  | { readonly action: 1; readonly result: readonly [layerId: number] }
  /** The rectangle that `startWarpOnLayers` will move: left, top, width and height. Empty if it has no paint. */
  | { readonly action: 2; readonly result: readonly number[] };

type Callback = keyof LegacyNotices;

export const legacyEngine = app.channel<LegacyCalls, LegacyNotices>('art.zenva.canvas/pelnix');

/** Shows which steps the engine has taken to make a canvas ready. */
export interface SurfaceDiagnostics {
  /** A document is open. */
  readonly didCreateSDKContext: boolean;
  /** These three: document and view are both there. */
  readonly onReadyEnvironment: boolean;
  readonly renderTargetReady: boolean;
  readonly pipelineReady: boolean;
  /** "bind_ready", then "prepared". */
  readonly pipelineStage: string;
  /** After `prepareForDrawing` or `notifyPrepareDone`. */
  readonly didPrepareForDrawing: boolean;
  readonly hasDrawableLayer: boolean;
  /** 0 without a layer. */
  readonly activeDrawableLayerId: number;
  readonly brushSyncedForDrawing: boolean;
  /** People can draw. */
  readonly isEngineDrawReady: boolean;
  readonly surfaceValid: boolean;
  readonly attachedToWindow: boolean;
  /** Document and view can't be connected any more. */
  readonly renderBindingTerminalFailure: boolean;
  /** Of the document. */
  readonly width: number;
  readonly height: number;
}

/** A layer as it is stored. */
export interface CachedLayer {
  readonly name: string;
  /** From 0 to 1. */
  readonly alpha: number;
  readonly blendMode: LayerBlendCode;
  /** From the left, and from the bottom of the document to the lower edge of the picture. */
  readonly offsetX: number;
  readonly offsetY: number;
  /** The absolute path of a PNG. Empty layers have none. */
  readonly imgPath?: string;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly isAlphaLocked: boolean;
  readonly isClipmask: boolean;
}

type LayerPropertyChange = {
  readonly layerId: number;
  /** False while a slider still moves. All its values become one undo step. */
  readonly isEnded: boolean;
} & (
  | { readonly property: typeof layerProperties.isHidden; readonly value: boolean }
  | { readonly property: typeof layerProperties.isLocked; readonly value: boolean }
  | { readonly property: typeof layerProperties.opacity; readonly value: number }
  | { readonly property: typeof layerProperties.name; readonly value: string }
);

export const layerProperties = { isHidden: 1, isLocked: 2, opacity: 4, name: 11 } as const;

/** How a new shape changes the selection. */
export const selectionActions = { replace: 0, add: 1, subtract: 2 } as const;
export type SelectionAction = keyof typeof selectionActions;
type SelectionActionCode = (typeof selectionActions)[SelectionAction];

export interface TwoPoints {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
}

export interface SelectionMask extends Size {
  /** PNG. */
  readonly image: Uint8Array;
  readonly x: number;
  readonly y: number;
}

/** The smallest rectangle around the selection. */
interface SelectedPart extends Size {
  readonly left: number;
  readonly top: number;
  /** How far each pixel is selected, from 0 to 255. */
  readonly values: Uint8Array;
}

export interface MagicWand {
  /** The maximum difference per colour channel. */
  readonly tolerance: number;
  /** Pixels by which the selection grows. */
  readonly edge: number;
  /** -1 for the active layer. */
  readonly layerId: number;
  /** Considers all layers. */
  readonly cross: boolean;
}

export interface FloodFill {
  /** The maximum difference per colour channel. */
  readonly tolerance: number;
  /** Pixels by which the filled area grows. */
  readonly extension: number;
  /** The layer to fill; -1 for the active one. */
  readonly lid: number;
  /** Considers all layers. */
  readonly cross: boolean;
}
