import { readBytes, readFile, writeFile } from '../../../core/files.ts';
import { answerTask } from '../../../core/task.ts';
import { openZip, writeZip } from '../../../core/zip.ts';

/* A worker that packs or unpacks one project file. */

export type ArchiveTask =
  | { readonly action: 'pack'; readonly entries: readonly ArchiveEntry[] }
  | { readonly action: 'read'; readonly path: string; readonly names: readonly string[] }
  | {
      readonly action: 'extract';
      readonly path: string;
      readonly files: readonly { readonly name: string; readonly to: string }[];
    };

export interface ArchiveEntry {
  readonly name: string;
  /** The content, unless it comes from the file `from`. */
  readonly text?: string;
  readonly from?: string;
}

/** In the order of the requested names; undefined for a missing file. */
export type ArchiveTexts = readonly (string | undefined)[];

async function work(task: ArchiveTask): Promise<ArchiveTexts | Blob> {
  if (task.action === 'pack') {
    const files = task.entries.map(({ name, text, from }) => ({
      name,
      isPacked: from !== undefined,
      read: async () => (from === undefined ? new TextEncoder().encode(text) : (await readBytes(from))!),
    }));
    return writeZip(files);
  }
  const archive = await openZip((await readFile(task.path))!);
  if (task.action === 'extract') {
    for (const { name, to } of task.files) {
      const entry = archive.get(name);
      if (entry) await writeFile(to, await entry.read());
    }
    return [];
  }
  return Promise.all(
    task.names.map(async (name) => {
      const bytes = await archive.get(name)?.read();
      return bytes && new TextDecoder().decode(bytes);
    }),
  );
}

answerTask(work);
