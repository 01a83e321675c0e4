import { beforeEach, expect, test, vi } from 'vitest';
import { signInForTest } from './testService.ts';
import { compressImageForUpload, UploadService } from './upload.ts';

/** A picture with rows that hardly compress, so that it can be large. */
async function draw(width: number, height: number, noisyRows: number, type: string): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d')!;
  const strip = context.createImageData(width, 20);
  strip.data.set(strip.data.map((_, index) => (index % 4 === 3 ? 255 : Math.random() * 256)));
  for (let y = 0; y < noisyRows; y += 20) context.putImageData(strip, 0, y);
  return canvas.convertToBlob({ type, quality: 1 });
}

const load = async (url: string) => (await fetch(url)).blob();

beforeEach(async () => {
  await signInForTest();
});

test('a small picture arrives as it is, under the type of its bytes, and no token leaves with it', async () => {
  const picture = await draw(100, 60, 60, 'image/webp');
  const headers = vi.spyOn(XMLHttpRequest.prototype, 'setRequestHeader');
  const progress = vi.fn();
  const named = new File([picture], 'IMG_0001.HEIC', { type: 'image/heic' });
  const { fileUrl, objectKey } = await UploadService.uploadWorkImage(named, progress);
  const sent = headers.mock.calls.slice(-1);
  headers.mockRestore();
  expect(sent).toEqual([['Content-Type', 'image/webp']]);
  expect(progress).toHaveBeenLastCalledWith(1);
  expect(fileUrl).toContain(objectKey);
  const arrived = await load(fileUrl);
  expect([arrived.type, arrived.size]).toEqual(['image/webp', picture.size]);
});

test.each([
  ['image/png', { width: 2500, height: 1500, noisyRows: 180 }, { width: 1920, height: 1152 }],
  ['image/jpeg', { width: 1500, height: 1200, noisyRows: 700 }, { width: 1500, height: 1200 }],
])('a large %s is made smaller, but not below what a screen shows', async (type, from, to) => {
  const picture = await draw(from.width, from.height, from.noisyRows, type);
  expect(picture.size).toBeGreaterThan(1024 ** 2);
  const { fileUrl } = await UploadService.uploadCommentImage(picture);
  const arrived = await load(fileUrl);
  const { width, height } = await createImageBitmap(arrived);
  expect({ type: arrived.type, width, height }).toEqual({ type, ...to });
  expect(arrived.size).toBeLessThan(picture.size);
});

test('what isn’t shown everywhere becomes a JPEG, and what can’t be read isn’t sent', async () => {
  const bitmap = 'Qk06AAAAAAAAADYAAAAoAAAAAQAAAAEAAAABABgAAAAAAAQAAAAAAAAAAAAAAAAAAAAAAAAA/7JyAA==';
  const onePixel = Uint8Array.from(atob(bitmap), (character) => character.charCodeAt(0));
  expect((await compressImageForUpload(new Blob([onePixel]))).type).toBe('image/jpeg');
  await expect(UploadService.uploadReportImage(new Blob(['no picture']))).rejects.toThrow('无法读取图片');
});
