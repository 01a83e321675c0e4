import { StorageBox } from '../../core/storage.ts';

/*
 * A tab can close at any moment. Work that must not stay half done is noted here, and finished when the app starts
 * again.
 */

const box = new StorageBox('unfinished_canvases');

/**
 * `backup`: the layers may be newer than the last backup. `preview`: they may also be newer than the preview. `removal`:
 * the canvas's files are being deleted.
 */
type UnfinishedWork = 'backup' | 'preview' | 'removal';

export async function beginWork(canvasId: string, work: UnfinishedWork): Promise<void> {
  await box.update(canvasId, (noted) => (work === 'backup' ? (noted ?? work) : work));
}

export async function endWork(canvasId: string): Promise<void> {
  await box.delete(canvasId);
}

export async function endBackup(canvasId: string): Promise<void> {
  await box.update(canvasId, (noted) => (noted === 'backup' ? undefined : noted));
}

export async function isPreviewOutdated(canvasId: string): Promise<boolean> {
  return (await box.get(canvasId)) === 'preview';
}

export async function unfinishedWork(): Promise<readonly (readonly [canvasId: string, work: unknown])[]> {
  return box.entries();
}
