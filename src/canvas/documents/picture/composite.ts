/*
 * Loads a canvas's stored layers, finds their files and lets a worker flatten them, either to PNG
 * bytes or to a JPEG in the cache folder. Both ways share one error handler and one flattening
 * function. The name of a cached JPEG holds the canvas's id and the time of its last preview. So a
 * changed preview leads to a new name, and the cleanups can select files by prefix alone.
 */
import {
  fileName,
  folders,
  isStorageFull,
  joinPath,
  listFolder,
  readFile,
  removeFile,
  writeFile,
} from '../../../core/files.ts';
import { rgbFromColor } from '../../../core/color.ts';
import { AppLogger } from '../../../core/log.ts';
import type { Size } from '../../../core/pixels/geometry.ts';
import { runTask, TaskWorker } from '../../../core/task.ts';
import { findLayerPng, readFiles, safeSegment } from '../../layers/layerImages.ts';
import { documentSize, layerExpectsPixels, type LayerInfo } from '../../layers/layerRecord.ts';
import { loadCanvasLayers } from '../../layers/layerStore.ts';
import type { CanvasDocumentMeta } from '../canvasList.ts';
import { withRoom } from '../room.ts';
import type { Flattening, FlatteningLayer } from './flattener.ts';
// Inline, so that it works offline.
import Flattener from './flattener.ts?worker&inline';

/** In pixels. Larger canvases are flattened one at a time, to save memory. */
export const smallCanvas = 2048 ** 2;

/** How long pictures for publishing stay cached. */
const cachedMs = 7 * 24 * 60 * 60_000;

const cachePrefix = 'canvas_publish_';
/**
 * The final underscore ends the id. Without it, the prefix of an id ending in 5 would also match
 * the files of an id that continues with another digit.
 */
const prefixOf = (canvasId: string) => `${cachePrefix}${safeSegment(canvasId)}_`;

/** Flattens stored canvases. Resolves to undefined on failure, but throws if the device is full. */
export const CanvasCompositeService = {
  compositeToPngBytes(
    canvas: CanvasDocumentMeta,
    longestEdge?: number,
  ): Promise<Uint8Array<ArrayBuffer> | undefined> {
    return tryTo('compositeToPngBytes', canvas, () => flatten(canvas, { type: 'png', longestEdge }));
  },

  /** Resolves to the path of a full-size JPEG, which is cached until the canvas changes. */
  compositeToFile(canvas: CanvasDocumentMeta): Promise<string | undefined> {
    return tryTo('compositeToFile', canvas, async () => {
      const prefix = prefixOf(canvas.id);
      const time = canvas.previewUpdatedAt?.getTime();
      // Without a preview time nothing tells whether a cached file is current, so a random name
      // makes each call flatten anew.
      const path = joinPath(folders.cache, `${prefix}${time ?? crypto.randomUUID()}.jpg`);
      // An empty file doesn't count as cached and is written again.
      if (time !== undefined && (await readFile(path))?.size) return path;
      const jpeg = await flatten(canvas, { type: 'jpeg' });
      if (!jpeg) return undefined;
      await withRoom(
        () => writeFile(path, jpeg),
        async () => jpeg.length,
      );
      // Runs after the new file is written, so a failed attempt keeps the previous one. Paths
      // returned earlier for this canvas end here.
      await removeCached((name) => name.startsWith(prefix) && name !== fileName(path));
      return path;
    });
  },

  async removeFromPublishCache(canvasId: string): Promise<void> {
    await removeCached((name) => name.startsWith(prefixOf(canvasId)));
  },

  async cleanupExpiredPublishCache(): Promise<void> {
    // Counts from when a file was written. Returning it from the cache doesn't extend its time.
    await removeCached(
      (name, { lastModified }) => lastModified < Date.now() - cachedMs && name.startsWith(cachePrefix),
    );
  },
};

async function tryTo<T>(
  method: string,
  { id }: CanvasDocumentMeta,
  work: () => Promise<T>,
): Promise<T | undefined> {
  try {
    // The `await` is needed: without it, a rejected promise would leave this function without
    // passing the `catch`.
    return await work();
  } catch (error) {
    AppLogger.error(`[画布发布][CanvasCompositeService.${method}] 合成失败 canvasId=${id}`, error);
    // Passed on, so that callers can tell the user about the full device instead of reporting a
    // general failure.
    if (isStorageFull(error)) throw error;
    return undefined;
  }
}

async function removeCached(isOld: (name: string, file: File) => boolean): Promise<void> {
  for (const { path } of await listFolder(folders.cache)) {
    // A file may have gone since the folder was listed, so it is checked before its age is read.
    const file = await readFile(path);
    if (file && isOld(fileName(path), file)) await removeFile(path);
  }
}

function flatten(
  canvas: CanvasDocumentMeta,
  result: { readonly type: 'png' | 'jpeg'; readonly longestEdge?: number | undefined },
): Promise<Uint8Array<ArrayBuffer> | undefined> {
  return readFiles(canvas.id, async () => {
    const stored = await loadCanvasLayers(canvas.id);
    if (!stored) return undefined;
    const { backgroundColor, isHidden } = stored.background;
    const size = documentSize(canvas);
    const layers = await Promise.all(stored.layers.map((layer, i) => flatteningLayer(layer, i, size)));
    // A blank picture would look as if the drawing were lost.
    if (stored.layers.some(layerExpectsPixels) && !layers.some(({ path }) => path)) return undefined;
    const task: Flattening = {
      longestEdge: undefined,
      ...result,
      ...size,
      background: { color: rgbFromColor(backgroundColor), isHidden },
      layers,
    };
    // Exactly 2048 by 2048 still goes to the shared workers, while 2048 by 2049 gets a new worker
    // of its own.
    if (size.width * size.height > smallCanvas) return runTask(startFlattener(), task);
    // The worker with less load. If both are equal, the first one is taken.
    return flatteners.reduce((one, other) => (other.load < one.load ? other : one)).run(task);
  });
}

const startFlattener = () => new Flattener();

/** Two, since people often publish many small canvases at once. */
const flatteners = [new TaskWorker(startFlattener), new TaskWorker(startFlattener)];

/**
 * Stored offsets count from the bottom edge, but the flattener places pictures from the top. In a
 * document 1000 high, a picture 300 high with an offset of 200 gets a top of 500. The height is
 * that of the file found, not the one in the layer's record.
 */
async function flatteningLayer(layer: LayerInfo, index: number, document: Size): Promise<FlatteningLayer> {
  // A layer without a file stays in the list with an undefined path, so the layers around it keep
  // their order.
  const png = await findLayerPng(layer);
  return {
    id: index + 1,
    name: layer.name,
    opacity: layer.opacity,
    isHidden: layer.isHidden,
    isLocked: layer.isLocked,
    isAlphaLocked: layer.isAlphaLocked,
    isClipped: layer.clipMask,
    blend: layer.blendType,
    isAiGenerated: layer.isAiGenerated,
    path: png?.path,
    left: layer.offsetX ?? 0,
    top: png ? document.height - (layer.offsetY ?? 0) - png.height : 0,
  };
}
