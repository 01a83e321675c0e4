import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PersistScheduler } from './deferredWriter.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** Writes that end when the test says so. */
function slowWriter() {
  const ends: (() => void)[] = [];
  const write = vi.fn(() => new Promise<void>((end) => ends.push(end)));
  return { write, ends, scheduler: new PersistScheduler('test', 2000, write) };
}

test('a burst of changes is written once, after the last one', async () => {
  const { write, ends, scheduler } = slowWriter();
  for (let change = 0; change < 3; change += 1) {
    scheduler.markDirtyAndDebounce();
    await vi.advanceTimersByTimeAsync(500);
  }
  await vi.advanceTimersByTimeAsync(1499);
  expect(write).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(write).toHaveBeenCalledOnce();
  ends[0]!();
  await vi.runAllTimersAsync();
  await scheduler.flush();
  expect(write).toHaveBeenCalledOnce();
});

test('constant changes are still written', async () => {
  const write = vi.fn().mockResolvedValue(undefined);
  const scheduler = new PersistScheduler('test', 2000, write);
  for (let time = 0; time < 17_000; time += 100) {
    scheduler.markDirtyAndDebounce();
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(write).toHaveBeenCalledTimes(2);
});

test('changes during a write are written right after it, never in parallel', async () => {
  const { write, ends, scheduler } = slowWriter();
  scheduler.markDirtyAndDebounce();
  const flushes = [scheduler.flush(), scheduler.flush()];
  const isDone = vi.fn();
  void Promise.all(flushes).then(isDone);
  scheduler.markDirtyAndDebounce();
  await vi.advanceTimersByTimeAsync(0);
  expect(write).toHaveBeenCalledOnce();
  ends[0]!();
  await vi.advanceTimersByTimeAsync(0);
  expect(write).toHaveBeenCalledTimes(2);
  expect(isDone).not.toHaveBeenCalled();
  ends[1]!();
  await vi.advanceTimersByTimeAsync(0);
  expect(isDone).toHaveBeenCalledOnce();
});

test('a failed write rejects, and is retried', async () => {
  const write = vi.fn().mockRejectedValueOnce(new Error('full')).mockResolvedValue(undefined);
  const scheduler = new PersistScheduler('test', 2000, write);
  scheduler.markDirtyAndDebounce();
  await expect(scheduler.flush()).rejects.toThrow('full');
  await scheduler.flush();
  expect(write).toHaveBeenCalledTimes(2);
});
