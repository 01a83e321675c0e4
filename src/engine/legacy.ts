import * as v from 'valibot';
import { asJsonMap, parseIntLenient } from '../core/json.ts';
import { app, HostError, inTime } from '../core/host/channel.ts';

/** A stored layer, as the engine puts it in place. */
export interface CachedLayer {
  readonly name: string;
  /** Opacity from 0 to 1. */
  readonly alpha: number;
  readonly blendMode: number;
  /** From the left, and from the lower edge of the document. */
  readonly offsetX: number;
  readonly offsetY: number;
  /** Absolute; without one the layer is empty. */
  readonly imgPath?: string;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly isAlphaLocked: boolean;
  readonly isClipmask: boolean;
}

interface LayerProperties {
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly opacity: number;
  readonly name: string;
}
const propertyCodes = { isHidden: 1, isLocked: 2, opacity: 4, name: 11 } as const;

interface TwoPoints {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
}

interface SelectionShape {
  /** PNG. */
  readonly image: Uint8Array<ArrayBuffer>;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

interface MagicWand {
  readonly tolerance: number;
  readonly edge: number;
  /** -1 for the one that is drawn on. */
  readonly layerId: number;
  /** Looks at all layers together. */
  readonly cross: boolean;
}

interface FloodFill {
  readonly tolerance: number;
  /** Pixels by which the filled area grows. */
  readonly extension: number;
  /** The layer; -1 for the one that is drawn on. */
  readonly lid: number;
  /** Looks at all layers together. */
  readonly cross: boolean;
}

/** How a shape changes the selection. */
export type SelectionAction = keyof typeof selectionActions;
const selectionActions = { replace: 0, add: 1, subtract: 2, invert: 3 } as const;
const featherStages = { start: 1, adjust: 2, finish: 3 } as const;
const warpStages = { begin: 1, move: 2, end: 3, cancel: -1 } as const;

export type Rgb = readonly [red: number, green: number, blue: number];

const selectedPart = v.object({
  left: v.number(),
  top: v.number(),
  width: v.number(),
  height: v.number(),
  values: v.pipe(
    v.instance(Uint8Array),
    v.transform((values) => new Uint8Array(values)),
  ),
});

const flags = [
  'didCreateSDKContext',
  'onReadyEnvironment',
  'renderTargetReady',
  'pipelineReady',
  'didPrepareForDrawing',
  'hasDrawableLayer',
  'brushSyncedForDrawing',
  'isEngineDrawReady',
  'surfaceValid',
  'attachedToWindow',
  'renderBindingTerminalFailure',
] as const;

/** How far the engine has come in making a canvas ready to draw on. */
export type SurfaceDiagnostics = Readonly<Record<(typeof flags)[number], boolean>> & {
  readonly pipelineStage: string;
  readonly activeDrawableLayerId: number;
  readonly width: number;
  readonly height: number;
};

function readSurfaceDiagnostics(answer: unknown): SurfaceDiagnostics {
  const map = asJsonMap(answer) ?? {};
  const isSet = Object.fromEntries(flags.map((flag) => [flag, map[flag] === true]));
  return {
    ...(isSet as Record<(typeof flags)[number], boolean>),
    pipelineStage: typeof map.pipelineStage === 'string' ? map.pipelineStage : '',
    activeDrawableLayerId: parseIntLenient(map.activeDrawableLayerId) ?? 0,
    width: parseIntLenient(map.width) ?? 0,
    height: parseIntLenient(map.height) ?? 0,
  };
}

const callbackMethod = 'onZenvaEvent';
const layerCreated = 1;
const warpStarted = 2;

const channel = app.channel<
  Record<string, (argument: unknown) => unknown>,
  { [callbackMethod]: (notice: unknown) => void }
>('art.zenva.canvas/pelnix');

interface Waiter {
  readonly action: number;
  accept(result: readonly unknown[]): void;
}

/** In the order of the commands, which is also that of the notices: these don't say what they answer. */
const waiters = new Set<Waiter>();

channel.answer({
  [callbackMethod]: (notice) => {
    const { action, result } = asJsonMap(notice) ?? {};
    if (!Array.isArray(result)) return;
    for (const waiter of waiters) {
      if (waiter.action !== action) continue;
      waiters.delete(waiter);
      waiter.accept(result);
      return;
    }
  },
});

const ask = (method: string, argument?: unknown) => channel.call(method, argument);

/** For commands that answer nothing. */
async function send(method: string, argument?: unknown): Promise<void> {
  await ask(method, argument);
}

/** For commands whose result comes as a notice, before the engine's answer or some time after it. */
async function sendForNotice(
  action: number,
  limit: number,
  method: string,
  argument: unknown,
): Promise<readonly unknown[]> {
  let waiter: Waiter | undefined;
  const notice = new Promise<readonly unknown[]>((accept) => {
    waiter = { action, accept };
    waiters.add(waiter);
  });
  try {
    await send(method, argument);
    return await inTime(notice, limit, () => new DOMException(`${method} 等待引擎通知超时`, 'TimeoutError'));
  } finally {
    waiters.delete(waiter!);
  }
}

async function sendForLayer(method: string, argument: unknown): Promise<number> {
  const [layerId] = await sendForNotice(layerCreated, 5000, method, argument);
  if (typeof layerId === 'number' && layerId > 0) return layerId;
  throw new HostError('INVALID_LAYER_ID', `${method} 未返回有效图层 id`);
}

/**
 * The engine's commands that need no view. Failures reach the caller as they are. Layers have the same ids as
 * elsewhere, and places are in document pixels unless it says otherwise.
 */
export const LegacySdkChannel = {
  /** Opens a document of this size. */
  bootstrapAndroidCanvasEnvironment: (width: number, height: number) =>
    send('bootstrapAndroidCanvasEnvironment', { width, height, callbackMethod }),
  getCanvasSurfaceDiagnostics: async () => readSurfaceDiagnostics(await ask('getCanvasSurfaceDiagnostics')),
  prepareForDrawing: () => {
    const message = 'prepareForDrawing 超过 3s 未返回，疑似原生主线程阻塞或未调用 Result';
    return inTime(send('prepareForDrawing'), 3000, () => new DOMException(message, 'TimeoutError'));
  },
  /** All layers are in place: people may draw. */
  notifyPrepareDone: () => send('notifyPrepareDone', { restartSurface: false }),
  /** Adds layers on top, the bottom one first, and answers their ids in the same order. */
  createCachedLayers: async (layers: readonly CachedLayer[]): Promise<readonly number[] | undefined> => {
    const stored = layers.map((layer) => ({ type: 0, ...layer }));
    // Many large pictures take their time on a slow phone.
    const ids = await channel.call('createCachedLayers', stored, { timeout: 120_000 });
    return Array.isArray(ids) ? ids.map((id) => Math.trunc(id as number)) : undefined;
  },
  forceRebindRenderTargetIfNeeded: () => send('forceRebindRenderTargetIfNeeded'),
  /** Closes the document. */
  destroySDKContext: () => send('destroySDKContext'),
  undo: () => send('undo'),
  redo: () => send('redo'),

  /** Makes an empty layer above another one, or on top, and answers its id. */
  createLayer: (uponLayerId = -1) => sendForLayer('createLayer', { type: 0, upon: uponLayerId }),
  /** Places a copy above its layer, and answers the copy's id. */
  copyLayer: (layerId: number) => sendForLayer('copyLayer', layerId),
  clearLayer: (layerId: number) => send('clearLayer', layerId),
  switchToLayer: (layerId: number) => send('switchToLayer', { lid: layerId, addHistory: false }),
  /** Places layers directly above another one. */
  moveLayersPosition: (layerIds: readonly number[], uponLayerId: number) =>
    send('moveLayersPosition', { lids: layerIds, upon: uponLayerId }),
  /** With `isEnded` false a value only shows, until the last one of the row is kept. */
  setLayerProperty: <P extends keyof LayerProperties>(
    layerId: number,
    property: P,
    value: LayerProperties[P],
    isEnded = true,
  ) => send('setLayerProperty', { property: propertyCodes[property], value, layerId, isEnded }),
  setBackgroundLayerColor: (color: Rgb, isEnded: boolean, addHistory: boolean) =>
    send('setBackgroundLayerColor', { color, isEnded, addHistory }),
  setBackgroundLayerHidden: (hidden: boolean, addHistory: boolean) =>
    send('setBackgroundLayerHidden', { hidden, addHistory }),

  /** From now on strokes stay inside the selection. */
  startSelectionRegion: () => send('startSelectionRegion', callbackMethod),
  clearSelectionRegion: (layerIds: readonly number[]) => send('clearSelectionRegion', layerIds),
  /** Shows the selection's outline alone, without darkening the rest. */
  setSelectionAntLineOnly: (isOutlineOnly: boolean) => send('setSelectionAntLineOnly', isOutlineOnly),
  /** Between two corners. */
  rectangleSelectionRegion: (points: TwoPoints, action: SelectionAction) =>
    send('rectangleSelectionRegion', { ...points, action: selectionActions[action] }),
  /** From the centre to a corner of the box around it. */
  ovalSelectionRegion: (points: TwoPoints, action: SelectionAction) =>
    send('ovalSelectionRegion', { ...points, action: selectionActions[action] }),
  /** Selects what a PNG covers. */
  lassoSelectionRegion: (mask: SelectionShape, action: SelectionAction) =>
    send('lassoSelectionRegion', { ...mask, action: selectionActions[action] }),
  /** Selects what looks like the place, which is in logical pixels of the view. */
  magicSelectionRegion: (posX: number, posY: number, action: SelectionAction, wand: MagicWand) =>
    send('magicSelectionRegion', { posX, posY, ...wand, action: selectionActions[action] }),
  startSelectionRegionExtending: () => send('startSelectionRegionExtending'),
  /** Grows the selection as it was at the start, or shrinks it; type 0 keeps corners square. */
  extendSelectionRegion: (pixels: number, type: number, isEnded: boolean) =>
    send('extendSelectionRegion', { pixels, type, isEnded }),
  stopSelectionRegionExtending: (isKept: boolean) => send('stopSelectionRegionExtending', isKept),
  /** To finish with 0 pixels means to leave the selection as it was. */
  featherSelectionRegion: (layerIds: readonly number[], stage: keyof typeof featherStages, pixels: number) =>
    send('featherSelectionRegion', { layers: layerIds, stage: featherStages[stage], pixels }),
  /** Makes a layer of the selected part of another one, and answers its id. Without `copy` the part is taken away. */
  copySelectionRegion: (layerId: number, copy: boolean) =>
    sendForLayer('copySelectionRegion', { layers: [layerId], copy }),
  /**
   * What is selected, as the area around it and how far each pixel in there is, from 0 to 255. The engine answers it
   * when asked, for the mask of a large canvas is large and changes with every move of a slider.
   */
  readSelectionRegion: async () =>
    v.parse(v.nullish(selectedPart), await ask('readSelectionRegion')) ?? undefined,

  /** Answers where the layers' paint lies, if the engine tells: left, top, width and height. */
  startWarpOnLayers: async (layerIds: readonly number[]): Promise<readonly number[] | undefined> => {
    const warp = { lids: layerIds, callback: callbackMethod };
    try {
      return v.parse(v.array(v.number()), await sendForNotice(warpStarted, 900, 'startWarpOnLayers', warp));
    } catch (error) {
      if (error instanceof DOMException) return undefined;
      throw error;
    }
  },
  /** The matrix has 4 × 4 numbers, column by column, and leads from the place at the start to the new one. */
  warpOnLayers: (layerIds: readonly number[], matrix: readonly number[], stage: keyof typeof warpStages) =>
    send('warpOnLayers', { lids: layerIds, matrix, stage: warpStages[stage] }),
  stopWarpOnLayers: (layerIds: readonly number[], isKept: boolean) =>
    send('stopWarpOnLayers', { lids: layerIds, apply: isKept }),

  openFloodfillPreview: () => send('openFloodfillPreview'),
  closeFloodfillPreview: () => send('closeFloodfillPreview'),
  /** The place is in logical pixels of the view. While a preview is open, a fill replaces the last one. */
  floodfillAtPoint: (x: number, y: number, color: Rgb, fill: FloodFill) =>
    send('floodfillAtPoint', { x, y, ...fill, color }),
};

/** What is called while a canvas closes may reach an engine that has already let go of it. */
export function isEngineReleasedError(error: unknown): boolean {
  return error instanceof HostError && /released/i.test(`${error.code} ${error.message}`);
}
