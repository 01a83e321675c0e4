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
    return await ask<Result>(worker, task);
  } finally {
    worker.terminate();
  }
}

function ask<Result>(worker: Worker, task: unknown): Promise<Result> {
  const once = { once: true };
  return new Promise((resolve, reject) => {
    const hear = ({ data }: MessageEvent<Outcome<Result>>) => {
      if ('result' in data) resolve(data.result);
      else reject(Object.assign(new Error(data.failure.message), { name: data.failure.name }));
    };
    worker.addEventListener('message', hear, once);
    worker.addEventListener('error', ({ message }) => reject(new Error(message || '工作线程无法启动')), once);
    worker.postMessage(task);
  });
}

/**
 * One worker for tasks that follow each other closely, as while a slider moves: code that has run before is several times
 * as fast. It goes when it has had none for a while.
 */
export class TaskWorker {
  /** Tasks that haven't ended. */
  load = 0;
  readonly #start: () => Worker;
  readonly #idleTime: number;
  #worker: Worker | undefined;
  #last: Promise<unknown> = Promise.resolve();
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** The time for which it stays without a task is in milliseconds. */
  constructor(start: () => Worker, idleTime = 10_000) {
    this.#start = start;
    this.#idleTime = idleTime;
  }

  /** Has the worker there for tasks that may come soon: its start takes longer than most of them. */
  wake(): void {
    this.#last = this.#last.then(() => {
      this.#worker ??= this.#start();
      this.#rest();
    });
  }

  run<Result = Bytes>(task: unknown): Promise<Result> {
    this.load += 1;
    const result = this.#last.then(() => {
      clearTimeout(this.#timer);
      this.#worker ??= this.#start();
      return ask<Result>(this.#worker, task);
    });
    this.#last = result
      // It may not have come to life.
      .catch(() => this.#end())
      .finally(() => {
        this.load -= 1;
        this.#rest();
      });
    return result;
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
