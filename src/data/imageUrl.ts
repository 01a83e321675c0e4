import { isHttpUrl, parseHttpUrl } from '../core/links.ts';
import { AppLogger } from '../core/log.ts';
import { settings } from '../core/settings.ts';

/*
 * Addresses of pictures. The object storage makes smaller copies on demand; a handful of widths keeps the cache
 * small. An address with a query may be signed and must stay as it is.
 */

const widthBuckets = [360, 480, 720, 1080, 1200] as const;

/** The width, in pixels of the device, that is asked for where a picture is drawn this wide. */
export function resizeWidthBucket(width: number): number {
  return widthBuckets.find((bucket) => bucket >= width) ?? 1200;
}

/** The address of a copy that is just wide enough, or the picture's own where there can be none. */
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

/** Where a picture lies in the cache: under the same key also when its address is signed anew. */
export function cacheKeyFor(url: string, width?: number): string {
  const parsed = isSignedImageUrl(url) ? parseHttpUrl(url) : undefined;
  // Other queries tell pictures apart, as those of avatars from other accounts do.
  const key = parsed ? parsed.href.replace(parsed.search, '?') : url;
  const isResized = width !== undefined && resolveOptimizedUrl(url, width) !== url;
  return isResized ? `${key}#w${resizeWidthBucket(width)}` : key;
}

/** The address without surrounding blanks, where a picture or video can be loaded from it. */
export function validHttpUrl(value: unknown): string | undefined {
  return typeof value === 'string' && isHttpUrl(value) ? value.trim() : undefined;
}

/** Whether the address carries a signature, which any change would break. */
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

/** Whether a signed address ends too soon to begin a load with it. */
export function isSignedUrlNearExpiry(text: string | null | undefined): boolean {
  const expiry = isSignedImageUrl(text) ? signedUrlExpiry(text) : undefined;
  return expiry !== undefined && Math.trunc((expiry.getTime() - Date.now()) / 1000) < 121;
}
