import { clearTemporaryFiles, folders, listFolder, removeFile, sizeOnDisk } from './files.ts';
import { formatByteSize } from './format.ts';
import { asyncProvider } from './state.ts';

/** The bytes that clearing the caches can free. */
export async function measureCacheBytes(): Promise<number> {
  const sizes = await Promise.all(
    [folders.temporary, folders.cache].map((folder) => sizeOnDisk(folder).catch(() => 0)),
  );
  return [...sizes, await measureBrowserCaches().catch(() => 0)].reduce((sum, size) => sum + size, 0);
}

/** Pictures lie in the browser's own caches; what is put there tells its length. */
async function measureBrowserCaches(): Promise<number> {
  let sum = 0;
  for (const name of await caches.keys()) {
    const replies = await (await caches.open(name)).matchAll();
    for (const { headers } of replies) sum += Number(headers.get('content-length'));
  }
  return sum;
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
  for (const name of await caches.keys()) await caches.delete(name);
  await clearTemporaryFiles().catch(() => undefined);
}
