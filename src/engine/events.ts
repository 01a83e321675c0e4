import * as v from 'valibot';
import { asJsonMap, toByteList } from '../core/json.ts';
import { flag, integer, jsonMap, requiredInteger, text } from '../data/schema.ts';
import { parseLayerPixelReadout } from './layerReplies.ts';

const nothing = v.object({});
const number = v.nullish(v.number());
const layerId = { layerId: integer };
const steps = v.pipe(
  integer,
  v.transform((count) => Math.max(0, count)),
);
/** `source` is "colorDrop" for fills. */
const stroke = v.object({ ...layerId, source: text });

/** All that the engine tells of, with what it tells. A layer id of 0 stands for none. */
const eventData = {
  nativeViewCreated: nothing,
  sdkContextCreated: nothing,
  renderTargetBound: nothing,
  renderReady: nothing,
  drawReady: nothing,
  viewportMatrixChanged: v.object({
    /** 4 × 4, column by column, from document pixels to device pixels of the render bound. */
    matrix: v.nullish(v.array(v.number()), []),
    pixelScale: v.nullish(v.number(), 1),
    renderBoundWidth: v.nullish(v.number(), 0),
    renderBoundHeight: v.nullish(v.number(), 0),
    viewWidth: v.nullish(v.number(), 0),
    viewHeight: v.nullish(v.number(), 0),
  }),
  undoRedoChanged: v.object({ undoSize: steps, redoSize: steps }),
  canvasTapped: nothing,
  eyedropperGestureChanged: v.object({
    phase: text,
    x: number,
    y: number,
    documentX: number,
    documentY: number,
    documentWidth: number,
    documentHeight: number,
  }),
  layerChanged: nothing,
  strokeStarted: stroke,
  strokeEnded: stroke,
  strokeCancelled: stroke,
  layerCreated: v.object({ ...layerId, name: text, uponLayerId: integer, isLayerGroup: flag }),
  layerImageReady: v.pipe(
    jsonMap,
    v.transform((data) => ({
      layerId: v.parse(integer, data.layerId),
      /** Only in answer to a request, and when the layer isn't empty. */
      pixels: parseLayerPixelReadout(data),
    })),
  ),
  layerCleared: v.object(layerId),
  layerDeleted: v.object(layerId),
  /** The target now lies directly below; 0 or less means the bottom. */
  layerMoved: v.object({ ...layerId, targetBelowLayerId: v.nullish(requiredInteger) }),
  layerSelected: v.object(layerId),
  layerHiddenChanged: v.object({ ...layerId, hidden: flag }),
  layerAlphaChanged: v.object({ ...layerId, alpha: v.nullish(v.number(), 1) }),
  layerBlendChanged: v.object({ ...layerId, blendType: integer }),
  layerNameChanged: v.object({ ...layerId, name: text }),
  layerLockChanged: v.object({ ...layerId, locked: flag }),
  layerEditBlocked: v.object({ ...layerId, reason: v.nullish(v.string(), 'locked') }),
  layerAlphaLockChanged: v.object({ ...layerId, alphaLocked: flag }),
  layerClipMaskChanged: v.object({ ...layerId, clipMask: flag }),
  /** What is missing stays as it was. */
  backgroundLayerChanged: v.object({ r: number, g: number, b: number, isHidden: v.nullish(v.boolean()) }),
  transformStateChanged: v.object({ nativeTwoFingerActive: flag }),
  selectionChanged: v.object({ hasSelection: flag }),
  warpStateChanged: v.object({
    open: flag,
    layerIds: v.nullish(v.array(requiredInteger), []),
    /** Left, top, width and height in document pixels. */
    bounds: v.nullish(v.array(v.number()), []),
    nativeInteraction: flag,
  }),
  stylusHover: nothing,
  brushPreviewReady: v.object({
    brushId: v.nullish(v.union([v.string(), v.number()])),
    previewPNG: v.pipe(v.optional(v.unknown(), null), v.transform(toByteList)),
  }),
  compositionFrameReady: v.object({ queuedFrames: v.nullish(requiredInteger) }),
  renderInvalidated: nothing,
  destroyed: nothing,
  error: v.object({ code: text }),
  unknown: jsonMap,
};

type EngineEventType = keyof typeof eventData;

type EngineEventData<T extends EngineEventType> = Readonly<v.InferOutput<(typeof eventData)[T]>>;

export type EngineEvent = {
  readonly [T in EngineEventType]: {
    readonly type: T;
    /** Events without one concern every view. */
    readonly viewId: number | undefined;
    /** Milliseconds since the epoch, when it was sent. */
    readonly timestamp: number;
    readonly data: EngineEventData<T>;
  };
}[EngineEventType];

const envelope = v.object({
  type: v.nullish(v.string(), 'unknown'),
  viewId: v.nullish(requiredInteger),
  timestamp: v.nullish(requiredInteger),
  data: v.optional(v.unknown()),
});

/** What nobody knows here becomes an `unknown` event; values of the wrong type fail. */
export function parseEngineEvent(raw: unknown): EngineEvent {
  if (!asJsonMap(raw)) return { type: 'unknown', viewId: undefined, timestamp: Date.now(), data: { raw } };
  const { type: name, viewId, timestamp, data } = v.parse(envelope, raw);
  const type = Object.hasOwn(eventData, name) ? (name as EngineEventType) : 'unknown';
  return {
    type,
    viewId: viewId ?? undefined,
    timestamp: timestamp ?? Date.now(),
    data: v.parse(eventData[type], asJsonMap(data) ?? {}),
  } as EngineEvent;
}
