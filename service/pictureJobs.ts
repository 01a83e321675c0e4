import { fork, type ChildProcess } from 'node:child_process';
import { createRequire } from 'node:module';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { logError } from './log.ts';
import type { PictureAnswer, PictureJobs, PictureOrder } from './pictureProcess.ts';
import { minute } from './times.ts';

/*
 * Opens people's pictures in child processes only, so that a hostile one harms nobody: a process that takes too long or
 * too much memory is killed. Callers limit how many jobs run at a time.
 */

/** More than enough for the largest pictures. */
const maxSeconds = 10;
/** On a busy machine, starting a process can take longer than its job may. */
const maxStartSeconds = 60;

/** The picture took too long or too much memory, or the job was aborted. */
export class KilledJob extends Error {}

/** Idle processes keep up to 400 MB each, so these timers end them. */
const idle = new Map<ChildProcess, NodeJS.Timeout>();

function keepIdle(child: ChildProcess): void {
  const end = () => {
    idle.delete(child);
    child.kill();
  };
  idle.set(child, setTimeout(end, minute).unref());
}

function startProcess(): ChildProcess {
  const file = fileURLToPath(new URL('pictureProcess.ts', import.meta.url));
  // `import.meta.resolve` isn't available when the browser tests run the service.
  const loader = pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href;
  const child = fork(file, { execArgv: ['--import', loader], serialization: 'advanced' });
  // Lets the service exit.
  child.unref();
  child.channel!.unref();
  child.on('error', (error) => logError('Picture process:', error));
  return child;
}

/** Call this early if a picture is expected: starting a process takes longer than most jobs. */
export function preparePictureProcess(): void {
  if (idle.size === 0) keepIdle(startProcess());
}

export function runPictureJob<Name extends keyof PictureJobs>(
  name: Name,
  input: Parameters<PictureJobs[Name]>[0],
  { seconds = maxSeconds, signal }: { readonly seconds?: number; readonly signal?: AbortSignal } = {},
): ReturnType<PictureJobs[Name]> {
  const child = [...idle.keys()].findLast(({ connected }) => connected) ?? startProcess();
  clearTimeout(idle.get(child));
  idle.delete(child);
  const kill = () => void child.kill('SIGKILL');
  let limit = setTimeout(kill, maxStartSeconds * 1000);
  signal?.addEventListener('abort', kill);
  let fail!: (error: Error) => void;
  const done = new Promise((resolve, reject) => {
    child.once('exit', () => reject(new KilledJob(`The picture job "${name}" was killed`)));
    // There is no exit if the process couldn't even start.
    child.once('error', (fail = reject));
    child.on('message', (answer: PictureAnswer | 'begun') => {
      if (answer === 'begun') {
        clearTimeout(limit);
        limit = setTimeout(kill, seconds * 1000);
        return;
      }
      const { outcome, isTired } = answer;
      if (isTired) kill();
      else keepIdle(child);
      if ('result' in outcome) resolve(outcome.result);
      else reject(new Error(outcome.failure));
    });
    child.send({ name, input } satisfies PictureOrder);
  }).finally(() => {
    clearTimeout(limit);
    signal?.removeEventListener('abort', kill);
    child.off('error', fail).removeAllListeners('message').removeAllListeners('exit');
  });
  return done as ReturnType<PictureJobs[Name]>;
}
