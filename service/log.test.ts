import { expect, test, vi } from 'vitest';
import { logError } from './log.ts';

test('the log stays small, whatever fails and whatever was requested', () => {
  const written = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = (path: string) => logError('Request failed:', new Error(path), `GET ${path}`);
  const paths = Array.from({ length: 1000 }, (_, count) => `/${count}\n    at ${'x'.repeat(9000)}`);
  // The last one also occurs elsewhere in the stack.
  for (const path of [...paths, 'at']) fail(path);
  expect(written).toHaveBeenCalledOnce();
  expect(written.mock.lastCall![0]).toMatch(/^Request failed: GET \/0/);
  // Errors of streams don't tell their place.
  for (const code of ['ENOENT', 'ENOSPC']) {
    logError('Request failed:', Object.assign(new Error(code), { code, stack: `Error: ${code}` }));
  }
  logError('Request failed:', 'The database is damaged.');
  expect(written).toHaveBeenCalledTimes(4);
  for (let count = 0; count < 1000; count += 1) logError(`Row ${count} is damaged:`, 'x'.repeat(10_000));
  expect(written.mock.calls.length).toBeLessThan(200);
  expect(written.mock.calls.join('').length).toBeLessThan(1_000_000);
});
