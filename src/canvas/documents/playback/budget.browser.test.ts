import { beforeEach, expect, test } from 'vitest';
import { folders, joinPath, listFolder, readFile, sizeOnDisk, writeFile } from '../../../core/files.ts';
import { clearDevice } from '../testCanvas.ts';
import { framePathOf } from './archive.ts';
import { shrinkFilms } from './budget.ts';

beforeEach(clearDevice);

/** Noise, which JPEG can't compress. */
async function noisyFrame(): Promise<Blob> {
  const context = new OffscreenCanvas(400, 300).getContext('2d')!;
  const image = context.createImageData(400, 300);
  for (let i = 0; i < image.data.length; i += 1) image.data[i] = i % 4 === 3 ? 255 : Math.random() * 256;
  context.putImageData(image, 0, 0);
  return context.canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
}

test('films beyond the budget get smaller frames, others stay as they are', async () => {
  const frame = await noisyFrame();
  const films = [10, 10, 1].map((count, i) => ({
    root: joinPath(folders.documents, 'playback', `u7_${i}`),
    count,
  }));
  for (const { root, count } of films) {
    for (let i = 1; i <= count; i += 1) await writeFile(framePathOf(root, i), frame);
  }
  await shrinkFilms(frame.size * 11, 0);
  for (const { root, count } of films) expect(await listFolder(joinPath(root, 'frames'))).toHaveLength(count);
  expect(await sizeOnDisk(joinPath(folders.documents, 'playback'))).toBeLessThan(frame.size * 11);
  expect((await readFile(framePathOf(films[2]!.root, 1)))!.size).toBe(frame.size);
  const smaller = await createImageBitmap((await readFile(framePathOf(films[0]!.root, 1)))!);
  expect(smaller.width / smaller.height).toBeCloseTo(4 / 3, 1);
});
