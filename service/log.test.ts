import { expect, test, vi } from 'vitest';
import { logError } from './log.ts';

test('the log stays small, whatever fails and whatever was requested', () => {
  const written = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = (path: string) => logError('Request failed:', new Error(`not found: ${path}`), `GET ${path}`);
  for (let count = 0; count < 1000; count += 1) fail(`/${count}\n    at ${'x'.repeat(10_000)}`);
  expect(written).toHaveBeenCalledOnce();
  expect(written.mock.lastCall![0]).toMatch(/^Request failed: GET \/0/);
  for (let count = 0; count < 1000; count += 1) logError(`Row ${count} is damaged:`, 'x'.repeat(10_000));
  expect(written.mock.calls.length).toBeLessThan(200);
  expect(written.mock.calls.join('').length).toBeLessThan(1_000_000);
});
