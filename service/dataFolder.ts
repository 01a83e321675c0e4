import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { databaseIn } from './store.ts';

const renewalTime = 1000;
/** A lock file that hasn't been renewed for this long was left behind by a service that died. */
const patience = 4 * renewalTime;

/**
 * Locks the folder for the service at this port, and returns the function that unlocks it. Two services would destroy
 * each other's database. They may run on different machines or in containers that share the folder, so process ids and
 * ports prove nothing. Instead, a running service keeps renewing its lock file, and others watch whether it does.
 */
export async function lockDataFolder(folder: string, port: number): Promise<() => void> {
  mkdirSync(folder, { recursive: true });
  const lock = join(folder, 'port');
  const content = `${port} ${randomUUID()}`;
  if (!create(lock, content)) {
    const found = stateOf(lock);
    for (const end = performance.now() + patience; performance.now() < end && stateOf(lock) === found;) {
      await setTimeout(renewalTime / 4);
    }
    if (stateOf(lock) === found && !(await isHeldByOldVersion(lock, port))) rmSync(lock, { force: true });
    const isCreated = create(lock, content);
    const own = stateOf(lock);
    // Another service may have waited for the same file, and removed this one instead.
    if (isCreated) await setTimeout(renewalTime / 2);
    if (!isCreated || stateOf(lock) !== own) {
      const [holder] = readFileSync(lock, 'utf8').split(' ');
      throw new Error(
        `${folder} is in use by the service at port ${holder}. Stop that one, or set DATA to another folder.`,
      );
    }
  }
  // Other SQLite tools don't see that the database is in use. Just by reading it, they would delete its log with the
  // latest changes. They need a file of this name: with a folder in its place, they can read, but change nothing.
  const barrier = `${databaseIn(folder)}-shm`;
  rmSync(barrier, { recursive: true, force: true });
  try {
    mkdirSync(barrier);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error;
    // A link needs no space, but keeps others from reading, too.
    symlinkSync('in use', barrier);
  }
  // SQLite locks the database with a folder, too. While the service is stopped, this one keeps the space for it.
  const reserve = join(folder, 'reserve');
  rmSync(reserve, { recursive: true, force: true });
  // In a thread of its own, since a large database keeps the main one busy at the start.
  const renewal = new Worker(
    `const { readFileSync, utimesSync, writeSync } = require('node:fs');
     const { lock, content, renewalTime } = require('node:worker_threads').workerData;
     setInterval(() => {
       try {
         const found = readFileSync(lock, 'utf8');
         if (found && found !== content) {
           writeSync(2, 'Another service has taken over the data folder while this one was suspended.\\n');
           process.kill(process.pid, 'SIGKILL');
         }
         utimesSync(lock, new Date(), new Date());
       } catch {}
     }, renewalTime);`,
    { eval: true, execArgv: [], workerData: { lock, content, renewalTime } },
  );
  renewal.unref();
  const unlock = () => {
    process.off('exit', unlock);
    void renewal.terminate();
    // On a full disk, it is empty.
    if (!existsSync(lock) || !['', content].includes(readFileSync(lock, 'utf8'))) return;
    rmSync(barrier, { recursive: true, force: true });
    rmSync(lock);
    mkdirSync(reserve, { recursive: true });
  };
  process.on('exit', unlock);
  return unlock;
}

/** Before the first release, lock files contained just the port, and weren't renewed. */
async function isHeldByOldVersion(lock: string, ownPort: number): Promise<boolean> {
  const holder = existsSync(lock) ? readFileSync(lock, 'utf8') : '';
  if (!/^\d+$/.test(holder) || Number(holder) === ownPort) return false;
  const url = `http://localhost:${holder}/api/v1/community/roles/config`;
  const answer = await fetch(url, { signal: AbortSignal.timeout(5000) }).catch(() => undefined);
  return answer?.ok === true;
}

/** Returns false if the file exists. */
function create(lock: string, content: string): boolean {
  try {
    writeFileSync(lock, content, { flag: 'wx' });
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'EEXIST') return false;
    // On a full disk the file stays empty, which is enough.
    if (code !== 'ENOSPC') throw error;
  }
  return true;
}

/** Changes with every renewal, and when another service creates the file anew. */
function stateOf(lock: string): string | undefined {
  const file = statSync(lock, { throwIfNoEntry: false });
  return file && `${file.ino} ${file.mtimeMs}`;
}
