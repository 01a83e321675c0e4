import { readBytes, readFile, writeFile } from '../../../core/files.ts';
import { isIntactPng } from '../../../core/pixels/png.ts';
import { Problem } from '../../../core/problem.ts';
import { answerTask } from '../../../core/task.ts';
import { openZip, writeZip } from '../../../core/zip.ts';

/* A worker that packs or unpacks one project file. */

export type ArchiveTask =
  | { readonly action: 'pack'; readonly entries: readonly ArchiveEntry[] }
  | { readonly action: 'read'; readonly path: string; readonly names: readonly string[] }
  | {
      readonly action: 'extract';
      readonly path: string;
      readonly files: readonly ExtractedFile[];
    };

export interface ExtractedFile {
  readonly name: string;
  readonly to: string;
  /** A layer's picture. If it is damaged, the import fails. */
  readonly isLayer?: boolean;
}

export interface ArchiveEntry {
  readonly name: string;
  /** The content, unless it comes from the file `from`. */
  readonly text?: string;
  readonly from?: string;
}

/** In the order of the requested names; undefined for a missing file. */
export type ArchiveTexts = readonly (string | undefined)[];

/** Pictures hardly get smaller in an archive. A small file that would fill the device is an attack. */
const largestGrowth = 100 * 1024 ** 2;
const highestRatio = 20;

async function work(task: ArchiveTask): Promise<ArchiveTexts | Blob> {
  if (task.action === 'pack') {
    const files = task.entries.map(({ name, text, from }) => ({
      name,
      isPacked: from !== undefined,
      read: async () => (from === undefined ? new TextEncoder().encode(text) : (await readBytes(from))!),
    }));
    return writeZip(files);
  }
  const file = (await readFile(task.path))!;
  const archive = await openZip(file);
  if (task.action === 'extract') {
    const size = task.files.reduce((sum, { name }) => sum + (archive.get(name)?.size ?? 0), 0);
    if (size > largestGrowth + file.size * highestRatio) throw new Problem('文件过大，无法导入');
    for (const { name, to, isLayer } of task.files) {
      const bytes = await archive.get(name)?.read();
      if (!bytes) continue;
      // It may have been damaged before it was packed.
      if (isLayer && !isIntactPng(bytes)) throw new Problem('工程文件中的图层图片已损坏，无法导入');
      await writeFile(to, bytes);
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
