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

/** Every other frame, but not the last one. */
const surplusOf = (film: Film): Film =>
  film.filter((_, i) => film.length === 1 || (film.length - i) % 2 === 0);

/** Resolves to the others. */
async function thin(film: Film): Promise<Film> {
  const surplus = new Set(surplusOf(film));
  await Promise.all([...surplus].map(removeFile));
  return film.filter((path) => !surplus.has(path));
}

/** The frames that free about this much space, or all frames. Always thins out the longest film. */
export async function framesToRemove(
  wantedBytes: number,
): Promise<{ readonly paths: Film; readonly bytes: number }> {
  const films = await Promise.all(
    (await listFilms()).map(async (frames) => ({
      frames,
      frameBytes: (await estimateBytes(frames)) / frames.length,
    })),
  );
  const paths: string[] = [];
  let bytes = 0;
  while (bytes < wantedBytes) {
    films.sort((a, b) => b.frames.length - a.frames.length);
    const [longest] = films;
    if (!longest?.frames.length) break;
    const surplus = new Set(surplusOf(longest.frames));
    paths.push(...surplus);
    bytes += surplus.size * longest.frameBytes;
    longest.frames = longest.frames.filter((path) => !surplus.has(path));
  }
  return { paths, bytes };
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
