import { folders, joinPath, writeFile } from '../../../core/files.ts';
import { AppLogger } from '../../../core/log.ts';
import { evictLocalImageFromCache } from '../../../ui/usePicture.ts';
import { safeSegment } from '../../layers/layerImages.ts';
import { CanvasStorage } from '../canvasList.ts';

/** Where a canvas's preview lies, as stored: a picture of the whole work for lists. */
const storedPreviewPathOf = (canvasId: string) => `canvas_previews/preview_${safeSegment(canvasId)}.png`;

export const previewPathOf = (canvasId: string) => joinPath(folders.documents, storedPreviewPathOf(canvasId));

export const CanvasAutosaveService = {
  /** The one writer of previews. Answers the path, or nothing when it could not be written. */
  async persistWorkPreview(canvasId: string, picture: Blob): Promise<string | undefined> {
    if (picture.size === 0) return undefined;
    try {
      const path = previewPathOf(canvasId);
      await writeFile(path, picture);
      evictLocalImageFromCache(path);
      await CanvasStorage.updateCanvas(canvasId, {
        previewImagePath: storedPreviewPathOf(canvasId),
        previewUpdatedAt: new Date(),
      });
      return path;
    } catch (error) {
      AppLogger.error(`[CanvasAutosaveService.persistWorkPreview] 失败 canvasId=${canvasId}`, error);
      return undefined;
    }
  },
};
