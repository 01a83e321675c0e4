import { format } from 'node:util';
import { hour } from './times.ts';

let logged = { hour: 0, texts: new Set<string>() };

/** Logs an error, but the same one only once an hour: a full disk or a damaged row would flood the log. */
export function logError(what: string, error: unknown): void {
  const now = Math.floor(Date.now() / hour);
  if (logged.hour !== now) logged = { hour: now, texts: new Set() };
  const text = format('%s', what, error);
  if (!logged.texts.has(text)) console.error(text);
  logged.texts.add(text);
}
