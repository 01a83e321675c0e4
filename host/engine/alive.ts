import type { Port } from './remote.ts';

/** Holds a lock while this worker lives, and sends its name to the page, which can then detect a crash. */
export function showLife(page: Port): void {
  const lock = `alive ${crypto.randomUUID()}`;
  void navigator.locks.request(lock, () => {
    page.postMessage({ lock }, []);
    return new Promise(() => {});
  });
}
