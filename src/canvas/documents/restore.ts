import type { RestoreDocument, RestoredLayer } from '../../core/host/drawingPage.ts';
import { resolveStoredPath } from '../../core/files.ts';
import { logTaggedError, logTaggedInfo } from '../../core/log.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { isEqual } from '../../core/isEqual.ts';
import { wait } from '../../core/wait.ts';
import {
  findLayerPng,
  isLayerPngIntact,
  readFiles,
  safeSegment,
  type LayerPng,
} from '../layers/layerImages.ts';
import { documentSize, layerExpectsPixels, type LayerInfo } from '../layers/layerRecord.ts';
import { DamagedLayersError, loadCanvasLayers, type CanvasLayers } from '../layers/layerStore.ts';
import { CanvasStorage } from './canvasList.ts';
import { repairCanvas } from './repair.ts';
import { forgetSession } from './save.ts';

/** A layer as the drawing page receives it. */
interface LayerSnapshotEntry extends RestoredLayer {
  readonly type: 0;
  readonly imageWidth: number;
  readonly imageHeight: number;
  /** The page returns it with every save, so that pixels go to the right layer. */
  readonly stableLayerId: string;
}

/** A stored canvas as the drawing page receives it. */
interface CanvasRestorePayload extends RestoreDocument {
  readonly layers: readonly LayerSnapshotEntry[];
}

interface LoadedCanvas {
  readonly stored: CanvasLayers;
  readonly payload: CanvasRestorePayload;
}

const preloads = new Map<string, Promise<LoadedCanvas>>();

export const CanvasDocumentRestoreService = {
  /** Starts reading a canvas that will probably be opened next. */
  preload(canvasId: string): void {
    const reading = read(canvasId);
    preloads.set(canvasId, reading);
    // Opening the canvas reads it again and reports the error.
    reading.catch(() => preloads.delete(canvasId));
  },

  /**
   * Loads a canvas for drawing, and repairs damage from the backups. Throws, and changes nothing, rather than open a
   * painted canvas blank. `size` is used if the canvas isn't in the list. Normally only the ends of the pictures are
   * checked, since the engine reads the rest anyway; `checksPixels` checks every byte.
   */
  async loadForNativeCanvas(
    canvasId: string,
    size: Size,
    checksPixels = false,
  ): Promise<CanvasRestorePayload> {
    safeSegment(canvasId);
    forgetSession(canvasId);
    try {
      if (checksPixels) await checkPixels(canvasId);
      return (await takePreload(canvasId)) ?? (await readWithRetries(canvasId, size)).payload;
    } catch (error) {
      if (!(error instanceof DamagedLayersError)) throw error;
      logTaggedError('文档恢复', 'loadForNativeCanvas', `严格恢复失败，尝试修复 canvasId=${canvasId}`, error);
    }
    const notice = await repairCanvas(canvasId, size);
    const { payload } = await read(canvasId, size);
    return notice ? { ...payload, notice } : payload;
  },
};

/** Throws a `DamagedLayersError` if a single byte of a picture has changed. */
function checkPixels(canvasId: string): Promise<void> {
  return readFiles(canvasId, async () => {
    for (const { id, imagePath } of (await loadCanvasLayers(canvasId))?.layers ?? []) {
      if (imagePath && !(await isLayerPngIntact(resolveStoredPath(imagePath))))
        throw new DamagedLayersError(`图层文件已损坏 layerId=${id}`);
    }
  });
}

/** The preloaded canvas, unless it has changed since. */
async function takePreload(canvasId: string): Promise<CanvasRestorePayload | undefined> {
  const loaded = await preloads.get(canvasId)?.catch(() => undefined);
  preloads.delete(canvasId);
  return loaded && isEqual(loaded.stored, await loadCanvasLayers(canvasId)) ? loaded.payload : undefined;
}

/** Damage is permanent, so only other failures are retried. */
async function readWithRetries(canvasId: string, size: Size): Promise<LoadedCanvas> {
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

/** A canvas's only layer gets number 1, unless it has a name of its own. */
function renumberOnlyLayer(layer: LayerInfo): LayerInfo {
  return /^图层\s*\d+$/.test(layer.name) ? { ...layer, name: '图层 1' } : layer;
}

/** Throws a `DamagedLayersError` if anything is missing or broken. */
function read(canvasId: string, givenSize?: Size): Promise<LoadedCanvas> {
  return readFiles(canvasId, async () => {
    const [meta, stored] = await Promise.all([
      CanvasStorage.findCanvasById(canvasId),
      loadCanvasLayers(canvasId, true),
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
  /** Moves a picture that would lie outside the document back in. */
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
