import { expect, inject, test, vi } from 'vitest';
import { settings } from '../core/settings.ts';
import { isForbiddenImageError, loadPicture, prefetchToDisk } from './pictures.ts';

const serviceUrl = inject('serviceUrl');
settings.resizableImageHosts.push(new URL(serviceUrl).host);

/** A new picture for each call. `scripts/testService.ts` says how the service answers. */
const picture = (original: string, copy = original) =>
  `${serviceUrl}/api/v1/test/pictures/${original}/${copy}/${crypto.randomUUID()}.png`;

/** Which versions were fetched, in order. */
const fetched = (url: string) =>
  performance
    .getEntriesByType('resource')
    .filter(({ name }) => name.startsWith(url))
    .map(({ name }) => (name.includes('x-oss-process') ? 'copy' : 'original'));

const forEver = () => new AbortController().signal;

/** Timeouts that fire when a test says so. */
const limits: AbortController[] = [];
vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
  limits.push(new AbortController());
  return limits.at(-1)!.signal;
});
const runOutOfTime = () => limits.at(-1)!.abort(new DOMException('Too late', 'TimeoutError'));

test.each([
  ['200', ['copy']],
  ['404', ['copy', 'original']],
  ['text', ['copy', 'original']],
])('if the resized copy answers "%s", %j is fetched', async (copy, expected) => {
  const url = picture('200', copy);
  const src = await loadPicture({ url, width: 300 }, forEver());
  expect((await fetch(src)).ok).toBe(true);
  await expect.poll(() => fetched(url)).toEqual(expected);
});

test('if the resized copy times out, the original is loaded', async () => {
  const url = picture('200', 'slow');
  const load = loadPicture({ url, width: 300 }, forEver());
  runOutOfTime();
  expect((await fetch(await load)).ok).toBe(true);
  expect(fetched(url)).toContain('original');
});

test('a retry goes straight to the original', async () => {
  const url = picture('403');
  const error = await loadPicture({ url, width: 300 }, forEver()).catch((reason: unknown) => reason);
  expect(isForbiddenImageError(error)).toBe(true);
  await expect(loadPicture({ url, width: 300 }, forEver(), true)).rejects.toThrow('403');
  await expect.poll(() => fetched(url)).toEqual(['copy', 'original', 'original']);
});

test('an aborted load neither falls back nor logs a failure', async () => {
  const log = vi.spyOn(console, 'warn');
  const url = picture('200', 'slow');
  const leaving = new AbortController();
  const load = loadPicture({ url, width: 300 }, leaving.signal);
  leaving.abort();
  await expect(load).rejects.toThrow();
  runOutOfTime();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(fetched(url)).not.toContain('original');
  expect(log).not.toHaveBeenCalled();
});

test('prefetched pictures, concurrent loads and new signatures share one fetch', async () => {
  const url = picture('200');
  await prefetchToDisk(url, 300);
  await loadPicture({ url, width: 300 }, forEver());
  expect(fetched(url)).toEqual(['copy']);

  const signed = picture('200');
  const sources = await Promise.all(
    ['a', 'a', 'b'].map((signature) => loadPicture({ url: `${signed}?Signature=${signature}` }, forEver())),
  );
  await loadPicture({ url: `${signed}?Signature=c` }, forEver());
  expect(new Set(sources).size).toBe(1);
  expect(fetched(signed).length).toBeLessThan(3);
});
