import { useEffect, useEffectEvent, useState } from 'react';
import defaultBackground from '../../assets/mine-header.svg';
import { AppLogger } from '../../core/log.ts';
import { clamp } from '../../core/pixels/geometry.ts';
import { cacheKeyFor, isSignedUrlNearExpiry } from '../../data/imageUrl.ts';
import { isForbiddenImageError, loadPicture } from '../../data/pictures.ts';

/* The colour into which the picture above a profile runs: that of its lower end, dark enough for white texts. */

const fallback = '#111111';

/** The part of the picture that counts, from below. */
const sampled = 0.2;

const known = new Map<string, string>();

/**
 * The colour for a picture, or for the one that stands where somebody has none (""); nothing is known yet without an
 * address. Signed addresses run out: `refresh`
 * asks for the person's record again, which may bring a new one.
 */
export function useHeaderColor(url: string | undefined, refresh: () => Promise<unknown>): string {
  const [color, setColor] = useState((url !== undefined && known.get(cacheKeyFor(url))) || fallback);
  const renew = useEffectEvent(refresh);
  useEffect(() => {
    if (url === undefined) return undefined;
    const stop = new AbortController();
    const { signal } = stop;
    const find = async () => {
      if (isSignedUrlNearExpiry(url)) await renew();
      signal.throwIfAborted();
      const found = await colorOf(url, signal).catch(async (error: unknown) => {
        if (!isForbiddenImageError(error)) throw error;
        await renew();
        return colorOf(url, signal);
      });
      if (!signal.aborted) setColor(found);
    };
    find().catch((error: unknown) => {
      if (!signal.aborted) AppLogger.warning(`[主页背景][useHeaderColor] 背景主色提取失败: ${String(error)}`);
    });
    return () => stop.abort();
  }, [url]);
  return color;
}

async function colorOf(url: string, signal: AbortSignal): Promise<string> {
  const key = cacheKeyFor(url);
  const before = known.get(key);
  if (before !== undefined) return before;
  const picture = new Image();
  // As wide as it is shown, so that it is loaded once.
  const width = Math.trunc(innerWidth * devicePixelRatio);
  const request = { url, width, businessTag: '主页背景' };
  picture.src = url === '' ? defaultBackground : await loadPicture(request, signal);
  await picture.decode();
  const { naturalWidth, naturalHeight } = picture;
  const top = Math.round(naturalHeight * (1 - sampled));
  const part = new OffscreenCanvas(naturalWidth, naturalHeight - top);
  // Not made smaller at once: Firefox keeps the proportions of an SVG picture, and leaves the rest clear.
  part.getContext('2d')!.drawImage(picture, 0, -top);
  const context = new OffscreenCanvas(32, 8).getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(part, 0, 0, 32, 8);
  const color = darkTone(context.getImageData(0, 0, 32, 8).data);
  known.set(key, color);
  return color;
}

/** The average of some pixels, given as red, green, blue and alpha, in its own hue but always as dark. */
export function darkTone(pixels: Uint8ClampedArray): string {
  const average = (channel: number) => {
    let sum = 0;
    for (let at = channel; at < pixels.length; at += 4) sum += pixels[at]!;
    return sum / (pixels.length / 4) / 255;
  };
  const [red, green, blue] = [average(0), average(1), average(2)];
  const most = Math.max(red, green, blue);
  const range = most - Math.min(red, green, blue);
  const lightness = most - range / 2;
  const saturation = range === 0 ? 0 : range / (1 - Math.abs(2 * lightness - 1));
  const place =
    range === 0
      ? 0
      : most === red
        ? (green - blue) / range
        : most === green
          ? (blue - red) / range + 2
          : (red - green) / range + 4;
  const hue = Math.round((place * 60 + 360) % 360);
  return `hsl(${hue} ${Math.round(clamp(saturation * 0.7, 0.15, 0.6) * 100)}% 28%)`;
}
