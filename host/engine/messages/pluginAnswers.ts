/*
 * Builds the table of handlers that answers the app's plugin calls, passing the work to the
 * engine's document, layer, brush and playback tools. Handlers wrapped in `takes` see only
 * arguments that a schema has already checked and converted. Requests that concern the view go
 * through `engine.tell` instead of a tool. In the other direction, `snapshotMessage` turns the
 * engine's layer stack into the form that messages use, with the order reversed and colours and
 * offsets converted.
 */
import * as v from 'valibot';
import { engineError } from '../../../src/core/host/engine/errors.ts';
import type { Snapshot } from '../../../src/core/drawing/engine.ts';
import type { PluginCalls } from '../../../src/core/host/engine/plugin.ts';
import type { AppLink } from './appLink.ts';
import { chooseBrush, observeBrush, resolveImagePath } from './brushMessages.ts';
import {
  anyLayerId,
  brushSettings,
  bytes,
  color,
  imageName,
  layerId,
  layerIds,
  recordingOf,
  size,
  takes,
  type Answers,
} from './reading.ts';

/**
 * The target reuses the checks of `size`, so each side is cut to a whole number from 1 to 8192.
 */
const enhancement = v.object({
  imageBytes: bytes,
  targetWidth: size.entries.width,
  targetHeight: size.entries.height,
  mode: v.picklist(['preferModel', 'lanczosInterpolation', 'bicubicInterpolation', 'nearestInterpolation']),
});

/**
 * The engine and its tools are taken from the link once, while `viewId`, `isLoading` and
 * `document` are read again at each call, so the answers follow later changes of the link.
 */
export function pluginAnswers(link: AppLink): Answers<PluginCalls> {
  const { engine } = link;
  const { document, layers, brush, playback } = engine.tools;
  return {
    // Without a view the id is left out entirely, since spreading `false` adds nothing. The
    // comparison with `undefined` keeps a view id of 0.
    getDiagnostics: () => ({
      ...(link.viewId !== undefined && { activeViewId: link.viewId }),
      drawReady: link.isBound,
      documentRestoreFailed: link.hasFailed,
      layerBootstrapInProgress: link.isLoading,
    }),
    // Because the handler is async, the error below reaches the caller as a rejected promise.
    getLayerStackSnapshot: async () => {
      // The app would treat missing layers as deleted.
      if (link.isLoading)
        throw engineError('LAYER_BOOTSTRAP_IN_PROGRESS', 'Layers are still being put in place');
      // The height is read after the snapshot has arrived, and counts as 0 if the link has no
      // document.
      return snapshotMessage(await document.snapshot(), link.document?.height ?? 0);
    },
    getImageOnLayer: takes(v.object({ layerId }), (argument) => document.layerImage(argument.layerId)),
    getWorkImage: takes(size, ({ width, height }) => document.workImage(width, height)),
    applyBrush: takes(brushSettings, (settings) => chooseBrush(link, settings)),
    setBrushColor: takes(color, (value) => brush.setColor(value)),
    switchToLayer: takes(v.object({ layerId }), (argument) => layers.switchToLayer(argument.layerId)),
    deleteLayers: takes(v.object({ layerIds }), (argument) => layers.deleteLayers(argument.layerIds)),
    setLayerName: takes(
      v.object({ layerId, name: v.string(), addHistory: v.optional(v.boolean(), true) }),
      (argument) =>
        layers.setLayerName(argument.layerId, argument.name, recordingOf(true, argument.addHistory)),
    ),
    mergeLayerDown: takes(v.object({ srcLayerId: layerId, targetLayerId: layerId }), (argument) =>
      layers.mergeLayerDown(argument.srcLayerId, argument.targetLayerId),
    ),
    moveLayer: takes(v.object({ srcLayerId: layerId, targetLayerId: anyLayerId }), (argument) =>
      layers.moveLayers([argument.srcLayerId], argument.targetLayerId),
    ),
    createLayerWithImage: takes(
      v.object({ image: bytes, uponLayerId: anyLayerId }),
      ({ image, uponLayerId }) => layers.createLayerWithImage(image, uponLayerId),
    ),
    requestDisplayRefresh: () => engine.tell('view', 'renew'),
    setPanelDismissGestureEnabled: takes(
      v.object({ viewId: v.number(), enabled: v.boolean() }),
      ({ viewId, enabled }) => {
        // A request for a view other than the linked one is ignored without an error. While there
        // is no linked view, no id matches.
        if (viewId === link.viewId) engine.tell('view', 'holdTaps', enabled);
      },
    ),
    resolveBrushImagePath: takes(imageName, ({ name, type }) => resolveImagePath(name, type)),
    observeBrushPreview: observeBrush(link),
    enhanceImage: takes(enhancement, async ({ imageBytes, targetWidth, targetHeight, mode }) => {
      // This engine has no upscaling model.
      const appliedMode = mode === 'preferModel' ? 'lanczosInterpolation' : mode;
      // The table is declared further down the module, which works because this runs only when a
      // call arrives, after the module has loaded.
      const interpolation = interpolations[appliedMode];
      const target = { width: targetWidth, height: targetHeight };
      // For 'preferModel', the picture is resized with 'lanczos', `usedFallback` is true and a
      // reason is added. For 'nearestInterpolation', both modes are equal, so `usedFallback` is
      // false and the reason is absent. The output size repeats the request and isn't measured
      // from the result.
      return {
        imageBytes: await engine.pictures.png.resize(imageBytes, target, interpolation),
        outputWidth: targetWidth,
        outputHeight: targetHeight,
        requestedMode: mode,
        appliedMode,
        engine: 'interpolation',
        usedFallback: mode !== appliedMode,
        ...(mode !== appliedMode && { fallbackReason: 'MODEL_UNAVAILABLE' }),
      };
    }),
    setCompositionPlaybackArchiveDirectory: takes(v.object({ path: v.string() }), ({ path }) =>
      playback.setFolder(path),
    ),
    setCompositionPlaybackEnabled: takes(v.object({ enabled: v.boolean() }), ({ enabled }) =>
      playback.setEnabled(enabled),
    ),
    getCompositionPlaybackFrameCount: () => playback.frameCount(),
  };
}

const interpolations = {
  lanczosInterpolation: 'lanczos',
  bicubicInterpolation: 'bicubic',
  nearestInterpolation: 'nearest',
} as const;

/** In messages, the top layer comes first, and offsets are measured from the lower edge of the document. */
function snapshotMessage({ layers, activeId, background }: Snapshot, documentHeight: number) {
  // Messages carry channels from 0 to 1, so 51 becomes 0.2.
  const [r, g, b] = background.color.map((value) => value / 255) as [number, number, number];
  // The index still counts from the bottom here, as the list is reversed only afterwards: `index -
  // 1` is the layer beneath, and the lowest layer gets no merge target. In a document 1000 high,
  // bounds with top 100 and height 200 give an `imageOffsetY` of 1000 - 100 - 200 = 700. A layer
  // without bounds reports zeros, and an `activeId` below 1 is left out.
  return {
    layers: layers
      .map(({ layer, bounds }, index) => ({
        layerId: layer.id,
        name: layer.name,
        opacity: layer.opacity,
        isHidden: layer.isHidden,
        isLocked: layer.isLocked,
        isAlphaLocked: layer.isAlphaLocked,
        clipMask: layer.isClipped,
        isLayerGroup: false,
        blendType: layer.blend,
        ...(index > 0 && { mergeTargetBelowLayerId: layers[index - 1]!.layer.id }),
        imageOffsetX: bounds?.left ?? 0,
        imageOffsetY: bounds ? documentHeight - bounds.top - bounds.height : 0,
        imageWidth: bounds?.width ?? 0,
        imageHeight: bounds?.height ?? 0,
      }))
      .toReversed(),
    ...(activeId > 0 && { selectedLayerId: activeId }),
    backgroundLayer: { r, g, b, isHidden: background.isHidden },
  };
}
