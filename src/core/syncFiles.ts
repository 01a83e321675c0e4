/* Synchronous file access, which exists only in workers. */

export interface SyncFile {
  read(buffer: BufferSource, options: { readonly at: number }): number;
  write(buffer: BufferSource, options?: { readonly at: number }): number;
  truncate(size: number): void;
  flush(): void;
  close(): void;
}

export async function openFolder(path: string, create: boolean): Promise<FileSystemDirectoryHandle> {
  let folder = await navigator.storage.getDirectory();
  for (const name of path.split('/')) {
    if (name !== '') folder = await folder.getDirectoryHandle(name, { create });
  }
  return folder;
}

/**
 * For files that are written in parts. Truncate them before you delete them: Chromium doesn't remember what was added
 * through a `SyncFile`, but subtracts it at the end, and then counts 4 GB that nobody uses.
 */
export const syncExtension = '.sync';

/** Creates the file if necessary. Nobody else can open it until it is closed. */
export async function openSyncFile(path: string): Promise<SyncFile> {
  const end = path.lastIndexOf('/');
  const folder = await openFolder(path.slice(0, end), true);
  const handle = await folder.getFileHandle(path.slice(end + 1), { create: true });
  return (handle as unknown as { createSyncAccessHandle(): Promise<SyncFile> }).createSyncAccessHandle();
}

/** A message to `fileWorker.ts`. */
export interface WriteRequest {
  readonly path: string;
  readonly content: Blob;
  /** Gets nothing on success, else the error's name and message. */
  readonly reply: MessagePort;
}

/** May leave a partly written file when it fails. */
export async function fillFile(path: string, content: Blob): Promise<void> {
  const file = await openSyncFile(path);
  try {
    file.truncate(0);
    const bytes = await content.arrayBuffer();
    // If the disk is full, some browsers throw, and others write only a part.
    if (file.write(bytes, { at: 0 }) < bytes.byteLength) {
      throw new DOMException(`${path} finds no room`, 'QuotaExceededError');
    }
    file.flush();
  } finally {
    file.close();
  }
}
