import { fileName, folders, joinPath, listFolder } from '../../core/files.ts';
import { AppLogger } from '../../core/log.ts';
import { StorageBox } from '../../core/storage.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { loadCanvasLayers } from '../layers/layerStore.ts';
import { canvasListBox, CanvasDocumentMeta, isIntactList, listKey, readEntries } from './canvasList.ts';
import { previewPathOf } from './picture/preview.ts';
import { backupsFolder, CanvasBackupService } from './snapshots.ts';

/** Restores the canvases that an account's list has lost. A damaged list is kept under another key. */
export async function repairCanvasList(userId: number): Promise<void> {
  const box = canvasListBox(userId);
  const found = readableEntries(await findLostCanvases(userId));
  let restoredCount: number | undefined;
  let isMissing = false;
  await box.updateAll([listKey], ([value]) => {
    // Another tab may have repaired it already and added a canvas since.
    if (isIntactList(value)) return {};
    isMissing = value === undefined;
    const kept = Array.isArray(value) ? readableEntries(value) : [];
    const lost = found.filter(({ meta }) => kept.every((entry) => entry.meta!.id !== meta!.id));
    restoredCount = lost.length;
    return { [listKey]: [...kept, ...lost].map(({ stored }) => stored), [`${listKey}_damaged`]: value };
  });
  // A missing list with nothing to restore is nearly always a new account.
  if (restoredCount === undefined || (isMissing && restoredCount === 0)) return;
  AppLogger.warning(`[画布存储][mendList] 已修复作品列表 userId=${userId} count=${restoredCount}`);
  showOverlayToast(
    restoredCount > 0
      ? `作品列表有损坏，已从备份找回 ${restoredCount} 个作品`
      : '作品列表有损坏，没有找到其余作品的备份',
  );
}

const readableEntries = (list: unknown) => readEntries(list).filter(({ meta }) => meta !== undefined);

/** Finds an account's canvases in the list of an older version or, without one, by the files that they have left. */
async function findLostCanvases(userId: number): Promise<readonly unknown[]> {
  const old = await new StorageBox(`canvas_list_uid_${userId}`).get('canvasList');
  if (Array.isArray(old)) return old;
  const prefix = `u${userId}_`;
  const places = [backupsFolder, joinPath(folders.documents, 'canvas_images')];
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

interface FoundCanvas {
  readonly name?: string | undefined;
  readonly width: number;
  readonly height: number;
}

async function fromBackup(id: string): Promise<FoundCanvas | undefined> {
  for await (const { name, documentSize } of CanvasBackupService.read(id)) return { name, ...documentSize };
  return undefined;
}

/** Copies and imports of older versions have no backup until somebody draws on them. */
async function fromLayers(id: string): Promise<FoundCanvas | undefined> {
  const stored = await loadCanvasLayers(id).catch(() => undefined);
  const { documentWidth: width, documentHeight: height } = stored?.layers[0] ?? {};
  return width && height ? { width, height } : undefined;
}
