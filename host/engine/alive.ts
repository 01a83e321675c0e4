import type { Port } from './remote.ts';

/** Holds a lock while this worker lives, and sends its name to the page, which can then detect a crash. */
export function showLife(page: Port): void {
  const lock = `alive ${crypto.randomUUID()}`;
  void navigator.locks.request(lock, () => {
    page.postMessage({ lock }, []);
    return new Promise(() => {});
  });
}

/** There is no event for a worker's crash, but its locks are released. */
export function whenDead(worker: Worker, act: () => void): void {
  // The code may have failed to load, for example offline.
  let timer: ReturnType<typeof setTimeout> | undefined;
  const fail = () => {
    timer ??= setTimeout(act, 1000);
  };
  worker.addEventListener('error', fail);
  worker.addEventListener('message', ({ data }: MessageEvent<{ readonly lock?: string }>) => {
    if (!data.lock) return;
    worker.removeEventListener('error', fail);
    clearTimeout(timer);
    void navigator.locks.request(data.lock, act);
  });
}
