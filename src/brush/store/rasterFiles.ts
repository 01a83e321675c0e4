import { asJsonMap, type JsonMap } from '../../core/json.ts';
import { fileName, folders, joinPath, listFolder, removeFile, writeFile } from '../../core/files.ts';
import type { Brush } from '../model/brush.ts';

/* Files with the user's own heads and textures. Each file belongs to one brush, and is never overwritten. */

const pictureFolders = {
  image: joinPath(folders.support, 'user_brush_heads'),
  texture: joinPath(folders.support, 'user_brush_textures'),
} as const;

/**
 * Moves the pictures of brushes into files, and passes the brushes with their paths to `store`. If anything fails, the
 * new files are deleted.
 */
export function storeImages(
  brushes: readonly Brush[],
  store: (filed: readonly Brush[]) => Promise<void>,
  ownFiles: readonly string[] = [],
): Promise<void> {
  return navigator.locks.request(lockName, { mode: 'shared' }, () => writeImages(brushes, store, ownFiles));
}

const lockName = 'brush images';

/** Removes the files that no brush uses: a tab may have closed before it stored their brushes. */
export function removeUnusedImages(readLibrary: () => Promise<unknown>): Promise<void> {
  return navigator.locks.request(lockName, async () => {
    const library = await readLibrary();
    if (library === undefined) return;
    // As text, since even a damaged brush may keep its pictures.
    const text = JSON.stringify(library);
    const files = (await Promise.all(Object.values(pictureFolders).map(listFolder))).flat();
    for (const { path } of files) if (!text.includes(fileName(path))) await removeFile(path);
  });
}

async function writeImages(
  brushes: readonly Brush[],
  store: (filed: readonly Brush[]) => Promise<void>,
  ownFiles: readonly string[],
): Promise<void> {
  const written: string[] = [];
  try {
    const filing = brushes.map((brush) => fileImages(brush, ownFiles, written));
    // Wait for all, so that no file is written after the cleanup below.
    await Promise.allSettled(filing);
    await store(await Promise.all(filing));
  } catch (error) {
    await Promise.allSettled(written.map(removeFile));
    throw error;
  }
}

/** Drops paths that aren't in `ownFiles`: such files may belong to another brush, or to something else. */
async function fileImages(brush: Brush, ownFiles: readonly string[], written: string[]): Promise<Brush> {
  const filed: Record<string, unknown> = { ...brush };
  for (const kind of ['image', 'texture'] as const) {
    const path = brush[`${kind}Path`];
    const bytes = brush[`${kind}PNGData`];
    if (path !== undefined && !ownFiles.includes(path)) delete filed[`${kind}Path`];
    if (!bytes) continue;
    const newPath = joinPath(pictureFolders[kind], `${crypto.randomUUID()}.png`);
    written.push(newPath);
    await writeFile(newPath, new Uint8Array(bytes));
    filed[`${kind}Path`] = newPath;
    delete filed[`${kind}PNGData`];
  }
  if (brush.dualBrush) filed.dualBrush = await fileImages(brush.dualBrush, ownFiles, written);
  return filed;
}

export function imageFilesOf(stored: JsonMap | undefined): readonly string[] {
  if (!stored) return [];
  const own = [stored.imagePath, stored.texturePath].filter(
    (path): path is string =>
      typeof path === 'string' &&
      Object.values(pictureFolders).some((folder) => path.startsWith(`${folder}/`)),
  );
  return [...own, ...imageFilesOf(asJsonMap(stored.dualBrush))];
}
