import { isStorageFull, joinPath, openTemporaryFolder, removeFile, writeFile } from '../../core/files.ts';
import { logTaggedWarning } from '../../core/log.ts';
import { changeFiles } from '../layers/layerImages.ts';
import { framesToRemove } from './playback/budget.ts';
import { CanvasBackupService } from './snapshots.ts';

/** For records and previews. */
const spareBytes = 100_000;

/**
 * Runs `work`. If the device is full, this makes room for what `work` still needs, and runs it once more. Film frames go
 * first, then old backups. If that wouldn't be enough, they stay.
 */
export async function withRoom<T>(work: () => Promise<T>, missingBytes: () => Promise<number>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (!isStorageFull(error) || !(await makeRoom((await missingBytes()) + spareBytes))) throw error;
    return work();
  }
}

/** Resolves to whether there is enough space now. */
async function makeRoom(bytes: number): Promise<boolean> {
  const frames = await framesToRemove(bytes);
  let freed = frames.bytes;
  const backups = [];
  for (const backup of freed < bytes ? await CanvasBackupService.listOld() : []) {
    if (freed >= bytes) break;
    backups.push(backup);
    freed += backup.bytes;
  }
  const isEnough = freed >= bytes || (freed > 0 && (await isFree(bytes - freed)));
  logTaggedWarning('画布存储', 'makeRoom', `存储空间不足 bytes=${bytes} freed=${isEnough ? freed : 0}`);
  if (!isEnough) return false;
  await Promise.all([
    ...frames.paths.map(removeFile),
    // Another tab may be repairing its canvas from this backup.
    ...backups.map(({ canvasId, path }) => changeFiles(canvasId, () => removeFile(path))),
  ]);
  return true;
}

/** Tries it out: browsers only estimate how much is free. */
async function isFree(bytes: number): Promise<boolean> {
  const folder = await openTemporaryFolder();
  try {
    await writeFile(joinPath(folder.path, 'space'), new Uint8Array(bytes));
    return true;
  } catch (error) {
    if (isStorageFull(error)) return false;
    throw error;
  } finally {
    await folder.release();
  }
}
