import { clearTemporaryFiles, folders, listFolder, removeFile, sizeOnDisk } from './files.ts';
import { formatByteSize } from './format.ts';
import { asyncProvider } from './state.ts';

/** The bytes that clearing the caches can free. */
export async function measureCacheBytes(): Promise<number> {
  const sizes = await Promise.all(
    [folders.temporary, folders.cache].map((folder) => sizeOnDisk(folder).catch(() => 0)),
  );
  return sizes.reduce((sum, size) => sum + size, 0);
}

/** The same as a text; measured anew after `container.invalidate`. */
export const cacheSizeProvider = asyncProvider(
  'cacheSizeProvider',
  async () => formatByteSize(await measureCacheBytes()),
  { lifetime: 'watched' },
);

/** Removes what can be fetched or made again, but nothing that is being written or that a running task needs. */
export async function clearAppCaches(): Promise<void> {
  for (const { path } of await listFolder(folders.cache)) {
    await removeFile(path).catch((error: unknown) => {
      if ((error as DOMException).name !== 'NoModificationAllowedError') throw error;
    });
  }
  await clearTemporaryFiles().catch(() => undefined);
}
