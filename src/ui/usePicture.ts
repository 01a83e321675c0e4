import { useEffect, useState } from 'react';
import { readFile } from '../core/files.ts';
import { loadPicture, pictureInMemory, type PictureRequest } from '../data/pictures.ts';

/** What an image element shows, and how it stands with it. */
export interface PictureState {
  readonly src?: string | undefined;
  readonly hasFailed: boolean;
  /** The person has seen the placeholder before, so the picture fades in. */
  readonly hasWaited: boolean;
  readonly retry: () => void;
}

interface Outcome {
  /** Address and attempt: the outcome of an older load says nothing of the present one. */
  readonly load: string;
  readonly src?: string;
  readonly hasWaited: boolean;
}

/** A picture from the network. */
export function usePicture({ url, width, businessTag }: PictureRequest): PictureState {
  const [retried, setRetried] = useState({ url, times: 0 });
  const [outcome, setOutcome] = useState<Outcome>();
  const times = retried.url === url ? retried.times : 0;
  const load = `${url}#${times}`;
  useEffect(() => {
    const stop = new AbortController();
    const hasWaited = pictureInMemory({ url, width }) === undefined;
    loadPicture({ url, width, businessTag }, stop.signal, times > 0).then(
      (src) => setOutcome({ load, src, hasWaited }),
      () => {
        if (!stop.signal.aborted) setOutcome({ load, hasWaited });
      },
    );
    return () => stop.abort();
  }, [url, width, businessTag, times, load]);

  const retry = () => setRetried({ url, times: times + 1 });
  if (outcome?.load === load) return { ...outcome, hasFailed: outcome.src === undefined, retry };
  return { src: pictureInMemory({ url, width }), hasFailed: false, hasWaited: false, retry };
}

const changedFiles = new EventTarget();

/** Has a local picture shown anew after its file was overwritten. Addresses of the network are left alone. */
export function evictLocalImageFromCache(pathOrUrl: string | null | undefined): void {
  const path = pathOrUrl?.trim().replace(/^file:\/\//, '');
  if (path?.startsWith('/')) changedFiles.dispatchEvent(new Event(path));
}

/** The address of a file on the device, for an image or video element; nothing until it is read, null if it can't be. */
export function useFileUrl(path: string): string | null | undefined {
  const [opened, setOpened] = useState<{ path: string; url: string | null }>();
  useEffect(() => {
    let url: string | undefined;
    let isWanted = true;
    const release = () => url && URL.revokeObjectURL(url);
    const open = async () => {
      const file = await readFile(path).catch(() => undefined);
      if (!isWanted) return;
      release();
      url = file && URL.createObjectURL(file);
      setOpened({ path, url: url ?? null });
    };
    const reopen = () => void open();
    reopen();
    changedFiles.addEventListener(path, reopen);
    return () => {
      isWanted = false;
      changedFiles.removeEventListener(path, reopen);
      release();
    };
  }, [path]);
  return opened?.path === path ? opened.url : undefined;
}
