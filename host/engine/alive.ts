import type { Port } from './remote.ts';

/** Holds a lock for as long as this worker lives, and tells the page its name. */
export function showLife(page: Port): void {
  const lock = `alive ${crypto.randomUUID()}`;
  void navigator.locks.request(lock, () => {
    page.postMessage({ lock }, []);
    return new Promise(() => {});
  });
}
