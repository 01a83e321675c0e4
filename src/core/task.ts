/*
 * Heavy work on pictures and files that comes up now and then. Each task has a worker of its own, which takes its memory
 * with it; the worker's file says what it does, as in `answerTask(flatten)`.
 */

type Bytes = Uint8Array<ArrayBuffer>;

type Outcome<Result> =
  | { readonly result: Result }
  | { readonly failure: { readonly name: string; readonly message: string } };

/** Has a new worker do the task, and answers what comes of it. An error keeps its name on the way. */
export async function runTask<Result = Bytes>(worker: Worker, task: unknown): Promise<Result> {
  try {
    return await new Promise((resolve, reject) => {
      worker.addEventListener('message', ({ data }: MessageEvent<Outcome<Result>>) => {
        if ('result' in data) resolve(data.result);
        else reject(Object.assign(new Error(data.failure.message), { name: data.failure.name }));
      });
      worker.addEventListener('error', ({ message }) => reject(new Error(message || '工作线程无法启动')));
      worker.postMessage(task);
    });
  } finally {
    worker.terminate();
  }
}

/** For the worker's end. */
export function answerTask<Task, Result = Bytes>(work: (task: Task) => Promise<Result>): void {
  self.addEventListener('message', ({ data }: MessageEvent<Task>) => {
    // A promise that fails would end unheard.
    work(data).then(
      (result) => postMessage({ result }, { transfer: result instanceof Uint8Array ? [result.buffer] : [] }),
      (error: unknown) => {
        const { name, message } = error instanceof Error ? error : new Error(String(error));
        postMessage({ failure: { name, message } });
      },
    );
  });
}
