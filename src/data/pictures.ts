import { AppLogger } from '../core/log.ts';
import { cacheKeyFor, resolveOptimizedUrl } from './imageUrl.ts';

/*
 * Loads pictures from the network, through a cache on the device and one in memory. Pictures in memory show without
 * waiting.
 */

const cacheName = 'app_network_image_cache_v1';
const maxStored = 1500;
const maxAgeMs = 14 * 24 * 60 * 60_000;

const maxInMemory = 300;
const maxMemoryBytes = 64 * 1024 ** 2;

/** The resized copy and the original each get this long. */
const loadTimeoutMs = 10_000;

class PictureError extends Error {
  override readonly name = 'PictureError';
  /** Missing if the picture arrived but can't be decoded. */
  readonly status: number | undefined;

  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }
}

/** Usually, the URL's signature has expired. */
export function isForbiddenImageError(error: unknown): boolean {
  return error instanceof PictureError && error.status === 403;
}

export interface PictureRequest {
  readonly url: string;
  /** In device pixels. Without it, the original is loaded. */
  readonly width?: number | undefined;
  /** Says in the log what the picture is for. */
  readonly businessTag?: string | undefined;
}

/**
 * Loads a picture and resolves to a URL that an image element can show at once. The URL is valid until the signal
 * aborts. If the resized copy fails, the original is loaded. A retry by the user goes straight to the original.
 */
export async function loadPicture(
  request: PictureRequest,
  signal: AbortSignal,
  isRetry = false,
): Promise<string> {
  const { url, width } = request;
  const key = cacheKeyFor(url, width);
  const smaller = resolveOptimizedUrl(url, width);
  if (isRetry) await forget(key, request);
  else if (smaller !== url) {
    try {
      return await loadInTime(smaller, key, signal);
    } catch (error) {
      signal.throwIfAborted();
      AppLogger.warning(`[图片加载][loadPicture] CDN 变体加载失败，回退原图，${describe(request, error)}`);
      await forget(key, request);
    }
  }
  try {
    return await loadInTime(url, key, signal);
  } catch (error) {
    signal.throwIfAborted();
    AppLogger.error(`[图片加载][loadPicture] 原图加载失败，等待用户主动重试，${describe(request, error)}`);
    throw error;
  }
}

/** The picture's URL if it can be shown without waiting. */
export function pictureInMemory({ url, width }: PictureRequest): string | undefined {
  return memory.get(cacheKeyFor(url, width))?.src;
}

/** Caches a picture on the device before it is needed. Never throws. */
export async function prefetchToDisk(url: string, width?: number, businessTag?: string): Promise<void> {
  if (!url.startsWith('http')) return;
  try {
    const { signal } = new AbortController();
    const fetched = await download(resolveOptimizedUrl(url, width), cacheKeyFor(url, width), signal);
    await fetched.stored;
  } catch (error) {
    const { name } = error as Error;
    AppLogger.warning(
      `[图片预取][AppCachedImage.prefetchToDisk] 预取失败，业务: ${businessTag ?? '未提供业务标识'}，错误类型: ${name}`,
    );
  }
}

function describe({ url, businessTag }: PictureRequest, error: unknown): string {
  const { name, status } = error as PictureError;
  const host = URL.parse(url)?.host || '未知主机';
  return `业务: ${businessTag ?? '未提供业务标识'}，主机: ${host}，错误类型: ${name}，状态码: ${status ?? '未知'}`;
}

async function loadInTime(url: string, key: string, signal: AbortSignal): Promise<string> {
  const inTime = AbortSignal.any([signal, AbortSignal.timeout(loadTimeoutMs)]);
  if (!memory.has(key)) {
    const { blob } = await download(url, key, inTime);
    const picture = await open(url, blob, inTime);
    // Another caller may have opened it meanwhile.
    if (memory.has(key)) close(picture);
    else memory.set(key, picture);
  }
  return hold(key, signal);
}

/* Pictures in memory: those on the screen, and those shown most recently. */

interface Picture {
  readonly src: string;
  readonly bytes: number;
  /** Keeps the decoded picture alive, so that the next element with this URL shows it at once. */
  readonly image: HTMLImageElement;
  users: number;
}

/** Least recently used first. */
const memory = new Map<string, Picture>();

/** Decodes the blob, or loads the URL if there is none. */
async function open(url: string, blob: Blob | undefined, signal: AbortSignal): Promise<Picture> {
  const image = new Image();
  const src = blob ? URL.createObjectURL(blob) : url;
  const picture = { src, image, bytes: blob?.size ?? 0, users: 0 };
  try {
    await new Promise((resolve, reject) => {
      image.addEventListener('load', resolve);
      image.addEventListener('error', () => reject(new PictureError('The picture cannot be read')));
      signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
      image.src = src;
    });
  } catch (error) {
    close(picture);
    throw error;
  }
  return picture;
}

function close({ src }: Picture): void {
  if (src.startsWith('blob:')) URL.revokeObjectURL(src);
}

function hold(key: string, signal: AbortSignal): string {
  signal.throwIfAborted();
  const picture = memory.get(key)!;
  memory.delete(key);
  memory.set(key, picture);
  picture.users += 1;
  const release = () => {
    picture.users -= 1;
    closeUnused();
  };
  signal.addEventListener('abort', release, { once: true });
  return picture.src;
}

function closeUnused(): void {
  let bytes = 0;
  for (const picture of memory.values()) bytes += picture.bytes;
  for (const [key, picture] of memory) {
    if (memory.size <= maxInMemory && bytes <= maxMemoryBytes) return;
    if (picture.users > 0) continue;
    bytes -= picture.bytes;
    memory.delete(key);
    close(picture);
  }
}

/* From the network, and in the cache on the device. */

interface Fetched {
  /** Missing if the host doesn't allow CORS. The picture can still be shown by its URL. */
  readonly blob: Blob | undefined;
  readonly stored?: Promise<void>;
}

interface Download {
  readonly fetched: Promise<Fetched>;
  readonly stop: AbortController;
  users: number;
}

const downloads = new Map<string, Download>();

/** Callers that want the same picture share one download. It is aborted when the last of them leaves. */
function download(url: string, key: string, signal: AbortSignal): Promise<Fetched> {
  const running = downloads.get(url) ?? startDownload(url, key);
  running.users += 1;
  return new Promise((resolve, reject) => {
    running.fetched.then(resolve, reject);
    const leave = () => {
      reject(signal.reason as Error);
      running.users -= 1;
      if (running.users > 0) return;
      if (downloads.get(url) === running) downloads.delete(url);
      running.stop.abort();
    };
    signal.addEventListener('abort', leave, { once: true });
  });
}

function startDownload(url: string, key: string): Download {
  const stop = new AbortController();
  const started: Download = { stop, users: 0, fetched: readOrFetch(url, key, stop.signal) };
  downloads.set(url, started);
  const end = () => {
    if (downloads.get(url) === started) downloads.delete(url);
  };
  // Later callers join it until the picture is in the cache.
  started.fetched.then(({ stored }) => stored).then(end, end);
  return started;
}

async function readOrFetch(url: string, key: string, signal: AbortSignal): Promise<Fetched> {
  const known = await readStored(key);
  if (known?.isValid) return known;
  let reply: Response;
  try {
    reply = await fetch(url, { signal, credentials: 'omit' });
  } catch {
    signal.throwIfAborted();
    // Offline, a stale picture is better than none.
    return { blob: known?.blob };
  }
  if (!reply.ok) throw new PictureError(`HTTP status ${reply.status}`, reply.status);
  const blob = await reply.blob();
  // Public Wi-Fi may answer with its login page. Don't cache that as the picture.
  if (/^text\/|json/.test(blob.type)) throw new PictureError(`A picture was expected, not ${blob.type}`);
  const seconds = /max-age=(\d+)/.exec(reply.headers.get('cache-control') ?? '')?.[1] ?? Infinity;
  const stored = store(key, blob, Math.min(maxAgeMs, Number(seconds) * 1000)).catch((error: unknown) =>
    AppLogger.warning(`[图片加载][readOrFetch] 图片未能存入本机缓存: ${String(error)}`),
  );
  return { blob, stored };
}

const validUntil = 'x-valid-until';

/** The Cache API only takes URLs as keys. */
const addressOf = (key: string) => `/pictures/${encodeURIComponent(key)}`;

function isValid(reply: Response | undefined): boolean {
  return Number(reply?.headers.get(validUntil)) > Date.now();
}

async function readStored(key: string): Promise<{ blob: Blob; isValid: boolean } | undefined> {
  try {
    const reply = await caches.match(addressOf(key), { cacheName });
    return reply && { blob: await reply.blob(), isValid: isValid(reply) };
  } catch (error) {
    AppLogger.warning(`[图片加载][readStored] 本机缓存无法读取: ${String(error)}`);
    return undefined;
  }
}

async function store(key: string, blob: Blob, validFor: number): Promise<void> {
  const cache = await caches.open(cacheName);
  const headers = {
    'content-type': blob.type,
    'content-length': String(blob.size),
    [validUntil]: String(Date.now() + validFor),
  };
  await cache.put(addressOf(key), new Response(blob, { headers }));
  trimming ??= setTimeout(() => {
    trimming = undefined;
    void trim(cache).catch(() => undefined);
  }, trimDelayMs);
}

const trimDelayMs = 5000;
let trimming: ReturnType<typeof setTimeout> | undefined;

/** Deletes expired entries, and the oldest beyond the limit. The oldest come first. */
async function trim(cache: Cache): Promise<void> {
  const keys = await cache.keys();
  for (const [index, key] of keys.entries()) {
    const isTooMuch = index < keys.length - maxStored;
    if (!isTooMuch && isValid(await cache.match(key))) return;
    await cache.delete(key);
  }
}

/** Called before a retry, since the cached copy may be the broken one. */
async function forget(key: string, request: PictureRequest): Promise<void> {
  try {
    await (await caches.open(cacheName)).delete(addressOf(key));
  } catch (error) {
    AppLogger.warning(`[图片加载][forget] 清理失败缓存异常，继续执行图片回退，${describe(request, error)}`);
  }
}
