import { Problem } from '../../../core/problem.ts';
import type { Size } from '../../../core/pixels/geometry.ts';

const longestSide = 8192;
const mostLayers = 500;
/** In bytes: the engine keeps the painted parts of all layers in memory. */
const largestDocument = 4 * 1024 ** 3;

/**
 * Refuses canvases that no device could open. `pictures` are those of the painted layers. `consequence` tells the user
 * what too many layers mean.
 */
export function checkImportLimits(
  { width, height }: Size,
  layerCount: number,
  pictures: readonly Size[],
  consequence = '暂不支持导入',
): void {
  if (!(width >= 1 && height >= 1)) throw new Problem('画布尺寸无效，无法导入');
  if (Math.max(width, height) > longestSide) {
    throw new Problem(`画布尺寸 ${width}x${height} 超过 ${longestSide}px 上限，暂不支持导入`);
  }
  const pixelCount = pictures.reduce((sum, picture) => sum + picture.width * picture.height, 0);
  if (layerCount > mostLayers || pixelCount * 4 > largestDocument) {
    throw new Problem(`图层过多（${layerCount} 个），${consequence}`);
  }
}
