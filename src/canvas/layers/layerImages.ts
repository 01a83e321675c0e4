import { isPlainName, readFile, resolveStoredPath, writeFile } from '../../core/files.ts';
import { AppLogger } from '../../core/log.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import type { LayerInfo } from './layerRecord.ts';
import { changeLayers, loadCanvasLayers } from './layerStore.ts';

/* The pictures of layers: a PNG file each. A new picture never overwrites the file that a stored layer shows. */

/** A part of a path that comes from an id. Ids also come from addresses, and from files of others. */
export function safeSegment(id: string): string {
  if (!isPlainName(id)) throw new RangeError('canvasId 不是安全路径段');
  return id;
}

/** Where a canvas's layer pictures lie, as stored. */
export const imageFolderOf = (canvasId: string) => `canvas_images/${safeSegment(canvasId)}`;

export const checkpointFolderOf = (canvasId: string) => `${imageFolderOf(canvasId)}/checkpoints`;

/**
 * Where the next picture of a layer goes, as stored: into the slot that its record doesn't show. So the last one
 * is there until the record names the new one.
 */
export function checkpointSlotPath(canvasId: string, layerId: string, currentPath = ''): string {
  const slot = currentPath.endsWith(`/layer_${layerId}_a.png`) ? 'b' : 'a';
  return `${checkpointFolderOf(canvasId)}/layer_${safeSegment(layerId)}_${slot}.png`;
}

export interface LayerPng extends Size {
  /** Absolute. */
  readonly path: string;
}

const signature = [137, 80, 78, 71, 13, 10, 26, 10];
const ending = [0, 0, 0, 0, 73, 69, 78, 68];

/** A picture file that is there and whole; nothing else. Only its first and last bytes are read. */
export async function validateLayerPng(path: string): Promise<LayerPng | undefined> {
  const file = await readFile(path);
  if (!file || file.size <= 32) return undefined;
  const [head, tail] = await Promise.all(
    [file.slice(0, 24), file.slice(-12, -4)].map(async (part) => new DataView(await part.arrayBuffer())),
  );
  const begins = (view: DataView, bytes: readonly number[]) =>
    bytes.every((byte, i) => view.getUint8(i) === byte);
  if (!begins(head!, signature) || !begins(tail!, ending)) return undefined;
  const width = head!.getUint32(16);
  const height = head!.getUint32(20);
  return width > 0 && height > 0 ? { path, width, height } : undefined;
}

/** The picture of a stored layer, if it has one and it is whole. */
export async function findLayerPng({ imagePath }: LayerInfo): Promise<LayerPng | undefined> {
  return imagePath ? validateLayerPng(resolveStoredPath(imagePath)) : undefined;
}

/** Where a picture lies in its document: from the left, and from the bottom up to its lower edge. */
export interface ImagePlace extends Size {
  readonly offsetX: number;
  readonly offsetY: number;
}

/** A picture of this size may be blank. */
const suspiciousSize = 5000;

export const LayerImageService = {
  /**
   * Stores a layer's picture, and its path and place in the layer's record if there is one. Answers the path as it
   * is stored. A picture that may be blank doesn't replace a painted one unless that is forced; then the answer is
   * nothing.
   */
  async saveLayerImageToFile(
    canvasId: string,
    layerId: string,
    png: Uint8Array<ArrayBuffer>,
    place: ImagePlace,
    { forceOverwrite = false }: { readonly forceOverwrite?: boolean } = {},
  ): Promise<string | undefined> {
    return changeFiles(canvasId, async () => {
      const stored = await loadCanvasLayers(canvasId);
      const current = stored?.layers.find(({ id }) => id === layerId)?.imagePath;
      const oldSize = current ? ((await readFile(resolveStoredPath(current)))?.size ?? 0) : 0;
      if (!forceOverwrite && png.length <= suspiciousSize && oldSize > suspiciousSize) {
        AppLogger.warning(
          `[LayerImageService.saveLayerImageToFile] 拒绝空图层覆盖已有笔迹 layerId=${layerId} new=${png.length} old=${oldSize}`,
        );
        return undefined;
      }
      const imagePath = checkpointSlotPath(canvasId, layerId, current);
      await writeFile(resolveStoredPath(imagePath), png);
      const { offsetX, offsetY, width: imageWidth, height: imageHeight } = place;
      const shown = { imagePath, offsetX, offsetY, imageWidth, imageHeight };
      if (stored) {
        await changeLayers(canvasId, ({ layers, ...rest }) => ({
          ...rest,
          layers: layers.map((layer) => (layer.id === layerId ? { ...layer, ...shown } : layer)),
        }));
      }
      return imagePath;
    });
  },
};

const filesOf = (canvasId: string) => `canvas files ${canvasId}`;

/** Runs what replaces a canvas's pictures, one after the other and never while they are read, in any tab. */
export function changeFiles<T>(canvasId: string, work: () => Promise<T>): Promise<T> {
  return navigator.locks.request(filesOf(canvasId), work) as Promise<T>;
}

/** Runs what reads a canvas's pictures together with its records, so that both belong together. */
export function readFiles<T>(canvasId: string, work: () => Promise<T>): Promise<T> {
  return navigator.locks.request(filesOf(canvasId), { mode: 'shared' }, work) as Promise<T>;
}
