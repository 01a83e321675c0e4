import type { EngineNoticeData } from '../host/engine/notices.ts';
import type { Pixels, Point, Rect, Size } from '../pixels/geometry.ts';
import type { Matrix3 } from '../pixels/matrix.ts';
import type { Ground, Layer } from '../pixels/stack.ts';

/*
 * The drawing engine as the desk knows it. Each page brings its own way to it; calls that not every way has are
 * optional, and where one is missing the desk doesn't offer what needs it. Places on the screen are logical pixels of
 * the engine's view, places in the document its own pixels.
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
  /** For what must be done at once, while calls are still at work. */
  readonly tell: ViewMoves;
  /** Fills the element with a canvas that shows the document and is drawn on. It takes the last one's place. */
  attach(element: HTMLElement): { detach(): void };
  readonly view: EngineView | undefined;
  /** Until the returned function is called. */
  onEvent(listener: (event: EngineEvent) => void): () => void;
}

interface EngineView {
  /** In the window. */
  readonly origin: { readonly left: number; readonly top: number };
  /** So much is taken at the left edge: the document moves aside by half of it, however the person has moved it. */
  setLeftReserve(width: number): void;
}

export type Color = readonly [red: number, green: number, blue: number];

/**
 * How a change is remembered: as a step to undo; as a value that still moves, which becomes a step together with the
 * last one; or not at all, and then it also holds in all that can be undone to.
 */
export type Recording = 'step' | 'live' | 'none';

interface DocumentCalls {
  /** An empty document. It takes strokes only after `start`. */
  create(width: number, height: number): Promise<void>;
  /** Adds stored layers on top, the bottom one first, and answers their numbers. All come, or none. */
  load(files: readonly LayerFile[]): Promise<number[]>;
  start(): Promise<void>;
  snapshot(): Promise<Snapshot>;
  /** Writes the pictures of all layers but those that have a known version, and a preview where it is wanted. */
  save(known: ReadonlyMap<number, number>, folder: string, withPreview: boolean): Promise<Checkpoint>;
  undo(): Promise<void>;
  redo(): Promise<void>;
  /** The whole picture as people see it, as PNG of the given size. */
  workImage(width: number, height: number): Promise<Uint8Array<ArrayBuffer>>;
  /** The whole document with only this layer, its longer side as given. */
  thumbnail(layerId: number, side: number): Promise<Pixels>;
}

/** The longer side of a work's preview, at most. */
export const previewSide = 1024;

export type LayerLook = Partial<Omit<Layer, 'id' | 'surface'>>;

/** A layer as it lies in the app's files. */
export interface LayerFile extends LayerLook {
  readonly name: string;
  /** Without one the layer is empty. */
  readonly path?: string;
  /** From the left, and from the bottom up to the picture's lower edge. */
  readonly offsetX: number;
  readonly offsetY: number;
}

export interface LayerEntry {
  readonly layer: Omit<Layer, 'surface'>;
  /** Around its paint, in document pixels from the top; nothing for an empty layer. */
  readonly bounds: Rect | undefined;
  /** Another one after every change of its pixels. */
  readonly version: number;
}

export interface Snapshot {
  /** The bottom one first. */
  readonly layers: readonly LayerEntry[];
  readonly activeId: number;
  readonly ground: Ground;
}

/** A picture of a layer that was written for a save. */
export interface SavedLayer {
  readonly layerId: number;
  readonly imagePath: string;
  readonly offsetX: number;
  readonly offsetY: number;
  readonly width: number;
  readonly height: number;
}

export interface Checkpoint extends Snapshot {
  readonly saved: readonly SavedLayer[];
  readonly previewPath: string | undefined;
}

interface LayerCalls {
  /** Above another layer, or on top. */
  createLayer(above?: number): Promise<number>;
  /** A picture as large as the document, from a file. */
  createLayerWithImage(path: string, above?: number, name?: string): Promise<number>;
  copyLayer(layerId: number): Promise<number>;
  /** Fails with `LAYER_LOCKED` when one is. */
  deleteLayers(layerIds: readonly number[]): Promise<void>;
  clearLayer(layerId: number): Promise<void>;
  /**
   * Into the layer right below. The picture stays as it is; where it can't, this fails with `LAYER_LOCKED`,
   * `LAYER_HIDDEN` or `LAYER_CLIPPED`: one of the two is, or others are clipped to the upper one.
   */
  mergeLayerDown(sourceId: number, targetId: number): Promise<number>;
  /** Directly above another one; without one, to the bottom. */
  moveLayers(layerIds: readonly number[], above?: number): Promise<void>;
  switchToLayer(layerId: number): Promise<void>;
  setLayerName(layerId: number, name: string): Promise<void>;
  setLayerHidden(layerId: number, isHidden: boolean): Promise<void>;
  setLayerLocked(layerId: number, isLocked: boolean): Promise<void>;
  setLayerAlphaLock?(layerId: number, isAlphaLocked: boolean): Promise<void>;
  setLayerClipMask?(layerId: number, isClipped: boolean): Promise<void>;
  setLayerBlend?(layerId: number, blendType: number): Promise<void>;
  setLayerOpacity(layerId: number, opacity: number, recording?: Recording): Promise<void>;
  setBackground(ground: Partial<Ground>, recording?: Recording): Promise<void>;
}

export interface BrushChoice {
  readonly properties: Readonly<Record<string, unknown>>;
  readonly erases: boolean;
  /** Head or texture have changed since the last choice. */
  readonly hasNewImages: boolean;
}

interface BrushCalls {
  choose(brush: BrushChoice): Promise<void>;
  setColor(color: Color): Promise<void>;
  /** A stroke that shows what a brush is like, in ink on clear ground. */
  sample(properties: Readonly<Record<string, unknown>>, size: Size): Promise<Pixels>;
}

/** What a new shape does to the selection; `invert` turns over what lies inside the shape. */
export type Combination = 'replace' | 'add' | 'subtract' | 'invert';

/**
 * Strokes, fills and transforms are kept to what is selected. The engine shows it on its view, and `selectionChanged`
 * tells whether there is anything. It is no step to undo, and goes with the document.
 */
interface SelectionCalls {
  selectRectangle(rect: Rect, combination: Combination): Promise<void>;
  /** The ellipse that fills the rectangle. */
  selectEllipse(rect: Rect, combination: Combination): Promise<void>;
  /** What a line through places of the document runs around. It needn't be closed. */
  selectLasso(points: readonly Point[], combination: Combination): Promise<void>;
  /** What is connected with a place of the document and looks like it. */
  selectSimilar(x: number, y: number, options: SimilarOptions): Promise<void>;
  clear(): Promise<void>;
  /** The marching line alone, as at first, or what isn't selected dimmed as well. */
  showOutlineOnly(isOutlineOnly: boolean): Promise<void>;
  /** The edge begins to move. Each `grow` and `feather` up to `finish` starts from here, not from the one before. */
  begin(): Promise<void>;
  /** Outwards, or inwards for a negative number. */
  grow(pixels: number, isRound: boolean): Promise<void>;
  feather(pixels: number): Promise<void>;
  /** Nothing happens when no change is under way, so whoever leaves may always call it. */
  finish(keeps: boolean): Promise<void>;
  /** Nothing when nothing is selected. */
  read(): Promise<SelectedPart | undefined>;
  /**
   * Puts the selected pixels of a layer on a new one above it, and answers its number. With `cuts` they leave the old
   * one. Fails with `NO_SELECTION`, and `LAYER_LOCKED` when it cuts.
   */
  toNewLayer(layerId: number, cuts: boolean): Promise<number>;
}

export interface SimilarOptions {
  /** Without one, the whole picture counts. */
  readonly layerId?: number | undefined;
  /** The largest difference of a colour channel. */
  readonly tolerance: number;
  readonly growth: number;
  readonly combination: Combination;
}

/** The part of the document that holds all that is selected, with how far each of its pixels is, from 0 to 255. */
export interface SelectedPart extends Rect {
  readonly values: Uint8Array<ArrayBuffer>;
}

/**
 * Moves, turns and scales layers, or what is selected of them. Their own pixels change only at the end, as one step to
 * undo: until then saves and pictures have them as they were. Whatever changes the document meanwhile ends the
 * transform first and keeps it: a step back, a stroke, closing. `warpStateChanged` tells of it.
 */
interface WarpCalls {
  /**
   * Answers the rectangle around all that is going to be moved; nothing when there is no paint. Fails with
   * `LAYER_LOCKED` or `LAYER_HIDDEN`.
   */
  begin(layerIds: readonly number[]): Promise<Rect | undefined>;
  /** Nothing happens when no transform is under way, so whoever leaves may always call it. */
  finish(keeps: boolean): Promise<void>;
}

interface FillCalls {
  /** Until it is closed, `fill` only shows how it would look. */
  openPreview(): Promise<void>;
  closePreview(): Promise<void>;
  /** Pours colour out at a place of the document. Outside the selection, nothing happens. */
  fill(layerId: number, x: number, y: number, options: FillOptions): Promise<void>;
}

export interface FillOptions {
  readonly color: Color;
  /** The largest difference of a colour channel. */
  readonly tolerance: number;
  /** Pixels that the area is grown by, or shrunk. */
  readonly growth: number;
  /** All that is seen makes edges, not only the layer's own paint and, where that is clear, the lines of others. */
  readonly seesAll: boolean;
}

/** Keeps a small picture of the work after each change, in files that are counted on. */
interface PlaybackCalls {
  setFolder(path: string): Promise<void>;
  setEnabled(isEnabled: boolean): Promise<void>;
}

interface ViewCalls {
  /** Ends a stroke that is on its way. */
  stop(): Promise<void>;
  toDocument(x: number, y: number): Promise<readonly [number, number]>;
  /** What the screen shows around a point; the point itself is the pixel in the middle. */
  look(point: Point, reach: number): Promise<Pixels>;
}

interface ViewMoves {
  /** The whole document, upright and as wide as given around a point. */
  (tool: 'view', method: 'show', center: Point, width: number): void;
  /** Takes what lies under a point to another one, scaled and turned around it. */
  (tool: 'view', method: 'move', from: Point, to: Point, factor: number, turn: number): void;
  /** While a panel is open, a tap closes it and leaves no dot. */
  (tool: 'view', method: 'holdTaps', holdsTaps: boolean): void;
  /** The browser may not show what is on the canvas: it is put there once more. */
  (tool: 'view', method: 'renew'): void;
  /** The matrix leads from how all lay when the transform began, so no change adds to the one before. */
  (tool: 'warp', method: 'transform', matrix: Matrix3): void;
}

/** Notices about how the app and the engine start and stop working together, which the desk has no use for. */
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

/** The channel's notices, and what only the engine's own page or the desk's can tell. */
interface EngineEventData extends Omit<EngineNoticeData, SetUpNotice | 'viewportMatrixChanged'> {
  viewportMatrixChanged: ViewportMatrix;
  twoFingerTap: None;
  threeFingerTap: None;
  /**
   * The screen gets a new frame. Where the engine tells the times: points of the pen by the page's clock, frames by the
   * wall's.
   */
  presented: { readonly drawnAt?: number; readonly newestPoint?: number };
  /** The engine was started again, but what was open can't be brought back. */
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
