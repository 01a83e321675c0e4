import { fillFile } from './syncFiles.ts';

/* Writes files for pages of a browser that lets only workers write. */

export interface Order {
  readonly path: string;
  readonly content: Blob;
  /** Hears nothing when all is well, else what has failed. */
  readonly reply: MessagePort;
}

self.addEventListener('message', ({ data: { path, content, reply } }: MessageEvent<Order>) => {
  fillFile(path, content).then(
    () => reply.postMessage(undefined),
    // Not every browser can send an error itself.
    ({ name, message }: Error) => reply.postMessage({ name, message }),
  );
});
