import { StorageBox } from '../../core/storage.ts';

/*
 * A tab can end at any moment. What it has begun and must not stay half done is noted here, and finished when the
 * app starts again.
 */

const box = new StorageBox('unfinished_canvases');

/** The layers may be newer than the preview; or what is kept of the canvas is on its way out. */
export type UnfinishedWork = 'preview' | 'removal';

export async function beginWork(canvasId: string, work: UnfinishedWork): Promise<void> {
  await box.put(canvasId, work);
}

export async function endWork(canvasId: string): Promise<void> {
  await box.delete(canvasId);
}

export async function unfinishedWork(): Promise<readonly (readonly [canvasId: string, work: unknown])[]> {
  return box.entries();
}
