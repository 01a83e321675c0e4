import { fillFile, type WriteRequest } from './syncFiles.ts';

/* Writes files in browsers that allow it only in workers. */

self.addEventListener('message', ({ data: { path, content, reply } }: MessageEvent<WriteRequest>) => {
  fillFile(path, content).then(
    () => reply.postMessage(undefined),
    // Some browsers can't post an error object.
    ({ name, message }: Error) => reply.postMessage({ name, message }),
  );
});
