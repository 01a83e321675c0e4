import { vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { folders, joinPath, readBytes, readFile, removeFile, writeFile } from '../../core/files.ts';
import { layerBox } from '../../core/canvasRecords.ts';
import { CanvasStorage } from './canvasList.ts';
import { endWork, unfinishedWork } from './unfinished.ts';

/** Removes all files and canvases, and signs in. */
export async function clearDevice(): Promise<void> {
  localStorage.clear();
  for (const folder of [folders.documents, folders.cache]) {
    // The last test may still be writing something in the background, such as a backup.
    await vi.waitFor(() => removeFile(folder), { timeout: 10_000 });
  }
  await layerBox.clear();
  for (const [id] of await unfinishedWork()) await endWork(id);
  CanvasStorage.bindAccount(7);
  for (const { id } of await CanvasStorage.getCanvasListAsync()) await CanvasStorage.removeCanvas(id);
}

/** Writes a PNG like the drawing page does. The colour "cut" makes a truncated file. */
export async function pictureFile(color: string, width: number, height: number): Promise<string> {
  const path = joinPath(folders.temporary, `${crypto.randomUUID()}.png`);
  if (width === 0) await writeFile(path, '');
  else {
    const context = new OffscreenCanvas(width, height).getContext('2d')!;
    context.fillStyle = color === 'cut' ? 'red' : color;
    context.fillRect(0, 0, width, height);
    const png = await context.canvas.convertToBlob();
    await writeFile(path, color === 'cut' ? png.slice(0, -20) : png);
  }
  return path;
}

/** Changes some bytes of a picture's pixels, as a failing device can. */
export async function spoilFile(path: string): Promise<void> {
  await writeFile(path, (await readBytes(path))!.fill(7, -40, -30));
}

/** The colour of the top left pixel. */
export async function colorOf(path: string): Promise<string> {
  const picture = await createImageBitmap((await readFile(path))!);
  const context = new OffscreenCanvas(1, 1).getContext('2d')!;
  context.drawImage(picture, 0, 0);
  return { ff0000: 'red', '0000ff': 'blue', '008000': 'green', '000000': 'black', ffffff: 'white' }[
    Array.from(context.getImageData(0, 0, 1, 1).data.slice(0, 3))
      .map((part) => part.toString(16).padStart(2, '0'))
      .join('')
  ]!;
}

/** Leaves little or no space for new files while `work` runs. */
export async function onFullDevice<T>(work: () => Promise<T>, freeBytes = -1000): Promise<T> {
  const { usage = 0 } = await navigator.storage.estimate();
  const limit = (given: { readonly quotaSize?: number }) =>
    cdp().send('Storage.overrideQuotaForOrigin', { origin: location.origin, ...given });
  await limit({ quotaSize: Math.max(1, usage + freeBytes) });
  try {
    return await work();
  } finally {
    await limit({});
  }
}
