import { keyOf, layerBox } from '../../core/canvasRecords.ts';
import type { RestoreDocument, RestoredLayer } from '../../core/host/drawingPage.ts';
import { listFolder, removeFile, resolveStoredPath } from '../../core/files.ts';
import { logTaggedError, logTaggedInfo } from '../../core/log.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { isEqual } from '../../core/isEqual.ts';
import { wait } from '../../core/wait.ts';
import {
  changeFiles,
  checkpointFolderOf,
  findLayerPng,
  readFiles,
  safeSegment,
  type LayerPng,
} from '../layers/layerImages.ts';
import { documentSize, layerExpectsPixels, type LayerInfo } from '../layers/layerRecord.ts';
import { DamagedLayersError, loadCanvasLayers, type CanvasLayers } from '../layers/layerStore.ts';
import { CanvasStorage } from './canvasList.ts';
import { repairCanvas } from './repair.ts';
import { forgetSession } from './save.ts';

/** A layer as the drawing page gets it. */
interface LayerSnapshotEntry extends RestoredLayer {
  readonly type: 0;
  readonly imageWidth: number;
  readonly imageHeight: number;
  /** The page sends it back with every save: it decides which pixels belong to which layer. */
  readonly stableLayerId: string;
}

/** A stored canvas as the drawing page opens it. */
export interface CanvasRestorePayload extends RestoreDocument {
  readonly layers: readonly LayerSnapshotEntry[];
}

interface Reading {
  readonly stored: CanvasLayers;
  readonly payload: CanvasRestorePayload;
}

const started = new Map<string, Promise<Reading>>();

/** Opens stored canvases. */
export const CanvasDocumentRestoreService = {
  /** Starts to read a canvas that will probably be opened next. */
  preload(canvasId: string): void {
    const reading = read(canvasId);
    started.set(canvasId, reading);
    // Opening the canvas reads it again, and tells what is wrong.
    reading.catch(() => started.delete(canvasId));
  },

  /**
   * Reads a canvas to draw on it. The size is for one that the list doesn't know. What is damaged is mended from
   * the backups as far as they go. It fails, and changes nothing, rather than open a painted canvas blank.
   */
  async loadForNativeCanvas(canvasId: string, size: Size): Promise<CanvasRestorePayload> {
    safeSegment(canvasId);
    forgetSession(canvasId);
    try {
      const payload = (await startedReading(canvasId)) ?? (await readPatiently(canvasId, size)).payload;
      void removeOldPictures(canvasId);
      return payload;
    } catch (error) {
      if (!(error instanceof DamagedLayersError)) throw error;
      logTaggedError('文档恢复', 'loadForNativeCanvas', `严格恢复失败，尝试修复 canvasId=${canvasId}`, error);
    }
    const notice = await repairCanvas(canvasId, size);
    const { payload } = await read(canvasId, size);
    return notice ? { ...payload, notice } : payload;
  },
};

/**
 * Removes the files that no layer shows any more. Until now, a step back or a device that lost power could have
 * needed them.
 */
async function removeOldPictures(canvasId: string): Promise<void> {
  try {
    await changeFiles(canvasId, async () => {
      const stored = await loadCanvasLayers(canvasId);
      // What lies beside damaged records is all that may be left of something.
      if (!stored || (await layerBox.get(keyOf(canvasId, 'damaged')))) return;
      const shown = new Set(stored.layers.map(({ imagePath = '' }) => resolveStoredPath(imagePath)));
      for (const { path } of await listFolder(resolveStoredPath(checkpointFolderOf(canvasId)))) {
        if (!shown.has(path)) await removeFile(path);
      }
    });
  } catch (error) {
    logTaggedError('文档恢复', 'removeOldPictures', `清理旧图层文件失败 canvasId=${canvasId}`, error);
  }
}

/** What was read ahead, if the canvas hasn't changed since. */
async function startedReading(canvasId: string): Promise<CanvasRestorePayload | undefined> {
  const reading = await started.get(canvasId)?.catch(() => undefined);
  started.delete(canvasId);
  return reading && isEqual(reading.stored, await loadCanvasLayers(canvasId)) ? reading.payload : undefined;
}

/** A read that fails may work a moment later; what is damaged stays so. */
async function readPatiently(canvasId: string, size: Size): Promise<Reading> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await read(canvasId, size);
    } catch (error) {
      if (error instanceof DamagedLayersError || attempt === 4) throw error;
      logTaggedError('文档恢复', 'readPatiently', `读取失败 attempt=${attempt} canvasId=${canvasId}`, error);
      await wait(attempt * 150);
    }
  }
}

/** The only layer that is left is the first one, also in its name, if it has none of its own. */
function renumberOnlyLayer(layer: LayerInfo): LayerInfo {
  return /^图层\s*\d+$/.test(layer.name) ? { ...layer, name: '图层 1' } : layer;
}

/** Reads without changing anything. Fails with a `DamagedLayersError` if anything is missing or broken. */
function read(canvasId: string, givenSize?: Size): Promise<Reading> {
  return readFiles(canvasId, async () => {
    const [meta, stored] = await Promise.all([
      CanvasStorage.findCanvasById(canvasId),
      loadCanvasLayers(canvasId),
    ]);
    if (!stored) throw new DamagedLayersError('图层列表缺失');
    const ids = stored.layers.map(({ id }) => id);
    if (new Set(ids).size < ids.length) throw new DamagedLayersError('图层 id 重复');
    const known = meta ?? givenSize;
    const size = known && documentSize(known);
    const layers = await Promise.all(
      stored.layers.map(async (layer) => {
        const png = await findLayerPng(layer);
        if (!png && layerExpectsPixels(layer)) {
          throw new DamagedLayersError(`图层像素不可用，已保留原作品 layerId=${layer.id}`);
        }
        return entryOf(ids.length === 1 ? renumberOnlyLayer(layer) : layer, png, size);
      }),
    );
    const { background, selectedLayerId = '' } = stored;
    const selected = ids.includes(selectedLayerId) ? ids.indexOf(selectedLayerId) : ids.length - 1;
    const channel = (shift: number) => ((background.backgroundColor >>> shift) & 255) / 255;
    const count = layers.filter(({ imgPath }) => imgPath).length;
    logTaggedInfo(
      '文档恢复',
      '_load',
      `恢复快照已就绪 canvasId=${canvasId} layers=${ids.length} withImage=${count}`,
    );
    return {
      stored,
      payload: {
        layers,
        ...(selected >= 0 && { selectedLayerIndex: selected }),
        background: { r: channel(16), g: channel(8), b: channel(0), isHidden: background.isHidden },
      },
    };
  });
}

function entryOf(
  layer: LayerInfo,
  png: LayerPng | undefined,
  document: Size | undefined,
): LayerSnapshotEntry {
  /** A picture that would lie outside is moved in. */
  const within = (offset = 0, length: number, whole = Infinity) =>
    Math.max(0, Math.min(offset, whole - length));
  return {
    type: 0,
    name: layer.name,
    ...(png && { imgPath: resolveStoredPath(png.path) }),
    offsetX: png ? within(layer.offsetX, png.width, document?.width) : 0,
    offsetY: png ? within(layer.offsetY, png.height, document?.height) : 0,
    imageWidth: png?.width ?? 0,
    imageHeight: png?.height ?? 0,
    isHidden: layer.isHidden,
    isLocked: layer.isLocked,
    isAlphaLocked: layer.isAlphaLocked,
    opacity: layer.opacity,
    blendMode: layer.blendType,
    isClipmask: layer.clipMask,
    isAiGenerated: layer.isAiGenerated,
    stableLayerId: layer.id,
  };
}
