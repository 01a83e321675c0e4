import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { readText, removeFile } from './files.ts';
import { AppLogger, logFilePath, logTaggedError } from './log.ts';

beforeEach(() => vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(async () => {
  vi.useRealTimers();
  await removeFile('/documents/logs');
});

test('there is one file per day, across restarts, and it contains no phone numbers', async () => {
  const evening = new Date(2026, 2, 5, 23, 59, 59, 7);
  vi.setSystemTime(evening);
  AppLogger.init();
  logTaggedError(
    '账号',
    'login',
    '手机号 13812345678 登录失败 id=138123456789',
    new Error('{"mobile":"13912345678"}'),
  );
  vi.setSystemTime(new Date(2026, 2, 6, 0, 0, 1));
  AppLogger.warning('第二天');
  AppLogger.init();
  await AppLogger.flush();

  expect(logFilePath(evening)).toBe('/documents/logs/app_20260305.log');
  const first = await readText(logFilePath(evening));
  expect(first).toContain('[info] | 23:59:59 7ms | AppLogger initialized\n');
  expect(first).toContain(
    '[账号] [login]:手机号 138****5678 登录失败 id=138123456789\nError: {"mobile":"139****5678"}\nStackTrace: ',
  );
  const second = await readText('/documents/logs/app_20260306.log');
  expect(second?.split('\n').map((line) => line.split(' | ').at(-1))).toEqual([
    '第二天',
    'AppLogger initialized',
    '',
  ]);
});

test('on a full device no call fails, and logging continues when there is space again', async () => {
  AppLogger.init();
  await cdp().send('Storage.overrideQuotaForOrigin', { origin: location.origin, quotaSize: 1 });
  AppLogger.info('没有空间');
  await AppLogger.flush();
  await cdp().send('Storage.overrideQuotaForOrigin', { origin: location.origin });
  AppLogger.info('有空间了');
  await AppLogger.flush();
  const text = await readText(logFilePath(new Date()));
  expect(text).toContain('有空间了');
  expect(text).not.toContain('没有空间');
});
