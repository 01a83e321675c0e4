import { fileName, folders, joinPath, listFolder } from '../../core/files.ts';
import { StorageBox } from '../../core/storage.ts';
import { CanvasDocumentMeta } from './canvasList.ts';
import { previewPathOf } from './picture/preview.ts';
import { CanvasBackupService } from './snapshots.ts';

/**
 * Looks for the works of an account whose list is missing or can't be read: what its old list says, as it is stored,
 * and what has a backup. Works of others are left alone.
 */
export async function findLostCanvases(userId: number): Promise<readonly unknown[]> {
  const old = await new StorageBox(`canvas_list_uid_${userId}`).get('canvasList');
  if (Array.isArray(old)) return old;
  const prefix = `u${userId}_`;
  const ids = (await listFolder(joinPath(folders.documents, 'canvas_backups')))
    .map(({ path }) => fileName(path))
    .filter((name) => name.startsWith(prefix));
  return (await Promise.all(ids.map((id) => fromBackup(id, Number(id.slice(prefix.length)) / 1000)))).filter(
    Boolean,
  );
}

async function fromBackup(id: string, created: number): Promise<unknown> {
  for await (const { name, documentSize } of CanvasBackupService.read(id)) {
    return CanvasDocumentMeta.toJson({
      id,
      name: name ?? '恢复的画布',
      createdAt: new Date(created),
      ...documentSize,
      previewImagePath: previewPathOf(id),
    });
  }
  return undefined;
}
