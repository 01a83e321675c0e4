import { folders, joinPath, writeFile } from '../../../core/files.ts';
import { AppLogger } from '../../../core/log.ts';
import { evictLocalImageFromCache } from '../../../ui/usePicture.ts';
import { safeSegment } from '../../layers/layerImages.ts';
import { CanvasStorage, type CanvasDocumentMeta } from '../canvasList.ts';
import { endWork } from '../unfinished.ts';
import { CanvasCompositeService } from './composite.ts';

/** Where a canvas's preview lies, as stored: a picture of the whole work for lists. */
const storedPreviewPathOf = (canvasId: string) => `canvas_previews/preview_${safeSegment(canvasId)}.png`;

export const previewPathOf = (canvasId: string) => joinPath(folders.documents, storedPreviewPathOf(canvasId));

const longestEdge = 1024;

/** One after the other: each holds all layers of a canvas in memory. */
let repairs: Promise<unknown> = Promise.resolve();

export const CanvasAutosaveService = {
  /** Puts the stored layers together for lists. */
  async renewWorkPreview(canvas: CanvasDocumentMeta): Promise<string | undefined> {
    const png = await CanvasCompositeService.compositeToPngBytes(canvas, longestEdge);
    return png && CanvasAutosaveService.persistWorkPreview(canvas.id, png);
  },

  /** The same for a preview that was lost, which is no news of the canvas. */
  repairWorkPreview(canvas: CanvasDocumentMeta): Promise<void> {
    const repair = async () => {
      const png = await CanvasCompositeService.compositeToPngBytes(canvas, longestEdge);
      if (png) await writePreview(canvas.id, png);
    };
    const done = repairs.then(repair).catch((error: unknown) => {
      AppLogger.error(`[CanvasAutosaveService.repairWorkPreview] 失败 canvasId=${canvas.id}`, error);
    });
    repairs = done;
    return done;
  },

  /** For whoever has drawn on the canvas. Answers the path, or nothing when it could not be written. */
  async persistWorkPreview(canvasId: string, png: Uint8Array<ArrayBuffer>): Promise<string | undefined> {
    if (png.length === 0) return undefined;
    try {
      const path = await writePreview(canvasId, png);
      await CanvasStorage.updateCanvas(canvasId, {
        previewImagePath: storedPreviewPathOf(canvasId),
        previewUpdatedAt: new Date(),
      });
      await endWork(canvasId);
      return path;
    } catch (error) {
      AppLogger.error(`[CanvasAutosaveService.persistWorkPreview] 失败 canvasId=${canvasId}`, error);
      return undefined;
    }
  },
};

async function writePreview(canvasId: string, png: Uint8Array<ArrayBuffer>): Promise<string> {
  const path = previewPathOf(canvasId);
  await writeFile(path, png);
  evictLocalImageFromCache(path);
  return path;
}
