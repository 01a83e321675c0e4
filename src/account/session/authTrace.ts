import { formatDateTime } from '../../core/format.ts';
import { StorageBox } from '../../core/storage.ts';
import { wait } from '../../core/wait.ts';

/*
 * Why somebody was signed out is hard to find out afterwards, so every step of the session leaves an entry on the
 * device. Developers copy the list out: no tokens and no phone numbers in it.
 */

const box = new StorageBox('auth_logs_v1');
const key = 'entries';
const maxEntries = 200;

export interface AuthTraceEntry {
  /** Local time in ISO 8601, without a zone. */
  readonly timestamp: string;
  readonly action: string;
  readonly detail: string;
}

/** Never fails, and nobody has to wait for it. */
export async function recordAuthTrace(action: string, detail: string): Promise<void> {
  const timestamp = formatDateTime(new Date());
  const add = (entries: unknown) =>
    [...(Array.isArray(entries) ? entries : []), { timestamp, action, detail }].slice(-maxEntries);
  // Whoever reads something at this moment doesn't wait until this is written.
  await wait(0);
  // What explains the session must not disturb it.
  await box.update(key, add).catch(() => undefined);
}

/** The oldest first. */
export async function readAuthTraceEntries(): Promise<readonly AuthTraceEntry[]> {
  const entries = await box.get(key).catch(() => undefined);
  return Array.isArray(entries) ? (entries as AuthTraceEntry[]) : [];
}

export async function clearAuthTrace(): Promise<void> {
  await box.clear().catch(() => undefined);
}
