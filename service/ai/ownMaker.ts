import { Worker } from 'node:worker_threads';
import { TaskProblem, type Maker } from './tasks.ts';

const painterUrl = new URL('painter.ts', import.meta.url).href;

/** A worker can't read TypeScript by itself. */
const startPainter = () =>
  new Worker(
    `import('tsx/esm/api').then(({ tsImport }) => tsImport(${JSON.stringify(painterUrl)}, ${JSON.stringify(import.meta.url)}))`,
    { eval: true },
  );

type Answer = { readonly png: Uint8Array } | { readonly problem: string };

/** Stays for the next picture. */
let painter: Worker | undefined;

/** Starting it takes longer than a small picture does. */
export function callPainter(): Worker {
  painter ??= startPainter();
  // The service ends without waiting for it.
  painter.unref();
  return painter;
}

/** Makes pictures by arithmetic, one after the other, in a thread of its own. */
export const paint: Maker = (job, _, signal) =>
  new Promise((resolve, reject) => {
    const own = callPainter();
    const finish = () => {
      own.off('message', answer).off('error', fail).off('exit', exit);
      signal.removeEventListener('abort', abandon);
    };
    const fail = (error: Error) => {
      finish();
      void own.terminate();
      if (painter === own) painter = undefined;
      reject(error);
    };
    const abandon = () => fail(new TaskProblem('任务已取消'));
    const exit = () => fail(new Error('The painter has ended'));
    const answer = (result: Answer) => {
      finish();
      if ('png' in result) resolve(result.png);
      else reject(new TaskProblem(result.problem));
    };
    own.on('message', answer).on('error', fail).on('exit', exit);
    signal.addEventListener('abort', abandon);
    own.postMessage(job);
  });
