import { TrackingService } from '../../core/analytics.ts';
import {
  copyFile,
  fileExists,
  fileName,
  folders,
  joinPath,
  readBytes,
  removeFile,
  resolveStoredPath,
} from '../../core/files.ts';
import { AppLogger, logTaggedError } from '../../core/log.ts';
import { SpUtil } from '../../core/storage.ts';
import {
  changeFiles,
  checkpointSlotPath,
  findLayerPng,
  imageFolderOf,
  readFiles,
  safeSegment,
} from '../layers/layerImages.ts';
import { LayerInfo, type Size } from '../layers/layerRecord.ts';
import { deleteCanvasLayerStore, loadCanvasLayers, resetCanvasLayerStore } from '../layers/layerStore.ts';
import { CanvasStorage, type CanvasDocumentMeta } from './canvasList.ts';
import { CanvasCompositeService } from './picture/composite.ts';
import { CanvasAutosaveService, previewPathOf, thumbnailPathOf } from './picture/preview.ts';
import { CanvasDocumentRestoreService } from './restore.ts';
import { backupFolderOf } from './snapshots.ts';
import { beginWork, endWork, unfinishedWork } from './unfinished.ts';

export interface NewCanvas extends Size {
  readonly name: string;
  /** Where it was asked for, in the reports. */
  readonly source: string;
  readonly creationMode?: string;
}

/** The name of the next canvas when the person gives none. */
export async function nextCanvasName(): Promise<string> {
  return `画布 ${(await CanvasStorage.getCanvasListAsync()).length + 1}`;
}

export async function createCanvasDocument(wanted: NewCanvas): Promise<CanvasDocumentMeta> {
  const { name, source, creationMode, width, height } = wanted;
  const size = { width: Math.round(width), height: Math.round(height) };
  TrackingService.track('canvas_create_click', { source, ...size });
  try {
    const id = CanvasStorage.generateCanvasId();
    const meta = { id, name, createdAt: new Date(), width, height, creationMode };
    // Works exist only here, so the browser shouldn't clear them away when space runs short.
    navigator.storage.persist().catch(() => undefined);
    await resetCanvasLayerStore(id);
    await CanvasStorage.upsertCanvas(meta);
    TrackingService.track('canvas_create_result', { source, result: 'success', canvas_id: id, ...size });
    return meta;
  } catch (error) {
    const report = { source, result: 'failed', ...size, error_code: 'create_failed' };
    TrackingService.track('canvas_create_result', report);
    throw error;
  }
}

/** What the person reads who wants to change a canvas on which another tab draws. */
export const canvasInUseMessage = '该画布正在另一个页面中打开，请先在那里关闭';

/** The same for one that another tab has deleted, while this one still shows it. */
export const canvasGoneMessage = '该画布已被删除';

/**
 * Keeps a canvas for this tab alone, from opening to closing. Answers how to let go of it, or nothing when somebody
 * else has it for longer than the patience lasts, in milliseconds. A tab that ends lets go by itself.
 */
export function holdCanvas(canvasId: string, patience = 0): Promise<(() => Promise<void>) | undefined> {
  const options = patience > 0 ? { signal: AbortSignal.timeout(patience) } : { ifAvailable: true };
  return new Promise((resolve, reject) => {
    const hold = (lock: Lock | null) => {
      if (!lock) return resolve(undefined);
      return new Promise<void>((letGo) => {
        const release = async () => {
          letGo();
          await held;
        };
        resolve(release);
      });
    };
    const held = navigator.locks.request(`canvas ${canvasId}`, options, hold);
    held.catch((error: Error) => (error.name === 'TimeoutError' ? resolve(undefined) : reject(error)));
  });
}

/** Removes all that the device keeps of a canvas. */
export async function deleteCanvas(canvasId: string): Promise<void> {
  const release = await holdCanvas(canvasId);
  if (!release) throw new Error(canvasInUseMessage);
  try {
    await beginWork(canvasId, 'removal');
    await CanvasStorage.removeCanvas(canvasId);
    await removeContents(canvasId);
  } finally {
    await release();
  }
}

async function removeContents(canvasId: string): Promise<void> {
  const id = safeSegment(canvasId);
  // A backup may still be under way.
  await changeFiles(id, async () => {
    await deleteCanvasLayerStore(id);
    for (const path of [
      joinPath(folders.documents, imageFolderOf(id)),
      backupFolderOf(id),
      previewPathOf(id),
      thumbnailPathOf(id),
      joinPath(folders.documents, 'playback', id),
      joinPath(folders.documents, 'ai_history', id),
      joinPath(folders.support, 'new_canvas_ai_reference_images', id),
    ]) {
      await removeFile(path);
    }
  });
  await CanvasCompositeService.removeFromPublishCache(id);
  SpUtil.remove(`ai_panel_last_selected_history_${id}`);
  await endWork(id);
}

/** Finishes what a tab that ended has left half done. */
export async function finishInterruptedWork(): Promise<void> {
  for (const [canvasId, work] of await unfinishedWork()) {
    const release = await holdCanvas(canvasId);
    // Another tab is at it.
    if (!release) continue;
    let outdated: CanvasDocumentMeta | undefined;
    try {
      // The list only knows the works of the account that is signed in, which may have changed meanwhile.
      if (!canvasId.startsWith(`u${CanvasStorage.currentUserId}_`)) continue;
      const canvas = await CanvasStorage.findCanvasById(canvasId);
      if (work === 'removal') await (canvas ? endWork(canvasId) : removeContents(canvasId));
      // One that the list doesn't show may still come back: its entry can be damaged.
      else outdated = canvas;
    } catch (error) {
      logTaggedError('画布存储', 'finishInterruptedWork', `收尾失败 canvasId=${canvasId}`, error);
    } finally {
      await release();
    }
    // This takes seconds, in which the person may want to go on drawing.
    if (outdated) await CanvasAutosaveService.renewWorkPreview(outdated);
  }
}

export const CanvasDuplicateService = {
  /** Answers the copy, which has all that the person sees of the canvas. A copy that fails leaves nothing behind. */
  async duplicate(source: CanvasDocumentMeta): Promise<CanvasDocumentMeta> {
    const id = CanvasStorage.generateCanvasId();
    const line = `sourceCanvasId=${source.id} targetCanvasId=${id}`;
    const place = '[画布复制][CanvasDuplicateService.duplicate]';
    AppLogger.info(`${place} 开始 ${line}`);
    const release = await holdCanvas(id);
    try {
      if (!(await CanvasStorage.findCanvasById(source.id))) throw new Error(canvasGoneMessage);
      await beginWork(id, 'removal');
      // Mends what is damaged, so that the copy is whole too.
      await CanvasDocumentRestoreService.loadForNativeCanvas(source.id, source);
      await readFiles(source.id, () => copyLayers(source.id, id));
      const { name, width, height, previewImagePath } = source;
      const copy = { id, name: `${name} 副本`, createdAt: new Date(), width, height };
      await CanvasStorage.upsertCanvas(copy);
      await (previewImagePath ? beginWork(id, 'preview') : endWork(id));
      const preview = previewImagePath && (await readBytes(resolveStoredPath(previewImagePath)));
      if (preview) await CanvasAutosaveService.persistWorkPreview(id, preview);
      AppLogger.info(`${place} 完成 targetCanvasId=${id}`);
      return (await CanvasStorage.findCanvasById(id)) ?? copy;
    } catch (error) {
      AppLogger.error(`${place} 失败并回滚 ${line}`, error);
      await CanvasStorage.removeCanvas(id).catch(() => undefined);
      await removeContents(id).catch((failure: unknown) => {
        AppLogger.error(`[画布复制][CanvasDuplicateService._rollback] 回滚清理失败 canvasId=${id}`, failure);
      });
      throw error;
    } finally {
      await release?.();
    }
  },
};

async function copyLayers(from: string, to: string): Promise<void> {
  const stored = await loadCanvasLayers(from);
  if (!stored) return resetCanvasLayerStore(to);
  const layers = await Promise.all(stored.layers.map((layer) => copyLayer(layer, to)));
  await resetCanvasLayerStore(to, { ...stored, layers });
}

async function copyLayer(layer: LayerInfo, to: string): Promise<LayerInfo> {
  const copy = { ...layer, tempId: undefined };
  const png = await findLayerPng(layer);
  const source = layer.smartSourcePath && resolveStoredPath(layer.smartSourcePath);
  const hasSource = source && (await fileExists(source));
  const smartSourcePath = hasSource ? `${imageFolderOf(to)}/${fileName(source)}` : undefined;
  if (hasSource) await copyFile(source, resolveStoredPath(smartSourcePath!));
  const smart = { smartSourcePath, smartSourceLive: hasSource ? layer.smartSourceLive : false };
  if (!png) return { ...LayerInfo.withoutPixels(copy), ...smart };
  const imagePath = checkpointSlotPath(to, layer.id);
  await copyFile(png.path, resolveStoredPath(imagePath));
  return { ...copy, imagePath, ...smart };
}
