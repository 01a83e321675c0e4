import { useEffect, useState } from 'react';
import { isLocalFile, readFile } from '../core/files.ts';
import { loadPicture, pictureInMemory, type PictureRequest } from '../data/pictures.ts';

interface PictureState {
  /** For an `img`. */
  readonly src: string | undefined;
  readonly hasFailed: boolean;
  /** The placeholder was visible, so the picture should fade in. */
  readonly hasWaited: boolean;
  readonly retry: () => void;
}

interface Outcome {
  readonly url: string;
  readonly attempt: number;
  readonly src?: string;
  readonly hasWaited: boolean;
}

const changedFiles = new EventTarget();
const otherTabs = new BroadcastChannel('zenvo.pictures');
otherTabs.addEventListener('message', ({ data: path }) =>
  changedFiles.dispatchEvent(new Event(path as string)),
);

/** Reloads a local picture in all tabs after its file was overwritten. Ignores web addresses. */
export function evictLocalImageFromCache(pathOrUrl: string | null | undefined): void {
  const path = pathOrUrl?.trim().replace(/^file:\/\//, '');
  if (!path?.startsWith('/')) return;
  changedFiles.dispatchEvent(new Event(path));
  otherTabs.postMessage(path);
}

/** Loads a picture from the network or the device. */
export function usePicture({ url, width, businessTag }: PictureRequest): PictureState {
  const [retried, setRetried] = useState({ url, times: 0 });
  const [outcome, setOutcome] = useState<Outcome>();
  const attempt = retried.url === url ? retried.times : 0;

  useEffect(() => {
    const stop = new AbortController();
    const { signal } = stop;
    const hasWaited = pictureInMemory({ url, width }) === undefined;
    const opened = isLocalFile(url)
      ? openFile(url, signal)
      : loadPicture({ url, width, businessTag }, signal, attempt > 0);
    opened.then(
      (src) => setOutcome({ url, attempt, src, hasWaited }),
      () => {
        if (!signal.aborted) setOutcome({ url, attempt, hasWaited });
      },
    );
    const reopen = () => setRetried({ url, times: attempt + 1 });
    changedFiles.addEventListener(url, reopen, { signal });
    return () => stop.abort();
  }, [url, width, businessTag, attempt]);

  const isCurrent = outcome?.url === url;
  return {
    src: isCurrent ? outcome.src : pictureInMemory({ url, width }),
    hasFailed: isCurrent && outcome.attempt === attempt && outcome.src === undefined,
    hasWaited: isCurrent && outcome.hasWaited,
    retry: () => setRetried({ url, times: attempt + 1 }),
  };
}

/** Returns an object URL, which is valid until the signal is aborted. */
async function openFile(path: string, signal: AbortSignal): Promise<string> {
  const file = await readFile(path);
  signal.throwIfAborted();
  if (!file) throw new DOMException(`${path} is not there`, 'NotFoundError');
  const src = URL.createObjectURL(file);
  signal.addEventListener('abort', () => URL.revokeObjectURL(src), { once: true });
  return src;
}
