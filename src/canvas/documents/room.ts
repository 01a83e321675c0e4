import type { SessionRequests } from '../../core/host/drawingPage.ts';
import { fileName, isStorageFull, listFolder } from '../../core/files.ts';
import { logTaggedWarning } from '../../core/log.ts';
import { changeFiles } from '../layers/layerImages.ts';
import { thinLongestFilm } from './playback/budget.ts';
import { backupsFolder, CanvasBackupService } from './snapshots.ts';

/* Frees space when the device is full. Film frames go first, then old backups. */

/** Runs `work`, and runs it again as long as more space can be freed for it. */
export async function withRoom<T>(work: () => Promise<T>): Promise<T> {
  for (;;) {
    try {
      return await work();
    } catch (error) {
      if (!isStorageFull(error) || !(await makeRoom())) throw error;
    }
  }
}

/** Resolves to whether anything was freed. */
async function makeRoom(): Promise<boolean> {
  const hasFreed = (await thinLongestFilm()) || (await removeOldBackups());
  logTaggedWarning('画布存储', 'makeRoom', `存储空间不足 freed=${hasFreed}`);
  return hasFreed;
}

/** Keeps the newest backup of each canvas. */
async function removeOldBackups(): Promise<boolean> {
  let hasRemoved = false;
  for (const { path } of await listFolder(backupsFolder)) {
    const canvasId = fileName(path);
    // A new backup may still be on its way.
    if (await changeFiles(canvasId, () => CanvasBackupService.prune(canvasId, 1))) hasRemoved = true;
  }
  return hasRemoved;
}

export const roomRequests: Pick<SessionRequests, 'makeRoom'> = {
  makeRoom: async () => ({ ok: true, hasFreed: await makeRoom() }),
};
