/*
 * Heavy work on pictures that comes up now and then. Each task has a worker of its own, which takes its memory
 * with it; the worker's file says what it does, as in `answerTask(flatten)`.
 */

type Bytes = Uint8Array<ArrayBuffer>;

/** Has a new worker do the task, and answers the bytes that come of it. */
export async function runTask(worker: Worker, task: unknown): Promise<Bytes> {
  try {
    return await new Promise((resolve, reject) => {
      worker.addEventListener('message', ({ data }: MessageEvent<Bytes | string>) => {
        if (typeof data === 'string') reject(new Error(data));
        else resolve(data);
      });
      worker.addEventListener('error', ({ message }) => reject(new Error(message || '工作线程无法启动')));
      worker.postMessage(task);
    });
  } finally {
    worker.terminate();
  }
}

/** For the worker's end. */
export function answerTask<Task>(work: (task: Task) => Promise<Bytes>): void {
  self.addEventListener('message', ({ data }: MessageEvent<Task>) => {
    // A promise that fails would end unheard.
    work(data).then(
      (result) => postMessage(result, { transfer: [result.buffer] }),
      (error: unknown) => postMessage(String(error)),
    );
  });
}
