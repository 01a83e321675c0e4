/*
 * Turns typed calls into the argument maps and number codes of the legacy engine, and checks or
 * fills in what comes back. Most commands simply pass on the engine's answer. Those that create a
 * layer or start a warp get their result from a separate notice instead, so they queue in a shared
 * set of waiters until the handler registered here hands them one. Errors from the engine reach
 * the caller, and a missing notice ends in a time-out.
 */
import * as v from 'valibot';
import { asJsonMap, parseIntLenient } from '../core/json.ts';
import { HostError } from '../core/host/channel.ts';
import {
  layerProperties,
  legacyEngine,
  selectionActions,
  type CachedLayer,
  type FloodFill,
  type LegacyCalls,
  type LegacyNotice,
  type MagicWand,
  type SelectionAction,
  type SelectionMask,
  type SurfaceDiagnostics,
  type TwoPoints,
} from '../core/host/engine/legacy.ts';
import type { Rgb } from '../core/color.ts';
import { withTimeout } from '../core/wait.ts';

const featherStages = { start: 1, adjust: 2, finish: 3 } as const;
const warpStages = { begin: 1, move: 2, end: 3, cancel: -1 } as const;

interface LayerProperties {
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly opacity: number;
  readonly name: string;
}

/**
 * Copies the bytes, so the result doesn't share memory with the engine's reply. A reply of the
 * wrong shape fails.
 */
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

/**
 * Each name is both the key in the engine's answer and the field of the result, so a renamed entry
 * would silently read as false.
 */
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

/**
 * Tolerates gaps: without a usable answer all flags are false, the stage is empty and the numbers
 * are 0. A flag counts only if it is exactly `true`, so 1 or "true" reads as false.
 */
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

/**
 * The engine is given this name when the environment, a selection or a warp starts, and it must
 * match the handler registered below.
 */
const callbackMethod = 'onZenvaEvent';
/**
 * Creating a layer, copying one and copying a selection all wait for this same code, so only their
 * order tells them apart.
 */
const layerCreated = 1;
const warpStarted = 2;

/**
 * One command that still lacks its result. It stays in the set from just before the call until its
 * notice, an error or the time-out.
 */
interface Waiter {
  readonly action: LegacyNotice['action'];
  accept(result: readonly unknown[]): void;
}

/** Notices don't say which command they belong to, but come in the order of the commands. */
const waiters = new Set<Waiter>();

legacyEngine.answer({
  [callbackMethod]: (notice) => {
    const { action, result } = asJsonMap(notice) ?? {};
    if (!Array.isArray(result)) return;
    // A set keeps the order of insertion, so the oldest waiter for this action gets the notice.
    // With `createLayer` and then `copyLayer` pending, the first notice goes to `createLayer`. A
    // notice that nobody waits for is dropped.
    for (const waiter of waiters) {
      if (waiter.action !== action) continue;
      // Removed before it is served, so the next notice goes to the next waiter.
      waiters.delete(waiter);
      waiter.accept(result);
      return;
    }
  },
});

const { call } = legacyEngine;

type CommandWithNotice = 'createLayer' | 'copyLayer' | 'copySelectionRegion' | 'startWarpOnLayers';
type Argument<M extends CommandWithNotice> = Parameters<LegacyCalls[M]>[0];

/** For commands whose result comes as a notice, before or after the engine's answer. */
async function callForNotice<M extends CommandWithNotice>(
  action: LegacyNotice['action'],
  limit: number,
  method: M,
  argument: Argument<M>,
): Promise<readonly unknown[]> {
  let waiter: Waiter | undefined;
  // The waiter is added before the call, since a notice that comes ahead of the engine's answer
  // would otherwise be lost. The promise runs this function at once, so `waiter` is set by the
  // time `finally` needs it.
  const notice = new Promise<readonly unknown[]>((accept) => {
    waiter = { action, accept };
    waiters.add(waiter);
  });
  try {
    await (call as (method: M, argument: Argument<M>) => Promise<unknown>)(method, argument);
    // The limit starts only after the engine has answered; the time of the call itself doesn't
    // count.
    return await withTimeout(
      notice,
      limit,
      () => new DOMException(`${method} 等待引擎通知超时`, 'TimeoutError'),
    );
  } finally {
    // After an error or a time-out the waiter is still in the set, where it would take the notice
    // of the next command with the same action. After a success this does nothing.
    waiters.delete(waiter!);
  }
}

/**
 * The id is the first item of the notice: [7] gives 7, while an empty list, 0 or a negative number
 * throws. Without a notice it fails 5 seconds after the engine's answer.
 */
async function callForLayer<M extends CommandWithNotice>(method: M, argument: Argument<M>): Promise<number> {
  const [layerId] = await callForNotice(layerCreated, 5000, method, argument);
  if (typeof layerId === 'number' && layerId > 0) return layerId;
  throw new HostError('INVALID_LAYER_ID', `${method} 未返回有效图层 id`);
}

/** The commands of `LegacyCalls`, which explains them. Callers get the engine's errors unchanged. */
export const LegacySdkChannel = {
  bootstrapAndroidCanvasEnvironment: (width: number, height: number) =>
    call('bootstrapAndroidCanvasEnvironment', { width, height, callbackMethod }),
  getCanvasSurfaceDiagnostics: async () => readSurfaceDiagnostics(await call('getCanvasSurfaceDiagnostics')),
  prepareForDrawing: () => {
    const message = 'prepareForDrawing 超过 3s 未返回，疑似原生主线程阻塞或未调用 Result';
    // The time-out only ends the wait; the engine may still finish the call later.
    return withTimeout(call('prepareForDrawing'), 3000, () => new DOMException(message, 'TimeoutError'));
  },
  notifyPrepareDone: () => call('notifyPrepareDone', { restartSurface: false }),
  createCachedLayers: async (layers: readonly CachedLayer[]): Promise<readonly number[] | undefined> => {
    // A layer that brings its own `type` keeps it, because the spread comes last.
    const stored = layers.map((layer) => ({ type: 0, ...layer }) as const);
    // Many large pictures take a while on a slow phone.
    const ids: unknown = await call('createCachedLayers', stored, { timeout: 120_000 });
    // Undefined means that the engine sent no list, which is different from an empty one.
    return Array.isArray(ids) ? ids.map((id) => Math.trunc(id as number)) : undefined;
  },
  forceRebindRenderTargetIfNeeded: () => call('forceRebindRenderTargetIfNeeded'),
  destroySDKContext: () => call('destroySDKContext'),
  undo: () => call('undo'),
  redo: () => call('redo'),

  // Real ids are above 0, so -1 stands for no particular layer to put the new one on.
  createLayer: (uponLayerId = -1) => callForLayer('createLayer', { type: 0, upon: uponLayerId }),
  copyLayer: (layerId: number) => callForLayer('copyLayer', layerId),
  clearLayer: (layerId: number) => call('clearLayer', layerId),
  // Asks for no undo step, so choosing a layer doesn't come between the user's strokes.
  switchToLayer: (layerId: number) => call('switchToLayer', { lid: layerId, addHistory: false }),
  moveLayersPosition: (layerIds: readonly number[], uponLayerId: number) =>
    call('moveLayersPosition', { lids: layerIds, upon: uponLayerId }),
  // `P` ties the value to the property: 'opacity' takes a number and 'isHidden' a boolean.
  setLayerProperty: <P extends keyof LayerProperties>(
    layerId: number,
    property: P,
    value: LayerProperties[P],
    isEnded = true,
  ) => {
    // The name becomes the engine's number here. That loses the link between property and value
    // for the compiler, hence the cast below.
    const change = { property: layerProperties[property], value, layerId, isEnded };
    return call('setLayerProperty', change as Parameters<LegacyCalls['setLayerProperty']>[0]);
  },
  setBackgroundLayerColor: (color: Rgb, isEnded: boolean, addHistory: boolean) =>
    call('setBackgroundLayerColor', { color, isEnded, addHistory }),
  setBackgroundLayerHidden: (hidden: boolean, addHistory: boolean) =>
    call('setBackgroundLayerHidden', { hidden, addHistory }),

  startSelectionRegion: () => call('startSelectionRegion', callbackMethod),
  clearSelectionRegion: (layerIds: readonly number[]) => call('clearSelectionRegion', layerIds),
  setSelectionAntLineOnly: (isOutlineOnly: boolean) => call('setSelectionAntLineOnly', isOutlineOnly),
  rectangleSelectionRegion: (points: TwoPoints, action: SelectionAction) =>
    call('rectangleSelectionRegion', { ...points, action: selectionActions[action] }),
  ovalSelectionRegion: (points: TwoPoints, action: SelectionAction) =>
    call('ovalSelectionRegion', { ...points, action: selectionActions[action] }),
  // The fixed action comes after the mask's own fields, so it wins over one in the mask.
  lassoSelectionRegion: (mask: SelectionMask) => call('lassoSelectionRegion', { ...mask, action: 0 }),
  magicSelectionRegion: (posX: number, posY: number, action: SelectionAction, wand: MagicWand) =>
    call('magicSelectionRegion', { posX, posY, ...wand, action: selectionActions[action] }),
  startSelectionRegionExtending: () => call('startSelectionRegionExtending'),
  extendSelectionRegion: (pixels: number, type: number, isEnded: boolean) =>
    call('extendSelectionRegion', { pixels, type, isEnded }),
  stopSelectionRegionExtending: (isKept: boolean) => call('stopSelectionRegionExtending', isKept),
  featherSelectionRegion: (layerIds: readonly number[], stage: keyof typeof featherStages, pixels: number) =>
    call('featherSelectionRegion', { layers: layerIds, stage: featherStages[stage], pixels }),
  copySelectionRegion: (layerId: number, copy: boolean) =>
    callForLayer('copySelectionRegion', { layers: [layerId], copy }),
  // No selected part gives undefined; a part with missing or wrong fields fails.
  readSelectionRegion: async () =>
    v.parse(v.nullish(selectedPart), await call('readSelectionRegion')) ?? undefined,

  /** Resolves to the rectangle around the paint: left, top, width and height. Some engines don't report it. */
  startWarpOnLayers: async (layerIds: readonly number[]): Promise<readonly number[] | undefined> => {
    const warp = { lids: layerIds, callback: callbackMethod } as const;
    try {
      // Waits just 900 ms, because an engine that doesn't report bounds would hold up every warp
      // for that long.
      return v.parse(v.array(v.number()), await callForNotice(warpStarted, 900, 'startWarpOnLayers', warp));
    } catch (error) {
      // Time-outs are DOMExceptions, and the warp has been accepted by then, so only the bounds
      // are unknown. An error from the engine or a malformed notice still fails.
      if (error instanceof DOMException) return undefined;
      throw error;
    }
  },
  // The matrix holds the whole transform since the start, not the change since the last call.
  warpOnLayers: (layerIds: readonly number[], matrix: readonly number[], stage: keyof typeof warpStages) =>
    call('warpOnLayers', { lids: layerIds, matrix, stage: warpStages[stage] }),
  stopWarpOnLayers: (layerIds: readonly number[], isKept: boolean) =>
    call('stopWarpOnLayers', { lids: layerIds, apply: isKept }),

  openFloodfillPreview: () => call('openFloodfillPreview'),
  closeFloodfillPreview: () => call('closeFloodfillPreview'),
  // `x` and `y` are places in the view, not in the document.
  floodfillAtPoint: (x: number, y: number, color: Rgb, fill: FloodFill) =>
    call('floodfillAtPoint', { x, y, ...fill, color }),
};

/** Whether a call has failed because the engine had already closed the document. */
export function isEngineReleasedError(error: unknown): boolean {
  // The word may be in the code or the message, in any case: a code such as "ENGINE_RELEASED" is
  // enough. Errors of other classes, time-outs among them, give false.
  return error instanceof HostError && /released/i.test(`${error.code} ${error.message}`);
}
