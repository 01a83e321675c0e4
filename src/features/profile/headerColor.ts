import { useEffect, useEffectEvent, useState } from 'react';
import { AppLogger } from '../../core/log.ts';
import { clamp } from '../../core/pixels/geometry.ts';
import { cacheKeyFor, isSignedUrlNearExpiry } from '../../data/imageUrl.ts';
import { isForbiddenImageError, loadPicture } from '../../data/pictures.ts';

/* The colour into which the background picture of a profile fades. White text is readable on it. */

const fallback = '#111111';

/** Goes with the default picture. */
const defaultColor = '#2f6fc9';

/** The colour comes from this share of the picture, at its lower edge. */
const sampledShare = 0.2;

const colors = new Map<string, string>();

/**
 * The address is empty for the default picture, and undefined while the profile loads. Signed addresses expire;
 * `reload` reloads the profile, which may bring a new one.
 */
export function useHeaderColor(url: string | undefined, reload: () => Promise<unknown>): string {
  const [color, setColor] = useState((url !== undefined && colors.get(cacheKeyFor(url))) || fallback);
  const reloadProfile = useEffectEvent(reload);
  useEffect(() => {
    if (!url) return undefined;
    const stop = new AbortController();
    const { signal } = stop;
    const find = async () => {
      if (isSignedUrlNearExpiry(url)) await reloadProfile();
      signal.throwIfAborted();
      const found = await colorOf(url, signal).catch(async (error: unknown) => {
        if (!isForbiddenImageError(error)) throw error;
        await reloadProfile();
        return colorOf(url, signal);
      });
      if (!signal.aborted) setColor(found);
    };
    find().catch((error: unknown) => {
      if (!signal.aborted) AppLogger.warning(`[主页背景][useHeaderColor] 背景主色提取失败: ${String(error)}`);
    });
    return () => stop.abort();
  }, [url]);
  return url === '' ? defaultColor : color;
}

async function colorOf(url: string, signal: AbortSignal): Promise<string> {
  const key = cacheKeyFor(url);
  const cached = colors.get(key);
  if (cached !== undefined) return cached;
  const picture = new Image();
  // The width that the page shows, so that the picture is downloaded only once.
  const width = Math.trunc(innerWidth * devicePixelRatio);
  const request = { url, width, businessTag: '主页背景' };
  picture.src = await loadPicture(request, signal);
  await picture.decode();
  const { naturalWidth, naturalHeight } = picture;
  const top = Math.round(naturalHeight * (1 - sampledShare));
  const part = new OffscreenCanvas(naturalWidth, naturalHeight - top);
  part.getContext('2d')!.drawImage(picture, 0, -top);
  const context = new OffscreenCanvas(32, 8).getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(part, 0, 0, 32, 8);
  const color = darkTone(context.getImageData(0, 0, 32, 8).data);
  colors.set(key, color);
  return color;
}

/** The hue of the average of RGBA pixels, always equally dark. */
export function darkTone(pixels: Uint8ClampedArray): string {
  const average = (channel: number) => {
    let sum = 0;
    for (let at = channel; at < pixels.length; at += 4) sum += pixels[at]!;
    return sum / (pixels.length / 4) / 255;
  };
  const [red, green, blue] = [average(0), average(1), average(2)];
  const max = Math.max(red, green, blue);
  const range = max - Math.min(red, green, blue);
  const lightness = max - range / 2;
  const saturation = range === 0 ? 0 : range / (1 - Math.abs(2 * lightness - 1));
  const sector =
    range === 0
      ? 0
      : max === red
        ? (green - blue) / range
        : max === green
          ? (blue - red) / range + 2
          : (red - green) / range + 4;
  const hue = Math.round((sector * 60 + 360) % 360);
  return `hsl(${hue} ${Math.round(clamp(saturation * 0.7, 0.15, 0.6) * 100)}% 28%)`;
}
