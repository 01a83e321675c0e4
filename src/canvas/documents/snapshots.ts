import {
  copyFile,
  fileExists,
  fileName,
  folders,
  isStorageFull,
  joinPath,
  listFolder,
  readFile,
  readText,
  removeFile,
  sizeOnDisk,
  writeFile,
} from '../../core/files.ts';
import { asJsonMap, mapsIn } from '../../core/json.ts';
import { formatDateTime } from '../../core/format.ts';
import { logTaggedError, logTaggedInfo } from '../../core/log.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import {
  findLayerPng,
  haveSamePixels,
  readFiles,
  safeSegment,
  validateLayerPng,
  type LayerPng,
} from '../layers/layerImages.ts';
import { documentSize, layerExpectsPixels, LayerInfo } from '../layers/layerRecord.ts';
import { loadCanvasLayers, type CanvasLayers } from '../layers/layerStore.ts';
import { CanvasStorage } from './canvasList.ts';
import { beginWork, endBackup } from './unfinished.ts';

const tag = '作品备份';

const intervalMs = 20_000;
const keptSnapshots = 3;

/** Written last: a folder that has it is complete. */
const manifestName = 'layers.json';

interface LastSnapshot {
  readonly time: number;
  done: Promise<void>;
  /** The canvas has been saved since. */
  isOutdated: boolean;
}

const lastSnapshots = new Map<string, LastSnapshot>();

/** A layer and its picture at the time of the snapshot. */
interface SnapshotLayer {
  readonly layer: LayerInfo;
  readonly png: LayerPng | undefined;
}

export interface BackupSnapshot extends Omit<CanvasLayers, 'layers'> {
  readonly name: string | undefined;
  /** In milliseconds. */
  readonly time: number;
  readonly documentSize: Size;
  readonly layers: readonly SnapshotLayer[];
}

interface OldSnapshot {
  readonly canvasId: string;
  readonly path: string;
  readonly bytes: number;
}

/** Contains a folder for each canvas. */
export const backupsFolder = joinPath(folders.documents, 'canvas_backups');

export const backupFolderOf = (canvasId: string) => joinPath(backupsFolder, safeSegment(canvasId));

/** Full copies of canvases, for when the originals can't be read. */
export const CanvasBackupService = {
  /**
   * Copies the stored canvas. If that was done in the last 20 seconds, the next copy waits for the end of the sitting:
   * see `finishInterruptedWork`.
   */
  async requestBackupSnapshot(canvasId: string): Promise<void> {
    const last = lastSnapshots.get(canvasId);
    if (!last || Math.abs(Date.now() - last.time) >= intervalMs) return CanvasBackupService.backUp(canvasId);
    last.isOutdated = true;
    await beginWork(canvasId, 'backup');
    return last.done;
  },

  /** Copies the stored canvas now. */
  backUp(canvasId: string): Promise<void> {
    const last = { time: Date.now(), done: Promise.resolve(), isOutdated: false };
    lastSnapshots.set(canvasId, last);
    // One at a time across all tabs, since each removes what looks like a half-finished one.
    last.done = navigator.locks
      .request(`backups of canvas ${canvasId}`, () => makeSnapshot(canvasId))
      .then(() => (last.isOutdated ? undefined : endBackup(canvasId)))
      .catch((error: unknown) =>
        logTaggedError(tag, 'commitSnapshot', `提交快照失败 canvasId=${canvasId}`, error),
      );
    return last.done;
  },

  /** Keeps only the newest snapshots. */
  async prune(canvasId: string, keep: number): Promise<void> {
    const old: string[] = [];
    let count = 0;
    for (const folder of await snapshotFolders(canvasId)) {
      const isWhole = await fileExists(joinPath(folder, manifestName));
      if (isWhole && count < keep) count += 1;
      else old.push(folder);
    }
    for (const path of old) await removeFile(path);
  },

  /** The snapshots of all canvases except the newest ones, oldest first. */
  async listOld(): Promise<readonly OldSnapshot[]> {
    const canvasIds = (await listFolder(backupsFolder)).map(({ path }) => fileName(path));
    const old = canvasIds.map(async (canvasId) => {
      const folders = await snapshotFolders(canvasId);
      const areWhole = await Promise.all(folders.map((path) => fileExists(joinPath(path, manifestName))));
      // Incomplete ones may be snapshots in progress.
      const [, ...others] = folders.filter((_, i) => areWhole[i]);
      return Promise.all(others.map(async (path) => ({ canvasId, path, bytes: await sizeOnDisk(path) })));
    });
    return (await Promise.all(old)).flat().toSorted((a, b) => (fileName(a.path) < fileName(b.path) ? -1 : 1));
  },

  /** All readable snapshots, newest first. */
  async *read(canvasId: string): AsyncGenerator<BackupSnapshot> {
    for (const folder of await snapshotFolders(canvasId)) {
      try {
        const snapshot = await readSnapshot(folder);
        if (snapshot) yield snapshot;
      } catch (error) {
        logTaggedError(tag, 'readSnapshot', `快照清单损坏 dir=${folder}`, error);
      }
    }
  },
};

async function makeSnapshot(canvasId: string): Promise<void> {
  const commit = () => readFiles(canvasId, () => commitSnapshot(canvasId));
  await beginWork(canvasId, 'backup');
  try {
    await commit().catch(async (error: unknown) => {
      if (!isStorageFull(error)) throw error;
      // The new snapshot is worth more than the old ones.
      await CanvasBackupService.prune(canvasId, 1);
      await commit();
    });
  } finally {
    await CanvasBackupService.prune(canvasId, keptSnapshots);
  }
}

async function snapshotFolders(canvasId: string): Promise<readonly string[]> {
  const entries = await listFolder(backupFolderOf(canvasId));
  const paths = entries.filter(({ isFolder }) => isFolder).map(({ path }) => path);
  return paths.toSorted().toReversed();
}

async function commitSnapshot(canvasId: string): Promise<void> {
  const [meta, stored] = await Promise.all([
    CanvasStorage.findCanvasById(canvasId),
    // A damaged canvas must not replace the backups that could repair it.
    loadCanvasLayers(canvasId, true),
  ]);
  if (!stored) return;
  const pngs = await Promise.all(stored.layers.map(findLayerPng));
  if (stored.layers.some((layer, i) => !pngs[i] && layerExpectsPixels(layer)))
    throw new Error('图层文件缺失');
  const manifest = {
    version: 1,
    canvasId,
    name: meta?.name,
    createdAt: formatDateTime(new Date()),
    docWidth: meta?.width ?? null,
    docHeight: meta?.height ?? null,
    selectedLayerId: stored.selectedLayerId ?? null,
    background: LayerInfo.toJson(stored.background),
    layers: stored.layers.map((layer, i) =>
      pngs[i]
        ? { ...LayerInfo.toJson(layer), snapshotPng: `layer_${safeSegment(layer.id)}.png` }
        : LayerInfo.toJson(LayerInfo.withoutPixels(layer)),
    ),
  };
  const [last = ''] = await snapshotFolders(canvasId);
  const files = manifest.layers.flatMap(({ snapshotPng }, i) =>
    typeof snapshotPng === 'string' ? [{ from: pngs[i]!.path, name: snapshotPng }] : [],
  );
  if (await hasSameContent(last, manifest, files)) {
    // Updates its time: a repair takes the newest picture, which could be one of a change that was undone. If that fails,
    // such as on a full device, no other backup has to go for it.
    return writeFile(joinPath(last, manifestName), JSON.stringify(manifest)).catch(() => undefined);
  }
  // Names decide which snapshots are kept. If the clock was ahead before, count on from the newest name.
  const time = Math.max(Date.now() * 1000, Number(/\d+$/.exec(last)?.[0] ?? 0) + 1);
  const folder = joinPath(backupFolderOf(canvasId), `snap_${time}`);
  const copies = files.map(({ from, name }) => copyFile(from, joinPath(folder, name)));
  // If one fails, the folder can't be removed until the others have ended, too.
  await Promise.allSettled(copies);
  await Promise.all(copies);
  await writeFile(joinPath(folder, manifestName), JSON.stringify(manifest));
  logTaggedInfo(
    tag,
    'commitSnapshot',
    `快照已提交 canvasId=${canvasId} dir=${fileName(folder)} layers=${files.length}`,
  );
}

/** These change with each save or sitting, even if the drawing doesn't. */
const passingFields = ['createdAt', 'selectedLayerId', 'tempId', 'imagePath'];

const lastingFields = (manifest: unknown) =>
  JSON.stringify(manifest, (key, value: unknown) => (passingFields.includes(key) ? undefined : value));

async function hasSameContent(
  folder: string,
  manifest: object,
  files: readonly { readonly from: string; readonly name: string }[],
): Promise<boolean> {
  const text = await readText(joinPath(folder, manifestName));
  try {
    if (text === undefined || lastingFields(JSON.parse(text)) !== lastingFields(manifest)) return false;
  } catch {
    return false;
  }
  const same = await Promise.all(files.map(({ from, name }) => haveSamePixels(from, joinPath(folder, name))));
  return !same.includes(false);
}

async function readSnapshot(folder: string): Promise<BackupSnapshot | undefined> {
  const file = await readFile(joinPath(folder, manifestName));
  if (!file) return undefined;
  const manifest = asJsonMap(JSON.parse(await file.text()));
  const maps = mapsIn(manifest?.layers);
  if (!manifest || maps.length === 0) return undefined;
  const background = asJsonMap(manifest.background);
  const { name, docWidth, docHeight } = manifest;
  return {
    name: typeof name === 'string' ? name : undefined,
    time: Math.max(Number(/\d+$/.exec(folder)?.[0] ?? 0) / 1000, file.lastModified),
    documentSize: documentSize({ width: Number(docWidth), height: Number(docHeight) }),
    background: background ? LayerInfo.fromJson(background) : LayerInfo.createBackground(),
    selectedLayerId: typeof manifest.selectedLayerId === 'string' ? manifest.selectedLayerId : undefined,
    layers: await Promise.all(
      maps.map(async (map) => {
        const { snapshotPng } = map;
        const png =
          typeof snapshotPng === 'string'
            ? await validateLayerPng(joinPath(folder, fileName(snapshotPng)))
            : undefined;
        return { layer: LayerInfo.fromJson(map), png };
      }),
    ),
  };
}
