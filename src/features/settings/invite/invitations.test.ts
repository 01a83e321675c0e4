import { beforeEach, expect, test, vi } from 'vitest';
import { parseInviteCode, parseInvitePage, validityOf } from './invitations.ts';
import { inviteShareText } from './shareText.ts';

const hour = 3_600_000;
const now = new Date('2026-12-30T08:00:00Z');
const inHours = (hours: number) => new Date(now.getTime() + hours * hour).toISOString();

beforeEach(() => {
  vi.useFakeTimers({ now });
  return () => vi.useRealTimers();
});

test.each([
  [{ expiresAt: inHours(5) }, '有效期：剩余1天'],
  [{ expiresAt: inHours(25) }, '有效期：剩余2天'],
  [{ expiresAt: inHours(0.5) }, '有效期：即将过期'],
  [{ expiresAt: inHours(-1) }, '邀请码已过期'],
  [{ expiresAt: 'soon' }, '有效期以活动规则为准'],
  [{ expiresAt: inHours(5), inviteCodeRemainingText: '还有半天' }, '还有半天'],
])('the current code shows how long it is valid: %o', (reply, text) => {
  expect(validityOf(parseInvitePage(reply))).toBe(text);
});

test.each([
  [{ status: 'ACTIVE', expiresAt: inHours(1.5) }, 'pending', '有效期：剩余1小时30分钟'],
  [{ status: 'active', expiresAt: inHours(2) }, 'pending', '有效期：剩余2小时'],
  [{ expiresAt: inHours(49) }, 'pending', '有效期：剩余2天'],
  [{ status: 'EXPIRED', expiresAt: inHours(5) }, 'expired', '邀请码已过期'],
  [{ status: 'USED', usedBy: '阿橘', usedAt: '2026-12-01T10:00:00Z' }, 'used', '被 阿橘用户 使用·2026-12-01'],
  [{ status: 'USED', expiresAt: '2026-12-05T10:00:00Z' }, 'used', '被 其他用户 使用·2026-12-05'],
])('a code in the list shows whether it is used or expired: %o', (reply, status, note) => {
  expect(parseInviteCode({ code: 'A', ...reply })).toEqual({ code: 'A', status, note });
});

test.each([
  [{ type: ' AppStore ', url: 'https://zenvo.example', copy: '来画画' }, 'app_store', '来画画\n'],
  [{ type: 'app_store', url: 'http://zenvo.example', copy: '来画画' }, 'testflight', '我正在参与'],
  [{ type: 'other', url: 'https://zenvo.example', copy: '来画画' }, 'testflight', '我正在参与'],
])('the shared text always contains the code: %o', (reply, channel, start) => {
  const { text, downloadChannel } = inviteShareText(parseInvitePage({ ...reply, inviteCode: 'K7MQ2RTX' }));
  expect(downloadChannel).toBe(channel);
  expect(text.startsWith(start)).toBe(true);
  expect(text).toContain('\n邀请码：K7MQ2RTX\n（邀请码仅限1人使用，有效期以活动规则为准）');
});
