import { clearTemporaryFiles, folders, listFolder, removeFile, sizeOnDisk } from './files.ts';
import { formatByteSize } from './format.ts';
import { asyncProvider } from './state.ts';

/* What can be fetched or made again: files, and replies that the browser keeps for the app. */

/** The bytes that clearing the caches can free. What can't be measured counts as nothing. */
export async function measureCacheBytes(): Promise<number> {
  const parts = [sizeOnDisk(folders.temporary), sizeOnDisk(folders.cache), sizeOfKeptReplies()];
  const sizes = await Promise.all(parts.map((part) => part.catch(() => 0)));
  return sizes.reduce((sum, size) => sum + size, 0);
}

async function sizeOfKeptReplies(): Promise<number> {
  let sum = 0;
  for (const name of await caches.keys()) {
    for (const reply of await (await caches.open(name)).matchAll()) {
      sum += Number(reply.headers.get('content-length') ?? (await reply.blob()).size);
    }
  }
  return sum;
}

/** The same as a text; measured anew after `container.invalidate`. */
export const cacheSizeProvider = asyncProvider(
  'cacheSizeProvider',
  async () => formatByteSize(await measureCacheBytes()),
  { lifetime: 'watched' },
);

/** Leaves alone what is being written and what a running task needs. */
export async function clearAppCaches(): Promise<void> {
  for (const name of await caches.keys()) await caches.delete(name);
  for (const { path } of await listFolder(folders.cache)) {
    await removeFile(path).catch((error: unknown) => {
      if ((error as DOMException).name !== 'NoModificationAllowedError') throw error;
    });
  }
  await clearTemporaryFiles().catch(() => undefined);
}
