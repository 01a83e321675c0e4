import { expect, test, vi } from 'vitest';
import { AppEvent, AppEventBus } from './events.ts';

test('listeners run after the caller has finished, in order, and get only later events', async () => {
  const saved = new AppEvent<number>('saved');
  const removed = new AppEvent<number>('removed');
  const heard: string[] = [];
  AppEventBus.listen(saved, () => {
    throw new Error('broken listener');
  });
  AppEventBus.listen(saved, (id) => heard.push(`saved ${id}`));
  AppEventBus.listen(removed, (id) => heard.push(`removed ${id}`));
  const gone = vi.fn();
  const stop = AppEventBus.listen(saved, gone);
  AppEventBus.fire(saved, 1);
  AppEventBus.fire(removed, 1);
  AppEventBus.fire(saved, 2);
  const late = vi.fn();
  AppEventBus.listen(saved, late);
  stop();
  expect(heard).toEqual([]);
  await Promise.resolve();
  expect(heard).toEqual(['saved 1', 'removed 1', 'saved 2']);
  expect(gone).not.toHaveBeenCalled();
  expect(late).not.toHaveBeenCalled();
});
