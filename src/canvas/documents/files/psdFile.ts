/*
 * Imports a PSD file as a new canvas. The header is checked first, then a worker reads the file
 * and puts the layers' pictures into the folder of the new canvas, and their records are stored
 * once it is done. What could not be kept is collected on the way and shown in one notice after
 * the canvas exists.
 */
import { Problem } from '../../../core/problem.ts';
import { readFile, resolveStoredPath } from '../../../core/files.ts';
import type { Size } from '../../../core/pixels/geometry.ts';
import { runTask } from '../../../core/task.ts';
import { showIconToast } from '../../../ui/notices.tsx';
import { checkpointFolderOf } from '../../layers/layerImages.ts';
import { LayerInfo } from '../../layers/layerRecord.ts';
import { resetCanvasLayerStore } from '../../layers/layerStore.ts';
import { makeCanvas, reportCreation } from '../canvasLifecycle.ts';
import type { PsdReading, ReadPsdFile } from './psdReader.ts';

/**
 * The width is the last field needed: it starts at byte 18 and ends at 22.
 */
const headerSize = 22;
const shortestSide = 10;
const longestSide = 4096;

/** Long enough to be read while the canvas opens. */
const noticeMs = 5000;

/** Reads only the header, so that unsuitable files are refused before they are loaded. */
async function readPsdDocumentSize(path: string): Promise<Size> {
  const file = await readFile(path);
  if (!file) throw new Problem('PSD 文件不存在或无法读取');
  if (file.size < headerSize) throw new Problem('PSD 文件不完整，无法读取尺寸');
  const header = new DataView(await file.slice(0, headerSize).arrayBuffer());
  const mark = new TextDecoder().decode(header.buffer.slice(0, 4));
  if (mark !== '8BPS') throw new Problem('请选择有效的 PSD 文件');
  // The height comes before the width. Both are big-endian, which is what DataView reads by
  // default.
  const [height, width] = [header.getUint32(14), header.getUint32(18)];
  if (Math.min(width, height) < shortestSide) throw new Problem('PSD 文档尺寸过小，无法创建画布');
  if (Math.max(width, height) > longestSide) {
    throw new Problem(`PSD 尺寸 ${width}x${height} 超过 ${longestSide}px 上限，暂不支持导入`);
  }
  return { width, height };
}

/** Creates a canvas from a PSD file and resolves to its id. */
export async function importPsd(path: string, name: string, signal?: AbortSignal): Promise<string> {
  const size = await readPsdDocumentSize(path);
  // Filled while `create` runs and read only after reportCreation has resolved.
  const changes: string[] = [];
  const create = () =>
    makeCanvas(async (id) => {
      const folder = checkpointFolderOf(id);
      // The worker gets the resolved path, while the layer records below keep the stored form of
      // the folder.
      const reading: PsdReading = { path, folder: resolveStoredPath(folder) };
      const worker = new Worker(new URL('./psdReader.ts', import.meta.url), { type: 'module' });
      const read = await runTask<ReadPsdFile>(worker, reading, signal);
      if (read.effectCount > 0) changes.push(`${read.effectCount} 个图层的效果未能导入`);
      if (read.isCmyk) changes.push('CMYK 颜色已近似转换');
      const layers = read.layers.map(({ look, picture }, i): LayerInfo => {
        const layer = { ...LayerInfo.createDefault(i), ...look };
        if (!picture) return layer;
        const { left: offsetX, top, width: imageWidth, height: imageHeight } = picture;
        // Counts from the bottom edge of the document up to the bottom of the picture. With a
        // height of 20, a picture at top 2 that is 5 high gets 20 - 2 - 5 = 13.
        const offsetY = size.height - top - imageHeight;
        return {
          ...layer,
          imagePath: `${folder}/${picture.name}`,
          offsetX,
          offsetY,
          imageWidth,
          imageHeight,
        };
      });
      await resetCanvasLayerStore(id, {
        background: { ...LayerInfo.createBackground(), isHidden: !read.hasPaper },
        layers,
        // Preferably one that can be drawn on at once.
        selectedLayerId: (
          layers.findLast(({ isHidden, isLocked }) => !isHidden && !isLocked) ?? layers.at(-1)
        )?.id,
      });
      return { ...size, name, preview: undefined };
    }, signal);
  const { id } = await reportCreation('import_psd', size, create);
  // The closing warning goes only with at least one concrete change, so a plain import shows no
  // notice.
  if (changes.length > 0) {
    showIconToast([...changes, '画面可能与原文件不同'].join('\n'), undefined, noticeMs);
  }
  return id;
}
