import type { Rgb } from '../../color.ts';
import type { Size } from '../../pixels/geometry.ts';
import { app } from '../channel.ts';
import type { DrawMode } from '../drawingPage/brushes.ts';
import type { LayerBlendCode } from './brush.ts';

type Done = void | Promise<void>;

/** Commands for the canvas that is open in a view. They may arrive while earlier ones are still running. */
export type PluginCalls = {
  /** The app polls this while a canvas opens, so it must answer at once, whatever the engine is doing. */
  getDiagnostics: () => Diagnostics;
  /** Fails while layers are loading: the app would take missing ones for deleted. */
  getLayerStackSnapshot: () => Promise<LayerStack>;
  /** Undefined for an empty layer. */
  getImageOnLayer: (layer: { readonly layerId: number }) => Promise<LayerImage | undefined>;
  /** All visible layers on the background, as PNG scaled to the given size. */
  getWorkImage: (size: Size) => Promise<Uint8Array>;
  /** Sets the brush for the next strokes. A bad picture makes it fail with `MISSING_FILE` or `INVALID_IMAGE`. */
  applyBrush: (brush: BrushSettings) => Done;
  setBrushColor: (color: Rgb) => Done;
  /** If one of them is locked, deletes none and fails with `LAYER_LOCKED`. */
  deleteLayers: (layers: { readonly layerIds: readonly number[] }) => Done;
  setLayerName: (change: {
    readonly layerId: number;
    readonly name: string;
    /** Whether this can be undone. */
    readonly addHistory: boolean;
  }) => Done;
  /**
   * Merges a layer into the one directly below, and answers the id of the lower one, which remains. If this would change
   * the picture, it fails with `LAYER_LOCKED`, `LAYER_HIDDEN` or `LAYER_CLIPPED`.
   */
  mergeLayerDown: (layers: {
    readonly srcLayerId: number;
    readonly targetLayerId: number;
  }) => Promise<number>;
  /** Answers the new layer's id. Fails with `INVALID_IMAGE`. */
  createLayerWithImage: (
    layer: Size & {
      /** PNG of the document's size. */
      readonly image: Uint8Array;
      /** The layer below the new one, or -1 to put it on top. */
      readonly uponLayerId: number;
      readonly openTransform: false;
    },
  ) => Promise<number>;
  /** Draws the view again, for systems that lose its content. */
  requestDisplayRefresh: () => Done;
  /** While enabled, a tap sends the notice `canvasTapped` and draws nothing. */
  setPanelDismissGestureEnabled: (change: { readonly viewId: number; readonly enabled: boolean }) => Done;
  /** The absolute path of a picture that comes with the engine. Null if it has none of this name. */
  resolveBrushImagePath: (image: BrushImageName) => Promise<string | null>;
  /** Draws a sample stroke, and sends it as the notice `brushPreviewReady` before it answers. */
  observeBrushPreview: (request: BrushPreviewRequest) => Done;
  /** Scales a picture up. The app refuses any other mode than the one it asked for. */
  enhanceImage: (request: {
    readonly imageBytes: Uint8Array;
    readonly targetWidth: number;
    readonly targetHeight: number;
    readonly mode: EnhanceMode;
    readonly preserveNativeOutput: boolean;
  }) => Promise<{
    /** PNG. */
    readonly imageBytes: Uint8Array;
    readonly outputWidth: number;
    readonly outputHeight: number;
    readonly requestedMode: EnhanceMode;
    readonly appliedMode: EnhanceMode;
    readonly engine: string;
    readonly usedFallback?: boolean;
    readonly fallbackReason?: string;
  }>;
  /**
   * Sets the folder for the frames of the playback: `frames/00000001.jpg` and so on, a small picture of the work after
   * each change. New frames continue the numbers of those that are there.
   */
  setCompositionPlaybackArchiveDirectory: (folder: { readonly path: string }) => Done;
  setCompositionPlaybackEnabled: (change: { readonly enabled: boolean }) => Done;
  getCompositionPlaybackFrameCount: () => Promise<number>;

  // This version of the app doesn't use the rest.

  switchToLayer: (layer: { readonly layerId: number }) => Done;
  /** Puts a layer directly above another one, or at the bottom for -1. */
  moveLayer: (layers: { readonly srcLayerId: number; readonly targetLayerId: number }) => Done;
};

export const enginePlugin = app.channel<PluginCalls>('new_zenva_plugin');

interface Diagnostics {
  readonly activeViewId?: number;
  /** Document and view are both there. */
  readonly drawReady: boolean;
  readonly documentRestoreFailed: boolean;
  /** The layers are still loading. */
  readonly layerBootstrapInProgress: boolean;
}

interface LayerStack {
  /** The top layer first. */
  readonly layers: readonly {
    /** At least 1. */
    readonly layerId: number;
    readonly name: string;
    /** From 0 to 1. */
    readonly opacity: number;
    readonly isHidden: boolean;
    readonly isLocked: boolean;
    readonly isAlphaLocked: boolean;
    /** Shows only where the layer below has paint. */
    readonly clipMask: boolean;
    readonly isLayerGroup: boolean;
    readonly blendType: LayerBlendCode;
    /** The layer directly below. */
    readonly mergeTargetBelowLayerId?: number;
    /** The rectangle around the paint, from the left and the bottom of the document. All 0 if the layer is empty. */
    readonly imageOffsetX: number;
    readonly imageOffsetY: number;
    readonly imageWidth: number;
    readonly imageHeight: number;
  }[];
  readonly selectedLayerId?: number;
  /** Colours from 0 to 1. */
  readonly backgroundLayer: {
    readonly r: number;
    readonly g: number;
    readonly b: number;
    readonly isHidden: boolean;
  };
}

/** The paint of a layer, cut to its bounds. */
export interface LayerImage {
  readonly layerId: number;
  /** PNG. */
  readonly image: Uint8Array;
  /** From the left, and from the bottom of the document to the lower edge of the picture. */
  readonly offsetX: number;
  readonly offsetY: number;
  readonly width: number;
  readonly height: number;
  readonly documentWidth: number;
  readonly documentHeight: number;
}

export interface BrushSettings {
  /** An `EngineBrush`. */
  readonly properties: Readonly<Record<string, unknown>>;
  readonly drawMode: DrawMode;
  /** The head or the texture has changed, so the engine must load them again. */
  readonly resetImage: boolean;
  /** False while a slider still moves. */
  readonly isEnded: boolean;
}

export interface BrushImageName {
  readonly name: string;
  /** A head, a texture, or a sample stroke. */
  readonly type: 1 | 2 | 3;
}

export interface BrushPreviewRequest extends Size {
  readonly properties: BrushSettings['properties'];
  readonly drawMode: DrawMode;
  /** Comes back with the picture. */
  readonly brushId: number | string;
}

type EnhanceMode = 'preferModel' | 'lanczosInterpolation' | 'bicubicInterpolation' | 'nearestInterpolation';
