import { isLocalFile, readFile } from '../core/files.ts';
import { isHttpUrl } from '../core/links.ts';
import { transfer } from '../data/transfer.ts';

/* Short films from the network, which play from the device: it keeps the last few for a week. */

const cacheName = 'app_short_video_cache_v1';
const maxStored = 8;
const storedFor = 7 * 24 * 60 * 60_000;

export interface VideoSource {
  /** An address, or the path of a file on the device. */
  readonly source: string;
  /** How the storage names the film, where its address changes with each signature. */
  readonly objectKey?: string | undefined;
}

/** The same film has the same key, whatever its address carries for this time alone. */
export function mediaCacheKey({ source, objectKey }: VideoSource): string {
  return objectKey ? `object:${objectKey}` : source.replace(/[?#].*$/, '');
}

/** Keys are stored as addresses, since the browser's cache knows no others. */
const addressOf = (video: VideoSource) => `/short-video/${encodeURIComponent(mediaCacheKey(video))}`;
const storedAt = (reply: Response) => Number(reply.headers.get('X-Stored-At'));

/** The film as a file; one from the network is on the device from then on. `isFresh` has it fetched again. */
export async function loadVideo(
  video: VideoSource,
  { isFresh = false, signal }: { readonly isFresh?: boolean; readonly signal?: AbortSignal } = {},
): Promise<Blob> {
  const { source } = video;
  if (isLocalFile(source)) {
    const file = await readFile(source);
    if (!file) throw new Error(`${source} is not there`);
    return file;
  }
  if (!isHttpUrl(source)) return fetchVideo(source, signal);
  const cache = await caches.open(cacheName);
  const stored = isFresh ? undefined : await cache.match(addressOf(video));
  if (stored && Date.now() - storedAt(stored) < storedFor) return stored.blob();
  const film = await fetchVideo(source, signal);
  const headers = { 'Content-Type': film.type, 'X-Stored-At': String(Date.now()) };
  // A full device still shows the film.
  await cache.put(addressOf(video), new Response(film, { headers })).catch(() => undefined);
  await dropOldest(cache);
  return film;
}

async function fetchVideo(url: string, signal: AbortSignal | undefined): Promise<Blob> {
  const { body } = await transfer({ method: 'GET', url, responseType: 'blob', signal });
  return body as Blob;
}

async function dropOldest(cache: Cache): Promise<void> {
  const keys = await cache.keys();
  if (keys.length <= maxStored) return;
  const entries = await Promise.all(
    keys.map(async (key) => ({ key, time: storedAt((await cache.match(key)) ?? new Response()) })),
  );
  const old = entries.toSorted((one, other) => other.time - one.time).slice(maxStored);
  for (const { key } of old) await cache.delete(key);
}

/** Forgets a film that can't be played, so that the next try fetches it. */
export async function forgetVideo(video: VideoSource): Promise<void> {
  if (isHttpUrl(video.source)) await (await caches.open(cacheName)).delete(addressOf(video));
}
