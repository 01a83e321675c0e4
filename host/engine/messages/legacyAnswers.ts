import * as v from 'valibot';
import { engineError } from '../../../src/core/host/engine/errors.ts';
import type { LayerFile } from '../../../src/core/drawing/engine.ts';
import { clamp } from '../../../src/core/pixels/geometry.ts';
import type { Matrix3 } from '../../../src/core/pixels/matrix.ts';
import { layerProperties, type LegacyCalls } from '../../../src/core/host/engine/legacy.ts';
import type { LayerImage } from '../../../src/core/host/engine/plugin.ts';
import type { AppLink } from './appLink.ts';
import { chooseBrush, observeBrush, resolveImagePath, systemBrushes } from './brushMessages.ts';
import {
  anyLayerId,
  brushSettings,
  bytes,
  color,
  combination,
  flag,
  imageName,
  integer,
  layerId,
  layerIds,
  real,
  recordingOf,
  size,
  takes,
  type Answers,
} from './reading.ts';

const layerFile = v.pipe(
  v.object({
    name: v.string(),
    alpha: v.optional(real, 1),
    blendMode: v.optional(integer, 0),
    offsetX: v.optional(integer, 0),
    offsetY: v.optional(integer, 0),
    imgPath: v.optional(v.string()),
    isHidden: flag,
    isLocked: flag,
    isAlphaLocked: flag,
    isClipmask: flag,
  }),
  v.transform(({ alpha, blendMode, imgPath, isClipmask, ...rest }): LayerFile => ({
    ...rest,
    opacity: clamp(alpha, 0, 1),
    blend: blendMode,
    isClipped: isClipmask,
    ...(imgPath && { path: imgPath }),
  })),
);

const twoPoints = v.object({ x1: integer, y1: integer, x2: integer, y2: integer, action: combination });
const lids = v.object({ lids: layerIds });
/** 4 × 4, column by column. Drops the third row and column, which are for depth. */
const matrix = v.pipe(
  v.array(real),
  v.length(16),
  v.transform((m) => [0, 4, 12, 1, 5, 13, 3, 7, 15].map((place) => m[place]) as unknown as Matrix3),
);

export function legacyAnswers(link: AppLink): Answers<LegacyCalls> {
  const { engine } = link;
  const { document, layers, brush, selection, warp, fill, view } = engine.tools;
  /** Callers get the new layer's id from a notice. */
  const made = async (id: Promise<number>) => link.sendResult({ action: 1, result: [await id] });
  return {
    bootstrapAndroidCanvasEnvironment: takes(size, async ({ width, height }) => {
      await document.create(width, height);
      link.document = { width, height };
      link.isLoading = true;
      link.hasFailed = link.isPrepared = false;
      link.notify({ type: 'sdkContextCreated', data: {} });
      link.bind();
      return {};
    }),
    getCanvasSurfaceDiagnostics: () => surfaceDiagnostics(link),
    prepareForDrawing: () => {
      if (!link.document) throw engineError('PREPARE_NOT_READY', 'No document is open');
      link.isPrepared = true;
    },
    notifyPrepareDone: async () => {
      await document.start();
      link.isLoading = false;
      link.isPrepared = true;
      link.bind();
    },
    createCachedLayers: takes(v.array(layerFile), async (files) => {
      if (!link.document) throw engineError('RENDER_NOT_READY', 'No document is open');
      link.hasFailed = false;
      try {
        return await document.load(files);
      } catch (error) {
        link.hasFailed = true;
        link.notify({ type: 'error', data: { code: 'DOCUMENT_RESTORE_FAILED' } });
        throw error;
      }
    }),
    combineCachedGroupContents: () => undefined,
    purgeOrphanDrawableLayers: takes(v.array(integer), (ids) => layers.keepLayers(ids)),
    forceRebindRenderTargetIfNeeded: () => link.bind(),
    forceHybridCompositePresent: () => engine.tell('view', 'renew'),
    destroySDKContext: async () => {
      link.forgetDocument();
      link.notify({ type: 'renderInvalidated', data: {} });
      await document.close();
    },
    getWorkImage: takes(size, async ({ width, height }) => ({
      image: await document.workImage(width, height),
    })),
    createLayer: takes(v.object({ upon: anyLayerId }), ({ upon }) => made(layers.createLayer(upon))),
    createLayerWithImage: takes(v.object({ image: bytes, upon: anyLayerId }), ({ image, upon }) =>
      made(layers.createLayerWithImage(image, upon)),
    ),
    copyLayer: takes(layerId, (id) => made(layers.copyLayer(id))),
    clearLayer: takes(layerId, (id) => layers.clearLayer(id)),
    deleteLayers: takes(layerIds, (ids) => layers.deleteLayers(ids)),
    mergeLayer: takes(v.object({ srcLayerId: layerId, targetLayerId: layerId }), async (argument) => {
      await layers.mergeLayerDown(argument.srcLayerId, argument.targetLayerId);
    }),
    switchToLayer: takes(v.object({ lid: layerId }), ({ lid }) => layers.switchToLayer(lid)),
    moveLayersPosition: takes(v.object({ ...lids.entries, upon: anyLayerId }), (argument) =>
      layers.moveLayers(argument.lids, argument.upon),
    ),
    setLayerProperty: takes(layerProperty, (change) => {
      switch (change.property) {
        case layerProperties.isHidden:
          return layers.setLayerHidden(change.layerId, change.value);
        case layerProperties.isLocked:
          return layers.setLayerLocked(change.layerId, change.value);
        case layerProperties.opacity:
          return layers.setLayerOpacity(change.layerId, change.value, recordingOf(change.isEnded, true));
        case layerProperties.name:
          return layers.setLayerName(change.layerId, change.value);
        case unusedProperty:
          return undefined;
      }
    }),
    setBackgroundLayerColor: takes(
      v.object({ color, isEnded: v.optional(v.boolean(), true), addHistory: flag }),
      (argument) =>
        layers.setBackground({ color: argument.color }, recordingOf(argument.isEnded, argument.addHistory)),
    ),
    setBackgroundLayerHidden: takes(
      v.object({ hidden: v.boolean(), addHistory: flag }),
      ({ hidden, addHistory }) => layers.setBackground({ isHidden: hidden }, recordingOf(true, addHistory)),
    ),
    getImageOnLayer: takes(layerId, (id) => {
      const send = (image?: LayerImage) =>
        link.notify({ type: 'layerImageReady', data: image ?? { layerId: id } });
      // If the layer was deleted meanwhile, there is nothing to send.
      document.layerImage(id).then(send, () => undefined);
    }),
    undo: () => document.undo(),
    redo: () => document.redo(),
    syncBrushProperties: takes(brushSettings, (settings) => {
      if (!link.isBound)
        throw engineError('NOT_READY', 'Nothing can be drawn on yet', surfaceDiagnostics(link));
      return chooseBrush(link, settings);
    }),
    setBrushDrawColor: takes(color, (value) => brush.setColor(value)),
    brushImagePathForName: takes(imageName, ({ name, type }) => resolveImagePath(name, type)),
    observeBrushPreviewImage: observeBrush(link),
    getSystemBrushes: () => systemBrushes,
    startSelectionRegion: () => selection.setEnabled(true),
    stopSelectionRegion: () => selection.setEnabled(false),
    clearSelectionRegion: () => selection.clear(),
    setSelectionAntLineOnly: takes(v.boolean(), (isLineOnly) => selection.showOutlineOnly(isLineOnly)),
    rectangleSelectionRegion: takes(twoPoints, ({ x1, y1, x2, y2, action }) =>
      selection.selectRectangle(rectBetween(x1, y1, x2, y2), action),
    ),
    ovalSelectionRegion: takes(twoPoints, ({ x1, y1, x2, y2, action }) =>
      selection.selectEllipse(rectBetween(2 * x1 - x2, 2 * y1 - y2, x2, y2), action),
    ),
    lassoSelectionRegion: takes(
      v.object({ image: bytes, x: integer, y: integer, action: combination }),
      (argument) => selection.selectShape(argument.image, argument.x, argument.y, argument.action),
    ),
    magicSelectionRegion: takes(
      v.object({
        tolerance: integer,
        edge: v.optional(integer, 0),
        posX: real,
        posY: real,
        action: combination,
        layerId: anyLayerId,
        cross: flag,
      }),
      async ({ posX, posY, tolerance, edge, action, cross, ...given }) => {
        const [x, y] = await view.toDocument(posX, posY);
        const id = cross ? undefined : (given.layerId ?? link.activeId);
        await selection.selectSimilar(x, y, { layerId: id, tolerance, growth: edge, combination: action });
      },
    ),
    startSelectionRegionExtending: () => selection.begin(),
    extendSelectionRegion: takes(
      v.object({ pixels: integer, type: v.optional(integer, 0) }),
      ({ pixels, type }) => selection.grow(clamp(pixels, -20, 20), type !== 0),
    ),
    stopSelectionRegionExtending: takes(v.boolean(), (keeps) => selection.finish(keeps)),
    featherSelectionRegion: takes(
      v.object({ stage: v.picklist([1, 2, 3]), pixels: integer }),
      async ({ stage, pixels }) => {
        if (stage === 1) await selection.begin();
        else await selection.feather(clamp(pixels, 0, 64));
        if (stage === 3) await selection.finish(pixels > 0);
      },
    ),
    copySelectionRegion: takes(
      v.object({ layers: layerIds, copy: v.optional(v.boolean(), true) }),
      (argument) => made(selection.toNewLayer(argument.layers[0] ?? link.activeId, !argument.copy)),
    ),
    readSelectionRegion: () => selection.read(),
    startWarpOnLayers: takes(lids, async (argument) => {
      const bounds = await warp.begin(argument.lids);
      // The caller waits for this notice, even if there is no paint.
      const result = bounds ? [bounds.left, bounds.top, bounds.width, bounds.height] : [];
      link.sendResult({ action: 2, result });
    }),
    warpOnLayers: takes(v.object({ matrix }), (argument) => warp.transform(argument.matrix)),
    stopWarpOnLayers: takes(v.object({ apply: v.boolean() }), ({ apply }) => warp.finish(apply)),
    openFloodfillPreview: () => fill.openPreview(),
    closeFloodfillPreview: () => fill.closePreview(),
    floodfillAtPoint: takes(
      v.object({
        x: real,
        y: real,
        tolerance: integer,
        extension: v.optional(integer, 0),
        color,
        lid: anyLayerId,
        cross: flag,
      }),
      async ({ x, y, tolerance, extension, lid, cross, ...given }) => {
        const options = { color: given.color, tolerance, growth: extension, seesAll: cross };
        await fill.fill(lid ?? link.activeId, ...(await view.toDocument(x, y)), options);
      },
    ),
  };
}

/** Some versions of the app send this for every layer. It is always 0. */
const unusedProperty = 6;
const change = { layerId, isEnded: v.optional(v.boolean(), true) };
const layerProperty = v.variant('property', [
  v.object({ ...change, property: v.literal(layerProperties.isHidden), value: v.boolean() }),
  v.object({ ...change, property: v.literal(layerProperties.isLocked), value: v.boolean() }),
  v.object({ ...change, property: v.literal(layerProperties.opacity), value: real }),
  v.object({ ...change, property: v.literal(layerProperties.name), value: v.string() }),
  v.object({ ...change, property: v.literal(unusedProperty), value: v.unknown() }),
]);

function rectBetween(x1: number, y1: number, x2: number, y2: number) {
  return {
    left: Math.min(x1, x2),
    top: Math.min(y1, y2),
    width: Math.abs(x2 - x1),
    height: Math.abs(y2 - y1),
  };
}

function surfaceDiagnostics(link: AppLink) {
  const { document, isBound, isPrepared, isLoading, activeId, hasBrush, viewId } = link;
  const hasLayer = activeId > 0;
  return {
    didCreateSDKContext: document !== undefined,
    onReadyEnvironment: isBound,
    renderTargetReady: isBound,
    pipelineReady: isBound,
    pipelineStage: isPrepared ? 'prepared' : 'bind_ready',
    didPrepareForDrawing: isPrepared,
    hasDrawableLayer: hasLayer,
    activeDrawableLayerId: activeId,
    brushSyncedForDrawing: hasBrush && isBound,
    isEngineDrawReady: isBound && isPrepared && !isLoading && hasLayer && hasBrush,
    surfaceValid: viewId !== undefined,
    attachedToWindow: viewId !== undefined,
    renderBindingTerminalFailure: false,
    didCallNativeSurfaceCreate: viewId !== undefined,
    width: document?.width ?? 0,
    height: document?.height ?? 0,
    surfaceRestartCount: 0,
  };
}
