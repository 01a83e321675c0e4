import { formatDateTime } from '../../core/format.ts';
import { StorageBox } from '../../core/storage.ts';
import { wait } from '../../core/wait.ts';

/*
 * Logs each step of a session on the device, since it is hard to find out later why a user was signed out. Developers
 * copy this log from the app, so it must not contain tokens or phone numbers.
 */

const box = new StorageBox('auth_logs_v1');
const key = 'entries';
const maxEntries = 200;

export interface AuthTraceEntry {
  /** Local time in ISO 8601, without a time zone. */
  readonly timestamp: string;
  readonly action: string;
  readonly detail: string;
}

/** Never throws. There is no need to await it. */
export async function recordAuthTrace(action: string, detail: string): Promise<void> {
  const timestamp = formatDateTime(new Date());
  const add = (entries: unknown) =>
    [...(Array.isArray(entries) ? entries : []), { timestamp, action, detail }].slice(-maxEntries);
  // Let pending reads go first.
  await wait(0);
  await box.update(key, add).catch(() => undefined);
}

/** Oldest first. */
export async function readAuthTraceEntries(): Promise<readonly AuthTraceEntry[]> {
  const entries = await box.get(key).catch(() => undefined);
  return Array.isArray(entries) ? (entries as AuthTraceEntry[]) : [];
}

export async function clearAuthTrace(): Promise<void> {
  await box.clear().catch(() => undefined);
}
