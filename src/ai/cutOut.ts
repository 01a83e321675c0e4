import type { Size } from '../core/pixels/geometry.ts';
import type { InpaintMask } from './maskPicture.ts';

/** Returns the selected part of a picture as PNG, in the document's size. */
export async function cutOut(
  picture: Uint8Array<ArrayBuffer>,
  mask: InpaintMask,
  { width, height }: Size,
): Promise<Blob> {
  const bitmap = await createImageBitmap(new Blob([picture]));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  const shape = new ImageData(mask.width, mask.height);
  for (let i = 0; i < mask.values.length; i += 1) shape.data[i * 4 + 3] = mask.values[i]!;
  context.putImageData(shape, mask.left, mask.top);
  context.globalCompositeOperation = 'source-in';
  context.drawImage(bitmap, 0, 0, width, height);
  bitmap.close();
  return canvas.convertToBlob({ type: 'image/png' });
}
