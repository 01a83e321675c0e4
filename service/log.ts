import { format } from 'node:util';
import { hour } from './times.ts';

/** Per hour. */
const maxErrors = 100;
const maxLength = 5000;

let logged = { hour: 0, kinds: new Set<string>() };

/**
 * Logs an error, but each kind only once an hour: a full disk, a damaged row or an attacker would flood the log. The
 * kind is `what`, the error's code, and where in the code it happened. Put what a requester has chosen into `details`.
 */
export function logError(what: string, error: unknown, details = ''): void {
  const now = Math.floor(Date.now() / hour);
  if (logged.hour !== now) logged = { hour: now, kinds: new Set() };
  const {
    stack = '',
    message = '',
    code = '',
  }: Partial<NodeJS.ErrnoException> = error instanceof Error ? error : { code: String(error) };
  // After its name and message, which can contain a requested path, a stack tells only the place. Streams give none.
  const kind = what + code + stack.slice(stack.indexOf(`: ${message}`) + message.length + 2);
  if (logged.kinds.has(kind) || logged.kinds.size === maxErrors) return;
  logged.kinds.add(kind);
  console.error(format('%s', what, details.slice(0, 200), error).slice(0, maxLength));
}
