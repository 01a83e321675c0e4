import { expect, test, vi } from 'vitest';
import { settings } from '../core/settings.ts';
import {
  cacheKeyFor,
  isSignedImageUrl,
  isSignedUrlNearExpiry,
  resizeWidthBucket,
  resolveOptimizedUrl,
  signedUrlExpiry,
} from './imageUrl.ts';

const picture = `https://${settings.resizableImageHosts[0]}/works/a.png`;

test('pictures are requested in a few widths, each with its own cache key', () => {
  expect([1, 360, 361, 1081, 5000].map(resizeWidthBucket)).toEqual([360, 360, 480, 1200, 1200]);
  expect(resolveOptimizedUrl(picture, 300)).toBe(
    `${picture}?x-oss-process=image/resize,w_360/quality,q_80/format,webp`,
  );
  expect(cacheKeyFor(picture, 300)).toBe(`${picture}#w360`);
});

test('a signed URL stays unchanged, and its cache key ignores the signature', () => {
  const [first, second] = ['abc', 'x?y'].map((signature) => `${picture}?Expires=1&Signature=${signature}`);
  expect(resolveOptimizedUrl(first!, 300)).toBe(first);
  expect(cacheKeyFor(first!, 300)).toBe(`${picture}?`);
  expect(cacheKeyFor(second!, 300)).toBe(`${picture}?`);
  expect(cacheKeyFor('https://avatars.example/get?user=1')).not.toBe(
    cacheKeyFor('https://avatars.example/get?user=2'),
  );
  expect(resolveOptimizedUrl('https://elsewhere.example/a.png', 300)).toBe('https://elsewhere.example/a.png');
});

test('signed URLs count as expired two minutes early', () => {
  vi.setSystemTime('2026-01-01T00:00:00Z');
  const signedFor = (seconds: number) => `${picture}?X-OSS-Key=1&Expires=${Date.now() / 1000 + seconds}`;
  expect([-5, 120, 122].map((seconds) => isSignedUrlNearExpiry(signedFor(seconds)))).toEqual([
    true,
    true,
    false,
  ]);
  expect(isSignedUrlNearExpiry(`${picture}?t=1`)).toBe(false);
  expect(isSignedImageUrl(`${picture}?X-OSS-Date=1`)).toBe(true);
  expect(signedUrlExpiry(`${picture}?expires=1767225600000`)?.getTime()).toBe(Date.now());
  expect(signedUrlExpiry(`${picture}?Expires=99999999999999999`)).toBeUndefined();
  vi.useRealTimers();
});
