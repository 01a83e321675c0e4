import { keyOf, layerBox } from '../../core/canvasRecords.ts';
import { copyFile, fileName, listFolder, readFile, resolveStoredPath, writeFile } from '../../core/files.ts';
import { formatDateTime } from '../../core/format.ts';
import { logTaggedInfo } from '../../core/log.ts';
import { drawScaled } from '../../core/pixels/drawScaled.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { Problem } from '../../core/problem.ts';
import {
  changeFiles,
  checkpointFolderOf,
  checkpointSlotPath,
  isLayerPngIntact,
  layerIdOf,
  readOffset,
  validateLayerPng,
  type ImageOffset,
  type LayerPng,
} from '../layers/layerImages.ts';
import { documentSize, layerExpectsPixels, LayerInfo } from '../layers/layerRecord.ts';
import {
  DamagedLayersError,
  loadCanvasLayers,
  resetCanvasLayerStore,
  type CanvasLayers,
} from '../layers/layerStore.ts';
import { CanvasStorage } from './canvasList.ts';
import { previewPathOf } from './picture/preview.ts';
import { CanvasBackupService, type BackupSnapshot } from './snapshots.ts';

/**
 * Repairs a damaged canvas. Layers without their picture get the newest one that is intact, from the canvas's files or
 * its backups. If the records are unreadable, the list of layers comes from a backup. Throws, and changes nothing, if no
 * picture at all would be left. Resolves to a notice for the user.
 */
export function repairCanvas(canvasId: string, givenSize: Size): Promise<string | undefined> {
  return changeFiles(canvasId, async () => {
    const size = documentSize((await CanvasStorage.findCanvasById(canvasId)) ?? givenSize);
    const { stored, error } = await tryLoadLayers(canvasId);
    const snapshots: BackupSnapshot[] = [];
    for await (const snapshot of CanvasBackupService.read(canvasId)) snapshots.push(snapshot);
    const pictures = await findPictures(canvasId, snapshots);
    const repaired =
      (stored && (await repairLayers(canvasId, stored, pictures))) ??
      (await restoreSnapshot(canvasId, snapshots, pictures)) ??
      (await restoreFromPreview(canvasId, size)) ??
      (await restoreFromFiles(canvasId));
    if (!repaired && stored) throw new Problem('全部图层像素不可用，已保留原作品并阻止空白覆盖');
    if (!repaired && error) throw error;
    const files = repaired ? [] : await listFolder(resolveStoredPath(checkpointFolderOf(canvasId)));
    if (files.length > 0) throw new Problem('图层列表缺失，已保留图层文件并阻止空白覆盖');
    // The damaged records may still help with a repair by hand.
    if (repaired?.notice) await keepDamagedRecords(canvasId);
    await resetCanvasLayerStore(canvasId, repaired?.layers);
    logTaggedInfo('文档恢复', 'mendCanvas', `修复完成 canvasId=${canvasId} notice=${repaired?.notice}`);
    return repaired?.notice;
  });
}

interface RepairedCanvas {
  readonly layers: CanvasLayers;
  readonly notice: string | undefined;
}

async function keepDamagedRecords(canvasId: string): Promise<void> {
  const layers = await layerBox.get(keyOf(canvasId, 'layers'));
  await layerBox.put(keyOf(canvasId, 'damaged'), { time: formatDateTime(new Date()), layers });
}

async function tryLoadLayers(
  canvasId: string,
): Promise<{ stored?: CanvasLayers | undefined; error?: Error }> {
  try {
    return { stored: await loadCanvasLayers(canvasId, true) };
  } catch (error) {
    if (error instanceof DamagedLayersError) return { error };
    throw error;
  }
}

/** Undefined if no layer has a picture left. */
async function repairLayers(
  canvasId: string,
  stored: CanvasLayers,
  pictures: readonly FoundPicture[],
): Promise<RepairedCanvas | undefined> {
  const layers: LayerInfo[] = [];
  const found: string[] = [];
  const lost: string[] = [];
  let pictureCount = 0;
  for (const layer of withUniqueIds(stored.layers)) {
    if (!layerExpectsPixels(layer)) {
      layers.push(layer);
      continue;
    }
    const path = layer.imagePath && resolveStoredPath(layer.imagePath);
    if (path && (await isLayerPngIntact(path))) {
      layers.push(layer);
      pictureCount += 1;
      continue;
    }
    const repaired = await restorePicture(canvasId, layer, pictures);
    layers.push(repaired ?? LayerInfo.withoutPixels(layer));
    (repaired ? found : lost).push(layer.name);
    if (repaired) pictureCount += 1;
  }
  if (lost.length > 0 && pictureCount === 0) return undefined;
  const name = (names: readonly string[]) => names.map((text) => `“${text}”`).join('、');
  const notices = [
    found.length > 0 && `图层${name(found)}的画面已损坏，已从备份恢复`,
    lost.length > 0 && `图层${name(lost)}的画面已损坏且没有备份，其他图层不受影响`,
  ].filter(Boolean);
  return { layers: { ...stored, layers }, notice: notices.join('；') || undefined };
}

/** Gives layers with duplicate ids new ones. Records with the same id and the same file are one layer. */
function withUniqueIds(layers: readonly LayerInfo[]): readonly LayerInfo[] {
  const paths = new Map<string, Set<string | undefined>>();
  return layers.flatMap((layer, i) => {
    const known = paths.get(layer.id);
    if (!known) {
      paths.set(layer.id, new Set([layer.imagePath]));
      return layer;
    }
    if (!layer.imagePath || known.has(layer.imagePath)) return [];
    known.add(layer.imagePath);
    return { ...layer, id: `${layer.id}_${i}` };
  });
}

/** A picture that a layer had once, in the canvas's own files or in a backup. */
interface FoundPicture extends ImageOffset {
  readonly layerId: string;
  readonly png: LayerPng;
  readonly time: number;
  readonly isBackup: boolean;
}

/** Finds all pictures whose position is known, newest first. */
async function findPictures(
  canvasId: string,
  snapshots: readonly BackupSnapshot[],
): Promise<readonly FoundPicture[]> {
  const pictures = snapshots.flatMap(({ time, layers }) =>
    layers.flatMap(({ layer: { id: layerId, offsetX = 0, offsetY = 0 }, png }) =>
      png ? { layerId, png, offsetX, offsetY, time, isBackup: true } : [],
    ),
  );
  for (const { path } of await listFolder(resolveStoredPath(checkpointFolderOf(canvasId)))) {
    const layerId = layerIdOf(path);
    const file = await readFile(path);
    const offset = file && (await readOffset(file));
    const png = await validateLayerPng(path);
    if (layerId && offset && png)
      pictures.push({ layerId, png, ...offset, time: file.lastModified, isBackup: false });
  }
  return pictures.toSorted((a, b) => b.time - a.time);
}

/** Gives a layer its newest intact picture. Undefined if there is none. */
async function restorePicture(
  canvasId: string,
  layer: LayerInfo,
  pictures: readonly FoundPicture[],
): Promise<LayerInfo | undefined> {
  for (const { layerId, png, offsetX, offsetY, isBackup } of pictures) {
    if (layerId !== layer.id || !(await isLayerPngIntact(png.path))) continue;
    let imagePath = `${checkpointFolderOf(canvasId)}/${fileName(png.path)}`;
    if (isBackup) {
      imagePath = checkpointSlotPath(canvasId, layer.id, layer.imagePath);
      await copyFile(png.path, resolveStoredPath(imagePath));
    }
    return { ...layer, imagePath, offsetX, offsetY, imageWidth: png.width, imageHeight: png.height };
  }
  return undefined;
}

/**
 * Uses the layers of the newest backup, or else the readable ones, each with its newest picture. Newer
 * layers come on top.
 */
async function restoreSnapshot(
  canvasId: string,
  snapshots: readonly BackupSnapshot[],
  pictures: readonly FoundPicture[],
): Promise<RepairedCanvas | undefined> {
  const snapshot = snapshots.find((one) => one.layers.some(({ png }) => png));
  const readable = snapshot ? undefined : await loadCanvasLayers(canvasId).catch(() => undefined);
  const known = snapshot?.layers.map(({ layer }) => layer) ?? readable?.layers ?? [];
  const isNew = ({ layerId, time }: FoundPicture) =>
    time > (snapshot?.time ?? 0) && known.every(({ id }) => id !== layerId);
  const newIds = [...new Set(pictures.filter(isNew).map(({ layerId }) => layerId))].toSorted();
  const layers: LayerInfo[] = [];
  for (const layer of known) {
    const isIntact = layer.imagePath && (await isLayerPngIntact(resolveStoredPath(layer.imagePath)));
    const own = isIntact ? layer : LayerInfo.withoutPixels(layer);
    layers.push((await restorePicture(canvasId, layer, pictures)) ?? own);
  }
  for (const id of newIds) {
    const layer = { ...LayerInfo.createDefault(layers.length), id };
    const restored = await restorePicture(canvasId, layer, pictures);
    if (restored) layers.push(restored);
  }
  if (!layers.some(layerExpectsPixels)) return undefined;
  const { background = LayerInfo.createBackground(), selectedLayerId = layers.at(-1)!.id } =
    snapshot ?? readable ?? {};
  return {
    layers: { background, layers, selectedLayerId },
    notice: snapshot
      ? '作品数据已损坏，已恢复到最近的备份'
      : '图层数据已损坏，已用图层文件恢复画面，它们的顺序可能有变化',
  };
}

/** Uses the preview as the only layer. */
async function restoreFromPreview(
  canvasId: string,
  { width, height }: Size,
): Promise<RepairedCanvas | undefined> {
  const preview = await readFile(previewPathOf(canvasId));
  if (!preview?.size) return undefined;
  const picture = await createImageBitmap(preview).catch(() => undefined);
  if (!picture) return undefined;
  const canvas = drawScaled(picture, { width, height });
  picture.close();
  const layer = LayerInfo.createDefault(0);
  const imagePath = checkpointSlotPath(canvasId, layer.id);
  await writeFile(resolveStoredPath(imagePath), await canvas.convertToBlob());
  const shown = { ...layer, imagePath, offsetX: 0, offsetY: 0, imageWidth: width, imageHeight: height };
  return {
    layers: { background: LayerInfo.createBackground(), layers: [shown], selectedLayerId: layer.id },
    notice: '图层数据已损坏，已用作品预览恢复画面',
  };
}

/** For files of older versions, whose positions are lost. Uses the newest file of each layer, oldest layer first. */
async function restoreFromFiles(canvasId: string): Promise<RepairedCanvas | undefined> {
  const folder = checkpointFolderOf(canvasId);
  const newest = new Map<string, { readonly png: LayerPng; readonly time: number }>();
  for (const { path } of await listFolder(resolveStoredPath(folder))) {
    const id = layerIdOf(path);
    const time = (await readFile(path))?.lastModified ?? 0;
    const png = id && time >= (newest.get(id)?.time ?? 0) && (await validateLayerPng(path));
    if (png) newest.set(id, { png, time });
  }
  if (newest.size === 0) return undefined;
  const ids = [...newest.keys()].toSorted();
  const layers = ids.map((id, i) => {
    const { path, width: imageWidth, height: imageHeight } = newest.get(id)!.png;
    const imagePath = `${folder}/${fileName(path)}`;
    return { ...LayerInfo.createDefault(i), id, imagePath, offsetX: 0, offsetY: 0, imageWidth, imageHeight };
  });
  return {
    layers: { background: LayerInfo.createBackground(), layers, selectedLayerId: ids.at(-1) },
    notice: '图层数据已损坏，已用图层文件恢复画面，它们的位置和顺序可能有变化',
  };
}
