import { StorageBox } from '../../core/storage.ts';

/*
 * A tab can close at any moment. Work that must not stay half done is noted here, and finished when the app starts
 * again.
 */

const box = new StorageBox('unfinished_canvases');

/** `preview`: the layers may be newer than the preview. `removal`: the canvas's files are being deleted. */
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
