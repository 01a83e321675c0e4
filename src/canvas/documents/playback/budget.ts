import { folders, joinPath, listFolder, readFile, removeFile, writeFile } from '../../../core/files.ts';
import { acquireLock } from '../../../core/lock.ts';
import { logTaggedError } from '../../../core/log.ts';
import { encodeFrame, maxFilmBytes } from '../../../core/pixels/filmFrame.ts';
import { wait } from '../../../core/wait.ts';

/*
 * Films may take 20 MB each, and 300 MB in all. New frames stay below 20 MB; films of older versions, and many films
 * together, get smaller frames later.
 */

const maxBytesOfAll = 300e6;
/** Below this, frames would be too blurred, so some are removed instead. */
const minFrameBytes = 10_000;
/** Keeps the app responsive. */
const pauseMs = 100;

const filmsFolder = joinPath(folders.documents, 'playback');

type Film = readonly string[];

/** The paths of each film's frames, oldest first. */
async function listFilms(): Promise<readonly Film[]> {
  const frames = (await listFolder(filmsFolder)).map(({ path }) => listFolder(joinPath(path, 'frames')));
  return (await Promise.all(frames)).map((files) => files.map(({ path }) => path).toSorted());
}

/** Removes every other frame, but not the last one. Resolves to the others. */
async function thin(film: Film): Promise<Film> {
  const isSurplus = (_: string, i: number) => film.length === 1 || (film.length - i) % 2 === 0;
  await Promise.all(film.filter(isSurplus).map(removeFile));
  return film.filter((path, i) => !isSurplus(path, i));
}

/** Frees space on a full device. Resolves to whether there was any film. */
export async function thinLongestFilm(): Promise<boolean> {
  const longest = (await listFilms()).reduce((a, b) => (b.length > a.length ? b : a), []);
  await thin(longest);
  return longest.length > 0;
}

/** Slowly brings all films within the budget. Each frame is replaced on its own, so this can be interrupted. */
export async function shrinkFilms(maxBytes = maxBytesOfAll, pause = pauseMs): Promise<void> {
  const unlock = await acquireLock('film budget');
  if (!unlock) return;
  try {
    const films = await listFilms();
    const sizes = await Promise.all(films.map(estimateBytes));
    let limit = maxFilmBytes;
    const total = () => sizes.reduce((sum, size) => sum + Math.min(size, limit), 0);
    while (total() > maxBytes) limit *= 0.9;
    for (const [i, film] of films.entries()) if (sizes[i]! > limit) await shrink(film, limit, pause);
  } catch (error) {
    logTaggedError('作品回放归档', 'shrinkFilms', '压缩回放失败', error);
  } finally {
    await unlock();
  }
}

/** From a few frames, since a device can have thousands. */
async function estimateBytes(film: Film): Promise<number> {
  const samples = film.filter((_, i) => i % Math.ceil(film.length / 10) === 0);
  const files = await Promise.all(samples.map(readFile));
  return (files.reduce((sum, file) => sum + (file?.size ?? 0), 0) / (samples.length || 1)) * film.length;
}

async function shrink(film: Film, maxBytes: number, pause: number): Promise<void> {
  let frames = film;
  while (maxBytes / frames.length < minFrameBytes) frames = await thin(frames);
  let scale = 1;
  for (const path of frames) {
    const file = await readFile(path);
    if (!file || file.size <= maxBytes / frames.length) continue;
    const picture = await createImageBitmap(file).catch(() => undefined);
    if (!picture) continue;
    const smaller = await encodeFrame(picture, maxBytes / frames.length, scale);
    picture.close();
    scale = smaller.scale;
    await writeFile(path, smaller.jpeg);
    await wait(pause);
  }
}
