import { removeAiFiles } from '../../ai/aiState.ts';
import { RoleCocreateSessionRepository } from '../../community/roles/cocreateSessions.ts';
import { TrackingService } from '../../core/analytics.ts';
import {
  copyFile,
  fileExists,
  fileName,
  folders,
  isStorageFull,
  joinPath,
  readBytes,
  removeFile,
  resolveStoredPath,
} from '../../core/files.ts';
import { acquireLock } from '../../core/lock.ts';
import { AppLogger, logTaggedError } from '../../core/log.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { Problem } from '../../core/problem.ts';
import {
  changeFiles,
  checkpointSlotPath,
  findLayerPng,
  imageFolderOf,
  readFiles,
  safeSegment,
} from '../layers/layerImages.ts';
import { LayerInfo } from '../layers/layerRecord.ts';
import { deleteCanvasLayerStore, loadCanvasLayers, resetCanvasLayerStore } from '../layers/layerStore.ts';
import { CanvasStorage, type CanvasDocumentMeta } from './canvasList.ts';
import { CanvasCompositeService } from './picture/composite.ts';
import { CanvasPreviews, previewPathOf, thumbnailPathOf } from './picture/preview.ts';
import { archiveRootOf } from './playback/archive.ts';
import { CanvasDocumentRestoreService } from './restore.ts';
import { backupFolderOf, CanvasBackupService } from './snapshots.ts';
import { beginWork, endWork, isPreviewOutdated, unfinishedWork } from './unfinished.ts';

export interface NewCanvas extends Size {
  readonly name: string;
  /** Where the user started it, for analytics. */
  readonly source: string;
  readonly creationMode?: string;
}

/** The default name of the next canvas. */
export async function nextCanvasName(): Promise<string> {
  return `画布 ${(await CanvasStorage.getCanvasListAsync()).length + 1}`;
}

export async function createCanvasDocument(wanted: NewCanvas): Promise<CanvasDocumentMeta> {
  const { name, source, creationMode, width, height } = wanted;
  return reportCreation(source, wanted, async () => {
    const id = CanvasStorage.generateCanvasId();
    const meta = { id, name, createdAt: new Date(), width, height, creationMode };
    await resetCanvasLayerStore(id);
    await CanvasStorage.upsertCanvas(meta);
    return meta;
  });
}

/** Creates a canvas and reports the outcome to analytics. */
export async function reportCreation(
  source: string,
  { width, height }: Size,
  create: () => Promise<CanvasDocumentMeta>,
): Promise<CanvasDocumentMeta> {
  const report = { source, width: Math.round(width), height: Math.round(height) };
  TrackingService.track('canvas_create_click', report);
  try {
    // Drawings exist only on this device, so the browser must not evict them when storage runs low.
    navigator.storage.persist().catch(() => undefined);
    const canvas = await create();
    TrackingService.track('canvas_create_result', { ...report, result: 'success', canvas_id: canvas.id });
    return canvas;
  } catch (error) {
    TrackingService.track('canvas_create_result', {
      ...report,
      result: 'failed',
      error_code: 'create_failed',
    });
    throw error;
  }
}

/** Shown when another tab has the canvas open. */
export const canvasInUseMessage = '该画布正在另一个页面中打开，请先在那里关闭';

/** Shown when another tab has deleted the canvas. */
export const canvasGoneMessage = '该画布已被删除';

/** Another tab may just be leaving the canvas, or background work may be finishing. */
export const lockTimeoutMs = 2000;

/** Keeps other tabs from opening or changing a canvas; see `acquireLock`. */
export const lockCanvas = (canvasId: string, patience?: number) =>
  acquireLock(`canvas ${canvasId}`, patience);

/** Deletes a canvas with all its files, unless `mustStay` objects once nobody else can change it. */
export async function deleteCanvas(canvasId: string, mustStay?: () => Promise<boolean>): Promise<void> {
  const release = await lockCanvas(canvasId, lockTimeoutMs);
  if (!release) throw new Problem(canvasInUseMessage);
  try {
    if (await mustStay?.()) return;
    await removeFromList(canvasId);
    await removeContents(canvasId);
  } finally {
    await release();
  }
}

/** On a full device, some files have to go first, since even a smaller list needs space to be written. */
async function removeFromList(canvasId: string): Promise<void> {
  const files = [...filesOf(canvasId)];
  for (;;) {
    try {
      await beginWork(canvasId, 'removal');
      return await CanvasStorage.removeCanvas(canvasId);
    } catch (error) {
      const path = files.shift();
      if (!isStorageFull(error) || path === undefined) throw error;
      await removeFile(path);
    }
  }
}

/** The least valuable ones first. */
const filesOf = (canvasId: string) => [
  archiveRootOf(canvasId),
  thumbnailPathOf(canvasId),
  backupFolderOf(canvasId),
  previewPathOf(canvasId),
  joinPath(folders.documents, imageFolderOf(canvasId)),
];

/** Deletes a canvas that is no longer wanted. If that fails, it stays in the list. */
export async function discardCanvas(canvasId: string, mustStay?: () => Promise<boolean>): Promise<void> {
  await deleteCanvas(canvasId, mustStay).catch((error: unknown) => {
    AppLogger.error(`[画布存储][discardCanvas] 画布未能清理 canvasId=${canvasId}`, error);
  });
}

async function removeContents(canvasId: string): Promise<void> {
  const id = safeSegment(canvasId);
  // A backup may still be running.
  await changeFiles(id, async () => {
    await deleteCanvasLayerStore(id);
    for (const path of filesOf(id)) await removeFile(path);
    await removeAiFiles(id);
  });
  await CanvasCompositeService.removeFromPublishCache(id);
  RoleCocreateSessionRepository.remove(id);
  await endWork(id);
}

/** Finishes what closed tabs have left half done. */
export async function finishInterruptedWork(): Promise<void> {
  for (const [canvasId, work] of await unfinishedWork()) {
    const release = await lockCanvas(canvasId);
    // Another tab has the canvas open.
    if (!release) continue;
    let outdated: CanvasDocumentMeta | undefined;
    try {
      // The list has only the canvases of the current account, which may have changed meanwhile.
      if (!canvasId.startsWith(`u${CanvasStorage.currentUserId}_`)) continue;
      const canvas = await CanvasStorage.findCanvasById(canvasId);
      if (work === 'removal') await (canvas ? endWork(canvasId) : removeContents(canvasId));
      // A canvas missing from the list may still come back: its entry can be damaged.
      else outdated = canvas;
    } catch (error) {
      logTaggedError('画布存储', 'finishInterruptedWork', `收尾失败 canvasId=${canvasId}`, error);
    } finally {
      await release();
    }
    if (!outdated) continue;
    // Without the lock: this takes seconds, and the user may want to go on drawing.
    if (work === 'preview') await CanvasPreviews.renew(outdated);
    await CanvasBackupService.backUp(canvasId);
    // If somebody is drawing again, the preview will soon be outdated again.
    const unlock = await lockCanvas(canvasId);
    await (unlock ? unlock() : beginWork(canvasId, 'preview'));
  }
}

/** A new canvas without its layers. */
interface CanvasContent extends Size {
  readonly name: string;
  /** A PNG. If undefined, the preview is rendered from the layers. */
  readonly preview: Uint8Array<ArrayBuffer> | 'blank' | undefined;
  readonly creationMode?: string | undefined;
}

/**
 * Creates a canvas from other data. `fill` stores its layers; only then does the canvas appear in the list. If a step
 * fails, `signal` aborts or the tab closes, nothing remains.
 */
export async function makeCanvas(
  fill: (canvasId: string) => Promise<CanvasContent>,
  signal?: AbortSignal,
): Promise<CanvasDocumentMeta> {
  const id = CanvasStorage.generateCanvasId();
  const release = await lockCanvas(id);
  try {
    await beginWork(id, 'removal');
    const { preview, ...content } = await fill(id);
    const canvas = { ...content, id, createdAt: new Date() };
    await CanvasStorage.upsertCanvas(canvas);
    if (preview === 'blank') {
      await endWork(id);
      return canvas;
    }
    await beginWork(id, 'preview');
    await (preview ? CanvasPreviews.store(id, preview) : CanvasPreviews.renew(canvas));
    signal?.throwIfAborted();
    void CanvasBackupService.backUp(id);
    return (await CanvasStorage.findCanvasById(id)) ?? canvas;
  } catch (error) {
    AppLogger.error(`[画布存储][makeCanvas] 失败并回滚 canvasId=${id}`, error);
    await CanvasStorage.removeCanvas(id).catch(() => undefined);
    await removeContents(id).catch((failure: unknown) => {
      AppLogger.error(`[画布存储][makeCanvas] 回滚清理失败 canvasId=${id}`, failure);
    });
    throw error;
  } finally {
    await release?.();
  }
}

/** Copies the layers and the preview, but not the AI history or the playback. */
export const copyCanvas = (source: CanvasDocumentMeta): Promise<CanvasDocumentMeta> =>
  makeCanvas(async (id) => {
    const line = `sourceCanvasId=${source.id} targetCanvasId=${id}`;
    AppLogger.info(`[画布复制][CanvasDuplicateService.duplicate] 开始 ${line}`);
    if (!(await CanvasStorage.findCanvasById(source.id))) throw new Problem(canvasGoneMessage);
    // Repairs damage first, so that the copy is intact.
    await CanvasDocumentRestoreService.loadForNativeCanvas(source.id, source, true);
    await readFiles(source.id, () => copyLayers(source.id, id));
    const { name, width, height, previewImagePath } = source;
    // An outdated preview would stay with the copy.
    const isCurrent = previewImagePath && !(await isPreviewOutdated(source.id));
    const preview = isCurrent ? await readBytes(resolveStoredPath(previewImagePath)) : undefined;
    return { name: `${name} 副本`, width, height, preview };
  });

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
