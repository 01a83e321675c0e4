import type { Rgb } from '../color.ts';
import type { EngineNoticeData } from '../host/engine/notices.ts';
import type { Pixels, Point, Rect, Size } from '../pixels/geometry.ts';
import type { Matrix3 } from '../pixels/matrix.ts';
import type { Background, Layer } from '../pixels/stack.ts';

/*
 * The drawing engine's interface for the desk, which each drawing page implements. Some calls are optional: the desk
 * hides what needs a missing one. Places on the screen are in logical pixels of the engine's view, places in the
 * document in document pixels.
 */

export interface DrawingEngine {
  readonly tools: {
    readonly document: DocumentCalls;
    readonly layers: LayerCalls;
    readonly brush: BrushCalls;
    readonly selection: SelectionCalls;
    readonly warp: WarpCalls;
    readonly fill: FillCalls;
    readonly playback: PlaybackCalls;
    readonly view: ViewCalls;
  };
  /** For urgent calls, which don't wait for earlier ones. */
  readonly tell: ViewMoves;
  /** Shows the document in the element, ready for drawing. Replaces the last view. */
  attach(element: HTMLElement): { detach(): void };
  readonly view: EngineView | undefined;
  /** Returns a function to stop. */
  onEvent(listener: (event: EngineEvent) => void): () => void;
}

interface EngineView {
  /** The position in the window. */
  readonly origin: { readonly left: number; readonly top: number };
  /** The width that a panel covers at the left edge. The document moves aside by half of it. */
  setLeftReserve(width: number): void;
}

/**
 * How a change enters the undo history. `step`: as one step. `live`: a slider still moves, and all its values become
 * one step at the end. `none`: not at all, so undo doesn't revert it.
 */
export type Recording = 'step' | 'live' | 'none';

interface DocumentCalls {
  /** Creates an empty document. Nobody can draw on it before `start`. */
  create(width: number, height: number): Promise<void>;
  /**
   * Adds stored layers on top, bottom layer first, selects one, and returns their ids. Adds all of them or none. Some
   * engines load the chosen one first: then people can draw on it before the others are there.
   */
  load(files: readonly LayerFile[], chosen: number): Promise<number[]>;
  start(): Promise<void>;
  snapshot(): Promise<Snapshot>;
  /** Writes a picture of each layer whose version isn't in `known`. */
  save(known: ReadonlyMap<number, number>, folder: string, withPreview: boolean): Promise<Checkpoint>;
  undo(): Promise<void>;
  redo(): Promise<void>;
  /** The whole picture as PNG, scaled to the given size. */
  workImage(width: number, height: number): Promise<Uint8Array<ArrayBuffer>>;
  /** Shows only this layer. `side` is the longer side. */
  thumbnail(layerId: number, side: number): Promise<Pixels>;
}

/** The maximum for the longer side of a work's preview. */
export const previewSide = 1024;

export type LayerLook = Partial<Omit<Layer, 'id' | 'surface'>>;

export interface LayerFile extends LayerLook {
  readonly name: string;
  /** Empty layers have none. */
  readonly path?: string;
  /** Between the left edges, and between the lower edges, of document and picture. */
  readonly offsetX: number;
  readonly offsetY: number;
}

export interface LayerEntry {
  readonly layer: Omit<Layer, 'surface'>;
  /** The rectangle around the paint. */
  readonly bounds: Rect | undefined;
  /** Changes with the pixels. */
  readonly version: number;
}

export interface Snapshot {
  /** Bottom layer first. */
  readonly layers: readonly LayerEntry[];
  readonly activeId: number;
  readonly background: Background;
}

export interface SavedLayer {
  readonly layerId: number;
  readonly imagePath: string;
  readonly offsetX: number;
  readonly offsetY: number;
  readonly width: number;
  readonly height: number;
}

/** The device is full, so this file couldn't be written. */
export interface UnwrittenFile {
  readonly path: string;
  readonly content: Uint8Array<ArrayBuffer>;
}

export interface Checkpoint extends Snapshot {
  readonly saved: readonly SavedLayer[];
  readonly previewPath: string | undefined;
  readonly unwritten?: readonly UnwrittenFile[];
}

interface LayerCalls {
  /** Creates a layer above another one, or on top. */
  createLayer(above?: number): Promise<number>;
  /** From a file of the document's size. */
  createLayerWithImage(path: string, above?: number, name?: string, isAiGenerated?: boolean): Promise<number>;
  copyLayer(layerId: number): Promise<number>;
  /** Fails with `LAYER_LOCKED`. */
  deleteLayers(layerIds: readonly number[]): Promise<void>;
  clearLayer(layerId: number): Promise<void>;
  /**
   * Merges a layer into the one directly below. Fails with `LAYER_LOCKED`, `LAYER_HIDDEN` or `LAYER_CLIPPED` if that
   * would change the picture.
   */
  mergeLayerDown(sourceId: number, targetId: number): Promise<number>;
  /** Moves layers directly above another one, or to the bottom. */
  moveLayers(layerIds: readonly number[], above?: number): Promise<void>;
  switchToLayer(layerId: number): Promise<void>;
  setLayerName(layerId: number, name: string): Promise<void>;
  setLayerHidden(layerId: number, isHidden: boolean): Promise<void>;
  setLayerLocked(layerId: number, isLocked: boolean): Promise<void>;
  setLayerAlphaLock?(layerId: number, isAlphaLocked: boolean): Promise<void>;
  setLayerClipMask?(layerId: number, isClipped: boolean): Promise<void>;
  setLayerBlend?(layerId: number, blendType: number): Promise<void>;
  setLayerOpacity(layerId: number, opacity: number, recording?: Recording): Promise<void>;
  setBackground(background: Partial<Background>, recording?: Recording): Promise<void>;
}

export interface BrushChoice {
  readonly properties: Readonly<Record<string, unknown>>;
  readonly erases: boolean;
  /** Head or texture have changed since the last choice. */
  readonly hasNewImages: boolean;
}

interface BrushCalls {
  choose(brush: BrushChoice): Promise<void>;
  setColor(color: Rgb): Promise<void>;
  /** Draws a sample stroke on a transparent background. */
  sample(properties: Readonly<Record<string, unknown>>, size: Size): Promise<Pixels>;
}

/** How a new shape changes the selection. `invert` inverts the part inside the shape. */
export type Combination = 'replace' | 'add' | 'subtract' | 'invert';

/**
 * Strokes, fills and transforms affect only the selection. The engine shows it on its view. `selectionChanged` tells
 * whether there is one. Changes can't be undone, and the selection isn't stored.
 */
interface SelectionCalls {
  selectRectangle(rect: Rect, combination: Combination): Promise<void>;
  /** The ellipse that fills the rectangle. */
  selectEllipse(rect: Rect, combination: Combination): Promise<void>;
  /** The area inside a line, which needn't be closed. */
  selectLasso(points: readonly Point[], combination: Combination): Promise<void>;
  /** The connected area of similar colour around a place of the document. */
  selectSimilar(x: number, y: number, options: SimilarOptions): Promise<void>;
  clear(): Promise<void>;
  /** False also darkens everything outside the selection. The default is true. */
  showOutlineOnly(isOutlineOnly: boolean): Promise<void>;
  /** Starts a change of the edge. Each `grow` and `feather` until `finish` applies to the selection as it is now. */
  begin(): Promise<void>;
  /** Shrinks the selection if `pixels` is negative. */
  grow(pixels: number, isRound: boolean): Promise<void>;
  feather(pixels: number): Promise<void>;
  /** Does nothing if no change has started. */
  finish(keeps: boolean): Promise<void>;
  /** Undefined without a selection. */
  read(): Promise<SelectedPart | undefined>;
  /**
   * Copies the selected pixels of a layer to a new one above it, and returns its id. `cuts` moves them instead. Fails
   * with `NO_SELECTION` or `LAYER_LOCKED`.
   */
  toNewLayer(layerId: number, cuts: boolean): Promise<number>;
}

export interface SimilarOptions {
  /** By default, compares colours of the whole picture. */
  readonly layerId?: number | undefined;
  /** The maximum difference per colour channel. */
  readonly tolerance: number;
  readonly growth: number;
  readonly combination: Combination;
}

/** The rectangle around the selection, and how far each pixel in it is selected, from 0 to 255. */
export interface SelectedPart extends Rect {
  readonly values: Uint8Array<ArrayBuffer>;
}

/**
 * Moves, rotates and scales layers, or the selected part of them. Their pixels change only at the end, as one undo
 * step. Until then, saves and exports contain the old ones. Any other change of the document, such as a stroke or undo,
 * applies the transform first. `warpStateChanged` reports that.
 */
interface WarpCalls {
  /** Returns the rectangle around the paint, if there is any. Fails with `LAYER_LOCKED` or `LAYER_HIDDEN`. */
  begin(layerIds: readonly number[]): Promise<Rect | undefined>;
  /** Does nothing if no transform has started. */
  finish(keeps: boolean): Promise<void>;
}

interface FillCalls {
  /**
   * Fills the connected area around a place of the document, on the active layer. The colour spreads for a moment, and
   * the call resolves when it has. Does nothing outside the selection.
   */
  drop(x: number, y: number, color: Rgb): Promise<void>;
}

/** Records a small picture after each change, in numbered files. */
interface PlaybackCalls {
  setFolder(path: string): Promise<void>;
  setEnabled(isEnabled: boolean): Promise<void>;
}

interface ViewCalls {
  /** Ends the current stroke. */
  stop(): Promise<void>;
  toDocument(x: number, y: number): Promise<readonly [number, number]>;
  /** The pixels on the screen around a point, which is in the middle. */
  look(point: Point, reach: number): Promise<Pixels>;
}

interface ViewMoves {
  /** Shows the whole document upright, centred on a point, with the given width. */
  (tool: 'view', method: 'show', center: Point, width: number): void;
  /** Moves what is under one point to another, and scales and rotates it around there. */
  (tool: 'view', method: 'move', from: Point, to: Point, factor: number, turn: number): void;
  /** While true, a tap closes panels and doesn't draw. */
  (tool: 'view', method: 'holdTaps', holdsTaps: boolean): void;
  /** Draws the view again, in case the browser has lost its content. */
  (tool: 'view', method: 'renew'): void;
  /** The matrix is relative to the start of the transform, not to the last call. */
  (tool: 'warp', method: 'transform', matrix: Matrix3, stage: DragStage): void;
}

/** Of the finger that transforms something. */
export type DragStage = 'begin' | 'move' | 'end' | 'cancel';

/** Notices that don't concern the desk. */
type SetUpNotice =
  | 'nativeViewCreated'
  | 'sdkContextCreated'
  | 'renderTargetBound'
  | 'renderReady'
  | 'drawReady'
  | 'destroyed'
  | 'error'
  | 'stylusHover'
  | 'brushPreviewReady'
  | 'unknown';

interface EngineEventData extends Omit<EngineNoticeData, SetUpNotice | 'viewportMatrixChanged'> {
  viewportMatrixChanged: ViewportMatrix;
  twoFingerTap: None;
  threeFingerTap: None;
  /** A finger wants to draw, but can't, since a pen is in use. */
  fingerIgnored: None;
  /** A new frame is visible. For measurements: `newestPoint` is in the page's time, `drawnAt` in wall-clock time. */
  presented: { readonly drawnAt?: number; readonly newestPoint?: number };
  /** The engine has restarted and can't restore the document. */
  documentLost: None;
}
type None = Record<never, never>;

export type ViewportMatrix = Pick<
  EngineNoticeData['viewportMatrixChanged'],
  'matrix' | 'pixelScale' | 'viewWidth' | 'viewHeight'
>;

export type EngineEvent = {
  [Type in keyof EngineEventData]: { readonly type: Type; readonly data: EngineEventData[Type] };
}[keyof EngineEventData];
