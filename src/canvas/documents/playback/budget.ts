import { folders, joinPath, listFolder, removeFile } from '../../../core/files.ts';

const filmsFolder = joinPath(folders.documents, 'playback');

/** Resolves to the paths of a film's frames, oldest first. */
async function framesOf(root: string): Promise<readonly string[]> {
  return (await listFolder(joinPath(root, 'frames'))).map(({ path }) => path).toSorted();
}

/** Removes every other frame of the film that has the most, but not its last one. Resolves to whether there was one. */
export async function thinLongestFilm(): Promise<boolean> {
  const films = await Promise.all((await listFolder(filmsFolder)).map(({ path }) => framesOf(path)));
  const longest = films.reduce((a, b) => (b.length > a.length ? b : a), []);
  const { length } = longest;
  await Promise.all(longest.filter((_, i) => length === 1 || (length - i) % 2 === 0).map(removeFile));
  return longest.length > 0;
}
