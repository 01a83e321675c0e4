import { isHttpUrl, parseHttpUrl } from '../core/links.ts';
import { AppLogger } from '../core/log.ts';
import { settings } from '../core/settings.ts';

/*
 * The object storage resizes pictures on demand. We ask for only a few widths, so that the cache stays small. A URL
 * with a query may be signed and must not change.
 */

const widthBuckets = [360, 480, 720, 1080, 1200] as const;

/** The width to request for a picture shown this wide, in device pixels. */
export function resizeWidthBucket(width: number): number {
  return widthBuckets.find((bucket) => bucket >= width) ?? 1200;
}

/** The URL of a copy that is just wide enough, or the original URL if the host can't resize. */
export function resolveOptimizedUrl(url: string, width?: number): string {
  if (width === undefined || !url.startsWith('http')) return url;
  if (url.includes('?')) return unchanged(url, '地址已带查询参数，改写会破坏签名');
  if (!settings.resizableImageHosts.some((host) => url.includes(host))) {
    return unchanged(url, '域名不在可改写白名单内');
  }
  return `${url}?x-oss-process=image/resize,w_${resizeWidthBucket(width)}/quality,q_80/format,webp`;
}

let hasWarned = false;

function unchanged(url: string, reason: string): string {
  if (!hasWarned) {
    hasWarned = true;
    const host = URL.parse(url)?.host ?? '解析失败';
    AppLogger.warning(
      `[图片加载][AppCachedImage.resolveOptimizedUrl] CDN 缩放未生效，将按资源原始尺寸下载，原因: ${reason}，主机: ${host}`,
    );
  }
  return url;
}

/** A picture's key in the cache. It stays the same when the URL is signed again. */
export function cacheKeyFor(url: string, width?: number): string {
  const parsed = isSignedImageUrl(url) ? parseHttpUrl(url) : undefined;
  // Other queries can identify the picture, as in avatars from social accounts.
  const key = parsed ? parsed.href.replace(parsed.search, '?') : url;
  const isResized = width !== undefined && resolveOptimizedUrl(url, width) !== url;
  return isResized ? `${key}#w${resizeWidthBucket(width)}` : key;
}

/** The trimmed URL if it is one that pictures and videos can be loaded from. */
export function validHttpUrl(value: unknown): string | undefined {
  return typeof value === 'string' && isHttpUrl(value) ? value.trim() : undefined;
}

/** Any change would break a signed URL. */
export function isSignedImageUrl(text: string | null | undefined): boolean {
  const keys = [...(parseHttpUrl(text)?.searchParams.keys() ?? [])];
  return keys.some(
    (key) =>
      ['Signature', 'OSSAccessKeyId', 'Expires'].includes(key) || key.toLowerCase().startsWith('x-oss-'),
  );
}

export function signedUrlExpiry(text: string | null | undefined): Date | undefined {
  const query = parseHttpUrl(text)?.searchParams;
  const value = query?.get('Expires') ?? query?.get('expires') ?? '';
  const time = /^\d+$/.test(value) ? Number(value) : 0;
  if (time <= 0) return undefined;
  const date = new Date(time < 10_000_000_000 ? time * 1000 : time);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** Whether a signed URL expires too soon to start a download. */
export function isSignedUrlNearExpiry(text: string | null | undefined): boolean {
  const expiry = isSignedImageUrl(text) ? signedUrlExpiry(text) : undefined;
  return expiry !== undefined && Math.trunc((expiry.getTime() - Date.now()) / 1000) < 121;
}
