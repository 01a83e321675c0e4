import { Worker } from 'node:worker_threads';
import { TaskProblem, type Maker } from './tasks.ts';

const painterUrl = new URL('painter.ts', import.meta.url).href;

/** A worker can't load TypeScript by itself. */
const startPainter = () =>
  new Worker(
    `import('tsx/esm/api').then(({ tsImport }) => tsImport(${JSON.stringify(painterUrl)}, ${JSON.stringify(import.meta.url)}))`,
    { eval: true },
  );

type Answer = { readonly png: Uint8Array } | { readonly problem: string };

let painter: Worker | undefined;

/** Call this early if a task is expected: starting the worker takes longer than painting a small picture. */
export function wakePainter(): Worker {
  painter ??= startPainter();
  // Lets the process exit.
  painter.unref();
  return painter;
}

/** Makes pictures by arithmetic, in a worker. */
export const paint: Maker = (job, _, signal) =>
  new Promise((resolve, reject) => {
    const worker = wakePainter();
    const finish = () => {
      worker.off('message', answer).off('error', fail).off('exit', exit);
      signal.removeEventListener('abort', abandon);
    };
    const fail = (error: Error) => {
      finish();
      void worker.terminate();
      if (painter === worker) painter = undefined;
      reject(error);
    };
    const abandon = () => fail(new TaskProblem('任务已取消'));
    const exit = () => fail(new Error('The painter has ended'));
    const answer = (result: Answer) => {
      finish();
      if ('png' in result) resolve(result.png);
      else reject(new TaskProblem(result.problem));
    };
    worker.on('message', answer).on('error', fail).on('exit', exit);
    signal.addEventListener('abort', abandon);
    worker.postMessage(job);
  });
