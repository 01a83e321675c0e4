import { folders, joinPath, readFile, removeFile, writeFile } from '../../../core/files.ts';
import { AppLogger } from '../../../core/log.ts';
import { drawScaled } from '../../../core/pixels/drawScaled.ts';
import { fitWithin } from '../../../core/pixels/geometry.ts';
import { isEqual } from '../../../core/isEqual.ts';
import { preferences } from '../../../core/storage.ts';
import { evictLocalImageFromCache } from '../../../ui/usePicture.ts';
import { safeSegment } from '../../layers/layerImages.ts';
import { previewSide } from '../../../core/drawing/engine.ts';
import { CanvasStorage, type CanvasDocumentMeta } from '../canvasList.ts';
import { withRoom } from '../room.ts';
import { endWork } from '../unfinished.ts';
import { CanvasCompositeService } from './composite.ts';

/** The preview's path as it is stored. */
const storedPreviewPathOf = (canvasId: string) => `canvas_previews/preview_${safeSegment(canvasId)}.png`;

export const previewPathOf = (canvasId: string) => joinPath(folders.documents, storedPreviewPathOf(canvasId));

/** A small copy of the preview for lists. It can be recreated at any time. */
export const thumbnailPathOf = (canvasId: string) =>
  joinPath(folders.cache, 'canvas_thumbnails', `${safeSegment(canvasId)}.jpg`);

/** Small, since lists decode hundreds of them while scrolling. */
const thumbnailSide = 512;

export const CanvasPreviews = {
  /** Renders the preview from the stored layers, unless the canvas changes meanwhile. */
  async renew(canvas: CanvasDocumentMeta): Promise<string | undefined> {
    const before = await CanvasStorage.findCanvasById(canvas.id);
    const png = await render(canvas);
    const isOutdated = !isEqual(await CanvasStorage.findCanvasById(canvas.id), before);
    return png && !isOutdated ? CanvasPreviews.store(canvas.id, png) : undefined;
  },

  /** Resolves to the preview's path, or to undefined if it couldn't be written. */
  async store(canvasId: string, png: Uint8Array<ArrayBuffer>): Promise<string | undefined> {
    if (png.length === 0) return undefined;
    try {
      await withRoom(
        () => writePreview(canvasId, png),
        async () => png.length,
      );
      await CanvasStorage.updateCanvas(canvasId, {
        previewImagePath: storedPreviewPathOf(canvasId),
        previewUpdatedAt: new Date(),
      });
      // If the account has changed meanwhile, its list gets the preview after the next sign-in.
      if (await CanvasStorage.findCanvasById(canvasId)) await endWork(canvasId);
      return previewPathOf(canvasId);
    } catch (error) {
      AppLogger.error(`[CanvasAutosaveService.persistWorkPreview] 失败 canvasId=${canvasId}`, error);
      return undefined;
    }
  },

  /** Resolves to whether there is a thumbnail now. */
  async restoreThumbnail(canvas: CanvasDocumentMeta): Promise<boolean> {
    try {
      const preview = await readFile(previewPathOf(canvas.id));
      return (preview && (await writeThumbnail(canvas.id, preview))) || (await restorePreview(canvas));
    } catch (error) {
      AppLogger.error(`[CanvasAutosaveService.restoreThumbnail] 失败 canvasId=${canvas.id}`, error);
      return false;
    }
  },
};

/** Gives up on a canvas after this many attempts during which the tab crashed or closed. */
const maxAttempts = 2;
const attemptsKeyOf = (canvasId: string) => `preview_attempts_${canvasId}`;

/** A canvas that is too large for the device crashes its tab, which must not happen at every start. */
async function render(canvas: CanvasDocumentMeta): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const key = attemptsKeyOf(canvas.id);
  const attempts = preferences.getInt(key);
  if (attempts >= maxAttempts) return undefined;
  preferences.set(key, attempts + 1);
  try {
    return await CanvasCompositeService.compositeToPngBytes(canvas, previewSide);
  } finally {
    preferences.remove(key);
  }
}

/** One at a time, since each needs all layers of a canvas in memory. */
let restoring: Promise<unknown> = Promise.resolve();

function restorePreview(canvas: CanvasDocumentMeta): Promise<boolean> {
  const restored = restoring.then(async () => {
    const png = await render(canvas);
    if (png) await writePreview(canvas.id, png);
    return png !== undefined;
  });
  restoring = restored.catch(() => undefined);
  return restored;
}

async function writePreview(canvasId: string, png: Uint8Array<ArrayBuffer>): Promise<void> {
  await writeFile(previewPathOf(canvasId), png);
  evictLocalImageFromCache(previewPathOf(canvasId));
  // Those tabs may only have been closed, not crashed. So each new preview resets the attempts.
  preferences.remove(attemptsKeyOf(canvasId));
  // Lists recreate a missing thumbnail, but would keep an outdated one.
  if (!(await writeThumbnail(canvasId, new Blob([png])))) await removeFile(thumbnailPathOf(canvasId));
}

/** Resolves to whether the preview could be decoded. */
async function writeThumbnail(canvasId: string, preview: Blob): Promise<boolean> {
  const picture = await createImageBitmap(preview).catch(() => undefined);
  if (!picture) return false;
  const canvas = drawScaled(picture, fitWithin(picture, thumbnailSide), { isPaper: true });
  picture.close();
  const path = thumbnailPathOf(canvasId);
  await writeFile(path, await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.88 }));
  evictLocalImageFromCache(path);
  return true;
}
