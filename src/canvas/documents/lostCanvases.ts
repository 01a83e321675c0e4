import { fileName, folders, joinPath, listFolder } from '../../core/files.ts';
import { StorageBox } from '../../core/storage.ts';
import { loadCanvasLayers } from '../layers/layerStore.ts';
import { CanvasDocumentMeta } from './canvasList.ts';
import { previewPathOf } from './picture/preview.ts';
import { CanvasBackupService } from './snapshots.ts';

/**
 * Looks for the works of an account whose list is missing or can't be read: what its old list says, as it is stored,
 * and what has left pictures on the device. Works of others are left alone.
 */
export async function findLostCanvases(userId: number): Promise<readonly unknown[]> {
  const old = await new StorageBox(`canvas_list_uid_${userId}`).get('canvasList');
  if (Array.isArray(old)) return old;
  const prefix = `u${userId}_`;
  const places = ['canvas_backups', 'canvas_images'].map((name) => joinPath(folders.documents, name));
  const names = (await Promise.all(places.map(listFolder))).flat().map(({ path }) => fileName(path));
  const ids = [...new Set(names)].filter((name) => name.startsWith(prefix));
  const found = ids.map(async (id) => {
    const known = (await fromBackup(id)) ?? (await fromLayers(id));
    if (!known) return undefined;
    const createdAt = new Date(Number(id.slice(prefix.length)) / 1000);
    const { name = '恢复的画布', width, height } = known;
    return CanvasDocumentMeta.toJson({
      id,
      name,
      createdAt,
      width,
      height,
      previewImagePath: previewPathOf(id),
    });
  });
  return (await Promise.all(found)).filter(Boolean);
}

interface Known {
  readonly name?: string | undefined;
  readonly width: number;
  readonly height: number;
}

async function fromBackup(id: string): Promise<Known | undefined> {
  for await (const { name, documentSize } of CanvasBackupService.read(id)) return { name, ...documentSize };
  return undefined;
}

/** A copy or an import has no backup until somebody draws on it. */
async function fromLayers(id: string): Promise<Known | undefined> {
  const stored = await loadCanvasLayers(id).catch(() => undefined);
  const { documentWidth: width, documentHeight: height } = stored?.layers[0] ?? {};
  return width && height ? { width, height } : undefined;
}
