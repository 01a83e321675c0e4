import { closeSync, fsyncSync, openSync, renameSync, rmSync, statSync } from 'node:fs';
import type { Store } from './store.ts';
import { day } from './times.ts';

const copyOf = (database: string) => `${database}.copy`;
/** Where operators put a damaged database, from which more may be rescued. */
export const damagedOf = (database: string) => `${database}.damaged`;
const lastCopyTime = (database: string) => statSync(copyOf(database), { throwIfNoEntry: false })?.mtimeMs;

/** Copies the database, unless there is a copy from the last 24 hours. */
export function backUp(store: Store, database: string): void {
  const isNew = !store.get('select 1 from migrations limit 1');
  const copied = lastCopyTime(database);
  if (isNew && copied !== undefined) {
    throw new Error('not a database, but empty or missing; to start anew, delete its copy');
  }
  if (isNew || (copied ?? 0) > Date.now() - day) return;
  const partial = `${copyOf(database)}.partial`;
  try {
    rmSync(partial, { force: true });
    store.run('vacuum into ?', partial);
    const file = openSync(partial, 'r+');
    fsyncSync(file);
    closeSync(file);
    renameSync(partial, copyOf(database));
  } catch (error) {
    // The service works without a new copy, for example on a full disk.
    rmSync(partial, { force: true });
    console.error('The database could not be copied:', explainDamage(error, database));
  }
}

/** If the error says that the database is damaged, adds how to put the copy back. */
export function explainDamage(error: unknown, database: string): unknown {
  if (!(error instanceof Error) || !/malformed|not a database/.test(error.message)) return error;
  const time = lastCopyTime(database);
  const advice =
    time === undefined
      ? 'There is no copy of it.'
      : `To go back to the copy from ${new Date(time).toLocaleString()}, stop the service and run:
  mv '${database}' '${damagedOf(database)}' && rm -f '${database}-wal' && cp '${copyOf(database)}' '${database}'
Until you delete '${damagedOf(database)}', all uploaded files are kept.`;
  return `${database} is damaged (${error.message}). ${advice}`;
}
