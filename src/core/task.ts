import type { Problem } from './problem.ts';

/*
 * Occasional heavy work on pictures and files. Each task runs in its own worker, so that all its memory is freed
 * afterwards. The worker's file calls `answerTask` with the function that does the work.
 */

type Bytes = Uint8Array<ArrayBuffer>;

type Outcome<Result> =
  | { readonly result: Result }
  | { readonly failure: Pick<Problem, 'name' | 'message' | 'code'> };

/** Runs the task in a new worker, which ends early if the signal aborts. Errors keep their name and code. */
export async function runTask<Result = Bytes>(
  worker: Worker,
  task: unknown,
  signal?: AbortSignal,
): Promise<Result> {
  try {
    signal?.throwIfAborted();
    const aborted = new Promise<never>((_, reject) =>
      signal?.addEventListener('abort', () => reject(signal.reason as Error), { once: true }),
    );
    return await Promise.race([ask<Result>(worker, task), aborted]);
  } finally {
    worker.terminate();
  }
}

function ask<Result>(worker: Worker, task: unknown): Promise<Result> {
  const once = { once: true };
  return new Promise((resolve, reject) => {
    const hear = ({ data }: MessageEvent<Outcome<Result>>) => {
      if ('result' in data) resolve(data.result);
      else reject(Object.assign(new Error(data.failure.message), data.failure));
    };
    worker.addEventListener('message', hear, once);
    worker.addEventListener('error', ({ message }) => reject(new Error(message || '工作线程无法启动')), once);
    worker.postMessage(task);
  });
}

/**
 * One worker for tasks in quick succession, such as while a slider moves: warmed-up code is several times faster. The
 * worker ends after some idle time.
 */
export class TaskWorker {
  /** Number of unfinished tasks. */
  load = 0;
  readonly #start: () => Worker;
  readonly #idleTime: number;
  #worker: Worker | undefined;
  #last: Promise<unknown> = Promise.resolve();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(start: () => Worker, idleTimeMs = 10_000) {
    this.#start = start;
    this.#idleTime = idleTimeMs;
  }

  /** Starts the worker for tasks that may come soon, since that takes longer than most of them. */
  wake(): void {
    this.#last = this.#last.then(() => {
      this.#startWorker();
      this.#rest();
    });
  }

  run<Result = Bytes>(task: unknown): Promise<Result> {
    this.load += 1;
    const result = this.#last.then(() => {
      clearTimeout(this.#timer);
      return ask<Result>(this.#startWorker(), task);
    });
    this.#last = result
      // The worker may have failed to start.
      .catch(() => this.#end())
      .finally(() => {
        this.load -= 1;
        this.#rest();
      });
    return result;
  }

  #startWorker(): Worker {
    if (this.#worker) return this.#worker;
    const worker = this.#start();
    // Its script may fail to load before the first task, which would then never be answered.
    worker.addEventListener('error', () => worker === this.#worker && this.#end());
    return (this.#worker = worker);
  }

  #rest(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#end(), this.#idleTime);
  }

  #end(): void {
    this.#worker?.terminate();
    this.#worker = undefined;
  }
}

/** Called in the worker. */
export function answerTask<Task, Result = Bytes>(work: (task: Task) => Promise<Result>): void {
  self.addEventListener('message', ({ data }: MessageEvent<Task>) => {
    // A rejected promise wouldn't reach the caller.
    work(data).then(
      (result) => postMessage({ result }, { transfer: result instanceof Uint8Array ? [result.buffer] : [] }),
      (error: unknown) => {
        const { name, message, code } = (
          error instanceof Error ? error : new Error(String(error))
        ) as Problem;
        postMessage({ failure: { name, message, code } });
      },
    );
  });
}
