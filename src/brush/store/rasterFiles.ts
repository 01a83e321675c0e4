import { asJsonMap, type JsonMap } from '../../core/json.ts';
import { folders, joinPath, removeFile, writeFile } from '../../core/files.ts';
import type { Brush } from '../model/brush.ts';

/* The person's own heads and textures. Each file belongs to one brush, and is never written twice. */

const kept = {
  image: joinPath(folders.support, 'user_brush_heads'),
  texture: joinPath(folders.support, 'user_brush_textures'),
} as const;

/**
 * Writes the pictures of brushes into files, and hands over the brushes as they can be stored. When that fails, no file
 * stays behind.
 */
export async function withFiledImages(
  brushes: readonly Brush[],
  store: (filed: readonly Brush[]) => Promise<void>,
  ownFiles: readonly string[] = [],
): Promise<void> {
  const written: string[] = [];
  try {
    const filing = brushes.map((brush) => fileImages(brush, ownFiles, written));
    // When one fails, no other may come after all have been removed.
    await Promise.allSettled(filing);
    await store(await Promise.all(filing));
  } catch (error) {
    await Promise.allSettled(written.map(removeFile));
    throw error;
  }
}

/** Other files than the brush's own mean nothing: they may belong to another brush, or to no brush at all. */
async function fileImages(brush: Brush, ownFiles: readonly string[], written: string[]): Promise<Brush> {
  const filed: Record<string, unknown> = { ...brush };
  for (const kind of ['image', 'texture'] as const) {
    const path = brush[`${kind}Path`];
    const bytes = brush[`${kind}PNGData`];
    if (path !== undefined && !ownFiles.includes(path)) delete filed[`${kind}Path`];
    if (!bytes) continue;
    const newPath = joinPath(kept[kind], `${crypto.randomUUID()}.png`);
    written.push(newPath);
    await writeFile(newPath, new Uint8Array(bytes));
    filed[`${kind}Path`] = newPath;
    delete filed[`${kind}PNGData`];
  }
  if (brush.dualBrush) filed.dualBrush = await fileImages(brush.dualBrush, ownFiles, written);
  return filed;
}

/** The files that belong to a stored brush. */
export function imageFilesOf(stored: JsonMap | undefined): readonly string[] {
  if (!stored) return [];
  const own = [stored.imagePath, stored.texturePath].filter(
    (path): path is string =>
      typeof path === 'string' && Object.values(kept).some((folder) => path.startsWith(`${folder}/`)),
  );
  return [...own, ...imageFilesOf(asJsonMap(stored.dualBrush))];
}
