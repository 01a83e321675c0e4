import { isLocalFile, readFile } from '../core/files.ts';
import { isHttpUrl } from '../core/links.ts';
import { transfer } from '../data/transfer.ts';

/* Short videos are downloaded before they play. The last few stay cached for a week. */

const cacheName = 'app_short_video_cache_v1';
const maxStored = 8;
const maxAgeMs = 7 * 24 * 60 * 60_000;

export interface VideoSource {
  /** A URL, or the path of a file on the device. */
  readonly source: string;
  /** The video's key in the object storage. It stays the same when the URL is signed again. */
  readonly objectKey?: string | undefined;
}

/** Ignores the URL's query, which changes with each signature. */
export function mediaCacheKey({ source, objectKey }: VideoSource): string {
  return objectKey ? `object:${objectKey}` : source.replace(/[?#].*$/, '');
}

/** The Cache API only takes URLs as keys. */
const addressOf = (video: VideoSource) => `/short-video/${encodeURIComponent(mediaCacheKey(video))}`;
const storedAt = (reply: Response) => Number(reply.headers.get('X-Stored-At'));

/** Loads a video from the cache or the network. `isFresh` skips the cache. */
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
  if (stored && Date.now() - storedAt(stored) < maxAgeMs) return stored.blob();
  const file = await fetchVideo(source, signal);
  const headers = { 'Content-Type': file.type, 'X-Stored-At': String(Date.now()) };
  // The video can still play if the device is full.
  await cache.put(addressOf(video), new Response(file, { headers })).catch(() => undefined);
  await dropOldest(cache);
  return file;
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

/** Removes a video from the cache, for example because it can't be played. */
export async function forgetVideo(video: VideoSource): Promise<void> {
  if (isHttpUrl(video.source)) await (await caches.open(cacheName)).delete(addressOf(video));
}
