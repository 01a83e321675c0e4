import * as v from 'valibot';
import type { SaveCanvasRequest } from '../../core/host/drawingPage.ts';
import { keyOf, layerBox } from '../../core/canvasRecords.ts';
import {
  isStorageFull,
  listWithUnfinished,
  readBytes,
  readFile,
  removeFile,
  resolveStoredPath,
  sizeOnDisk,
  writeFile,
} from '../../core/files.ts';
import { colorFromRgb } from '../../core/color.ts';
import { logTaggedError, logTaggedInfo } from '../../core/log.ts';
import { drawScaled } from '../../core/pixels/drawScaled.ts';
import { clamp } from '../../core/pixels/geometry.ts';
import {
  changeFiles,
  checkpointFolderOf,
  checkpointSlotPath,
  validateLayerPng,
  withOffset,
  type ImageOffset,
} from '../layers/layerImages.ts';
import { bestLayerName, LayerInfo, layerExpectsPixels, newLayerId } from '../layers/layerRecord.ts';
import { changeLayers, loadCanvasLayers, type CanvasLayers } from '../layers/layerStore.ts';
import { CanvasStorage } from './canvasList.ts';
import { CanvasPreviews } from './picture/preview.ts';
import { withRoom } from './room.ts';
import { saveRequestSchema, type ReadSaveRequest, type SaveRequest, type StackEntry } from './saveRequest.ts';
import { CanvasBackupService } from './snapshots.ts';
import { beginWork } from './unfinished.ts';

const failures = {
  INVALID_ARGS: 'requestSave canvasId 为空',
  NOT_READY: '作品图层未就绪，无法保存',
  LAYER_STACK_NOT_READY: '图层栈未完整就绪，无法保存',
  DIRTY_LAYER_INVALID: '脏层数据不完整，无法保存',
  LAYER_MAPPING_MISSING: '图层映射失败，无法保存',
  DIRTY_TEMP_MISSING: '图层临时文件缺失，无法保存',
  DIRTY_PNG_EMPTY: '图层读屏结果为空，无法保存',
  LAYER_WRITE_FAILED: '图层写入失败，请稍后重试',
  METADATA_PERSIST_FAILED: '图层元数据未能保存',
  DURABLE_VERIFY_FAILED: '作品检查点不完整，请稍后再次保存',
  SAVE_EXCEPTION: '保存过程异常，请稍后重试',
} as const;

type SaveErrorCode = keyof typeof failures;

type SaveReply =
  | {
      readonly saved: true;
      /** Absolute. */
      readonly previewPath: string | undefined;
    }
  | {
      readonly saved: false;
      readonly errorCode: SaveErrorCode;
      /** Shown to the user. */
      readonly error: string;
      /** Engine ids of layers whose pixels the next attempt must include. */
      readonly missingLayers?: readonly number[];
    };

class SaveError extends Error {
  readonly code: SaveErrorCode;
  readonly missingLayers: readonly number[] | undefined;

  constructor(code: SaveErrorCode, detail: string, cause?: unknown, missingLayers?: readonly number[]) {
    super(detail, { cause });
    this.code = code;
    this.missingLayers = missingLayers;
  }
}

/**
 * Saves what the drawing page sends. New pictures are written next to the old ones, then all records switch to them in
 * one transaction. If anything fails or the app closes before that, the last save is untouched. A canvas is saved by
 * one call at a time.
 */
export async function saveCheckpoint(given: SaveRequest | SaveCanvasRequest): Promise<SaveReply> {
  const request = v.parse(saveRequestSchema, given);
  const { canvasId, mode } = request;
  if (!canvasId) return { saved: false, errorCode: 'INVALID_ARGS', error: failures.INVALID_ARGS };
  try {
    const staged = new Map<string, Staged>();
    const isChanged = await withRoom(
      () => changeFiles(canvasId, () => commit(request, staged)),
      async () => {
        const unwritten = request.dirtyLayers.slice(staged.size);
        const sizes = await Promise.all(unwritten.map(({ imagePath }) => sizeOnDisk(imagePath)));
        return sizes.reduce((a, b) => a + b, 0);
      },
    );
    // The canvas was opened and closed without a change.
    if (!isChanged) return { saved: true, previewPath: request.previewImagePath || undefined };
  } catch (error) {
    const code = error instanceof SaveError ? error.code : 'SAVE_EXCEPTION';
    logTaggedError(
      '原生退出落盘',
      'saveCheckpoint',
      `落盘失败 canvasId=${canvasId} mode=${mode} code=${code}`,
      error,
    );
    return {
      saved: false,
      errorCode: code,
      error: isStorageFull(error) ? '存储空间不足，作品未能保存，请清理空间后重试' : failures[code],
      ...(error instanceof SaveError && error.missingLayers && { missingLayers: error.missingLayers }),
    };
  }
  const previewPath = request.isInterim ? undefined : await savePreview(request);
  if (!request.isInterim) void CanvasBackupService.requestBackupSnapshot(canvasId);
  logTaggedInfo('原生退出落盘', 'saveCheckpoint', `落盘完成 canvasId=${canvasId} mode=${mode}`);
  return { saved: true, previewPath };
}

/** A picture that is written, but not yet part of the canvas. */
interface Staged {
  readonly imagePath: string;
  readonly offsetX: number;
  readonly offsetY: number;
  readonly imageWidth: number;
  readonly imageHeight: number;
}

/** Resolves to whether there was anything to save. `staged` has the pictures that an earlier attempt has written. */
async function commit(request: ReadSaveRequest, staged: Map<string, Staged>): Promise<boolean> {
  const { canvasId, dirtyLayers } = request;
  const stored = await loadCanvasLayers(canvasId);
  const stack = request.layerStack.filter((entry) => entry.layerId > 0 && !entry.isLayerGroup);
  if (stack.length === 0) {
    if (dirtyLayers.length > 0) throw new SaveError('LAYER_STACK_NOT_READY', '缺少图层栈');
    if (!stored) throw new SaveError('NOT_READY', '没有图层');
    return false;
  }
  if (!sessions.has(canvasId)) await removeOldPictures(canvasId, stored);
  const ids = matchLayers(canvasId, stack, stored);
  for (const { layerId, imagePath, ...given } of dirtyLayers.slice(staged.size)) {
    if (layerId <= 0 || !imagePath) throw new SaveError('DIRTY_LAYER_INVALID', '脏层参数非法');
    const id = ids.get(layerId);
    if (!id) throw new SaveError('LAYER_MAPPING_MISSING', `缺少图层映射 sdkLayerId=${layerId}`);
    const known = stored?.layers.find((layer) => layer.id === id);
    const entry = stack.find((candidate) => candidate.layerId === layerId);
    const offset = {
      offsetX: given.offsetX ?? entry?.imageOffsetX ?? known?.offsetX ?? 0,
      offsetY: given.offsetY ?? entry?.imageOffsetY ?? known?.offsetY ?? 0,
    };
    staged.set(id, await stage(imagePath, offset, checkpointSlotPath(canvasId, id, known?.imagePath)));
  }
  await checkPictures(stack, ids, staged, stored);
  await beginWork(canvasId, 'preview');
  try {
    await changeLayers(canvasId, (layers) => recordsOf(request, stack, ids, staged, layers));
  } catch (error) {
    throw new SaveError('METADATA_PERSIST_FAILED', '切换图层检查点失败', error);
  }
  return true;
}

/**
 * Removes unused files at the first save after opening. Until then, the canvas may need them: for a repair, after a
 * power failure, or for an undo.
 */
async function removeOldPictures(canvasId: string, stored: CanvasLayers | undefined): Promise<void> {
  // Beside damaged records, an unused file may be all that is left of a layer.
  if (!stored || (await layerBox.get(keyOf(canvasId, 'damaged')))) return;
  const shown = new Set(stored.layers.map(({ imagePath = '' }) => resolveStoredPath(imagePath)));
  for (const { path } of await listWithUnfinished(resolveStoredPath(checkpointFolderOf(canvasId)))) {
    if (!shown.has(path)) await removeFile(path);
  }
}

async function stage(from: string, offset: ImageOffset, imagePath: string): Promise<Staged> {
  const png = await readFile(from);
  if (!png) throw new SaveError('DIRTY_TEMP_MISSING', `临时图层文件缺失 path=${from}`);
  if (png.size === 0) throw new SaveError('DIRTY_PNG_EMPTY', `脏层 PNG 为空 path=${from}`);
  const path = resolveStoredPath(imagePath);
  try {
    await writeFile(path, withOffset(png, offset));
    const written = await validateLayerPng(path);
    if (!written) throw new Error('暂存图层 PNG 校验失败');
    return { imagePath, ...offset, imageWidth: written.width, imageHeight: written.height };
  } catch (error) {
    throw new SaveError('LAYER_WRITE_FAILED', `暂存图层失败 path=${path}`, error);
  }
}

/** The stored ids of each open canvas's layers, by their engine ids. */
const sessions = new Map<string, ReadonlyMap<number, string>>();

/** Call this when a canvas opens: the engine assigns new ids. */
export function forgetSession(canvasId: string): void {
  sessions.delete(canvasId);
}

/** For a layer that is stored before the next save, such as an inserted picture. */
export function assignLayerId(canvasId: string, engineId: number, id: string): void {
  sessions.set(canvasId, new Map([...(sessions.get(canvasId) ?? []), [engineId, id]]));
}

/**
 * Finds the stored id of each engine layer: the one that the page sent, or the one used earlier in this session. Other
 * layers are new. Only if the page sends no ids at all are layers matched by their order.
 */
function matchLayers(
  canvasId: string,
  stack: readonly StackEntry[],
  stored: CanvasLayers | undefined,
): Map<number, string> {
  const session = sessions.get(canvasId);
  const isUnknown = !session && stack.every(({ stableLayerId }) => !stableLayerId);
  const ids = new Map<number, string>();
  for (const [index, entry] of stack.toReversed().entries()) {
    const there = isUnknown ? stored?.layers[index] : undefined;
    const guess = there && hasSamePicture(there, entry) ? there.id : undefined;
    ids.set(entry.layerId, entry.stableLayerId || session?.get(entry.layerId) || guess || newLayerId(index));
  }
  if (new Set(ids.values()).size < stack.length) {
    throw new SaveError('METADATA_PERSIST_FAILED', '图层 id 重复，无法安全保存');
  }
  // Kept even if the save fails, so that the next attempt writes to the same files.
  sessions.set(canvasId, ids);
  return ids;
}

/** Without this check, a deleted picture could come back in a new layer. */
function hasSamePicture(layer: LayerInfo, { imageWidth, imageHeight }: StackEntry): boolean {
  return (layer.imageWidth ?? 0) === (imageWidth ?? 0) && (layer.imageHeight ?? 0) === (imageHeight ?? 0);
}

/** Every painted layer needs a picture, from this save or an earlier one. */
async function checkPictures(
  stack: readonly StackEntry[],
  ids: ReadonlyMap<number, string>,
  staged: ReadonlyMap<string, Staged>,
  stored: CanvasLayers | undefined,
): Promise<void> {
  const checked = await Promise.all(
    stack.map(async ({ layerId, imageWidth, imageHeight }) => {
      const id = ids.get(layerId)!;
      if (staged.has(id)) return true;
      const layer = stored?.layers.find((one) => one.id === id);
      if (layer && layerExpectsPixels(layer)) return hasPicture(layer);
      return !(imageWidth && imageHeight);
    }),
  );
  const missing = stack.filter((_, i) => !checked[i]).map(({ layerId }) => layerId);
  if (missing.length > 0) {
    throw new SaveError(
      'DURABLE_VERIFY_FAILED',
      `图层文件缺失 sdkLayerIds=${missing.join()}`,
      undefined,
      missing,
    );
  }
}

async function hasPicture({ imagePath }: LayerInfo): Promise<boolean> {
  return imagePath !== undefined && Boolean((await readFile(resolveStoredPath(imagePath)))?.size);
}

function recordsOf(
  { background, documentWidth, documentHeight, selectedLayerId }: ReadSaveRequest,
  stack: readonly StackEntry[],
  ids: ReadonlyMap<number, string>,
  staged: ReadonlyMap<string, Staged>,
  stored: CanvasLayers,
): CanvasLayers {
  const byte = (part: number) => Math.round(clamp(part, 0, 1) * 255);
  return {
    background: background
      ? {
          ...LayerInfo.createBackground(),
          isHidden: background.isHidden,
          backgroundColor: colorFromRgb([byte(background.r), byte(background.g), byte(background.b)]),
        }
      : stored.background,
    layers: stack.toReversed().map((entry, index): LayerInfo => {
      const id = ids.get(entry.layerId)!;
      const known = stored.layers.find((layer) => layer.id === id) ?? LayerInfo.createDefault(index);
      return {
        ...known,
        id,
        name: bestLayerName(entry.name, known.name),
        opacity: clamp(entry.alpha ?? known.opacity, 0, 1),
        isHidden: entry.isHidden ?? known.isHidden,
        isLocked: entry.isLocked ?? known.isLocked,
        isAlphaLocked: entry.isAlphaLocked ?? known.isAlphaLocked,
        clipMask: entry.clipMask ?? known.clipMask,
        isAiGenerated: entry.isAiGenerated ?? known.isAiGenerated,
        blendType: entry.blendType ?? known.blendType,
        tempId: entry.layerId,
        documentWidth: documentWidth ?? known.documentWidth,
        documentHeight: documentHeight ?? known.documentHeight,
        // File and position belong together, so they only change together.
        ...staged.get(id),
      };
    }),
    selectedLayerId: ids.get(selectedLayerId ?? 0) ?? stored.selectedLayerId,
  };
}

/** Uses the page's own picture if there is one, and otherwise renders the layers. */
async function savePreview(request: ReadSaveRequest): Promise<string | undefined> {
  const { canvasId } = request;
  const given = await givenPreview(request).catch(() => undefined);
  if (given?.length) return CanvasPreviews.store(canvasId, given);
  const canvas = await CanvasStorage.findCanvasById(canvasId);
  return canvas && CanvasPreviews.renew(canvas);
}

async function givenPreview({ previewImagePath, background }: ReadSaveRequest) {
  const png = previewImagePath ? await readBytes(previewImagePath) : undefined;
  if (!png?.length || !background?.isHidden) return png;
  // With a hidden background, the preview is white: dark lines would be invisible on a dark page.
  const picture = await createImageBitmap(new Blob([png]));
  const sheet = drawScaled(picture, picture, { isPaper: true });
  picture.close();
  return new Uint8Array(await (await sheet.convertToBlob()).arrayBuffer());
}
