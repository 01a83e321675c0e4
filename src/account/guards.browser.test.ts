import { beforeAll, expect, test } from 'vitest';
import { connectNavigation, currentLocation, goHome, pages, RouterStartupGate } from '../core/navigation.ts';
import { container } from '../core/state.ts';
import { isBanned, requireLogin, restrictionNoticeText } from './guards.ts';
import { authControllerProvider, isLoggedIn } from './session/authController.ts';

beforeAll(async () => {
  connectNavigation({
    router: (location) => ({ content: location }),
    mayOpen: (location) => location === '/' || isLoggedIn(),
  });
  RouterStartupGate.markReady();
  await container.ready(authControllerProvider);
  goHome();
});

test('several taps by a guest open one login page, and all get its result', async () => {
  const taps = [requireLogin(), requireLogin()];
  expect([pages.entries.length, currentLocation()]).toEqual([2, '/login']);
  pages.top!.close(true);
  expect(await Promise.all(taps)).toEqual([true, true]);
  const next = requireLogin();
  // Leaves the login page without closing it.
  goHome();
  expect(await next).toBe(false);
});

test('the notice for restricted accounts gives the local date on which the restriction ends', () => {
  const end = new Date(2026, 11, 25, 0, 30);
  expect(isBanned({ status: 'banned' })).toBe(true);
  expect(restrictionNoticeText({ estimatedUnbanAt: end.toISOString() })).toBe(
    '账号当前处于限制状态，暂不支持此操作\n预计 2026-12-25 恢复\n如有异议，请通过「意见反馈」申诉处理',
  );
  expect(restrictionNoticeText({ estimatedUnbanAt: 'soon' })).not.toContain('预计');
});
