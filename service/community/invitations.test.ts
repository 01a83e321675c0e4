import { expect, test } from 'vitest';
import { testCommunity, type Item } from '../../scripts/testCommunity.ts';

const { join, guest, service } = testCommunity();

test('an AI work from the studio earns an invitation for one other person', async () => {
  const [author] = await join(1);
  const page = async () => (await author.call('/engagement/invite-page')) as Record<string, unknown>;
  expect(await page()).toMatchObject({ inviteCode: '', weeklyGranted: 0, publishAiWorkCount: 0 });
  await author.publish({ source: 'studio', aiUsed: true });
  const { inviteCode } = await page();
  // Loading the page again earns nothing.
  expect(await page()).toMatchObject({ inviteCode, unusedInviteCodeCount: 1, weeklyGranted: 1 });
  for (let count = 0; count < 7; count += 1) await author.publish({ source: 'studio', aiUsed: true });
  expect(await page()).toMatchObject({ unusedInviteCodeCount: 5, weeklyGranted: 5, weeklyLimit: 5 });

  const join2 = async (invitationCode: unknown) => {
    const device = guest();
    const body = { provider: 'QQ', token: `test:${crypto.randomUUID().slice(0, 8)}` };
    const { registerToken } = (await device.call('/auth/login/oauth', body)) as { registerToken: string };
    return device.ask('/auth/register/complete', { registerToken, invitationCode });
  };
  expect(await join2(inviteCode)).toMatchObject({ code: 0 });
  expect(await join2(inviteCode)).toMatchObject({ message: '邀请码已被使用' });
  const codes = async (status: string) =>
    ((await author.call(`/engagement/invite-codes?status=${status}`)) as { items: Item[] }).items;
  expect(await codes('USED')).toMatchObject([
    { code: inviteCode, status: 'USED', usedBy: expect.any(String) },
  ]);
  service().store.run('update invitations set ends_at = 0 where owner_id = ? and used_by is null', author.id);
  expect(await codes('ACTIVE')).toEqual([]);
  expect(await codes('EXPIRED')).toHaveLength(4);
  expect(await page()).toMatchObject({ inviteCode: '', usedInviteCodeCount: 1 });
});

test('feedback accepts the categories that it offers', async () => {
  const [person] = await join(1);
  const { categories } = (await person.get('/feedback/categories')) as { categories: { code: string }[] };
  const images = [await person.picture('feedback')];
  const body = { categoryCodes: [categories[0]!.code], content: '画笔有点慢', images, platform: 'android' };
  expect(await person.post('/feedback/submit', body)).toEqual({ ticketId: 1, ticketNo: 'FB000001' });
  for (const [wrong, code] of [
    [{ content: ' ' }, 400],
    [{ categoryCodes: ['x'] }, 400],
    [{ images: ['https://example.com/a.png'] }, 404_100],
  ] as const) {
    expect(await person.post('/feedback/submit', { ...body, ...wrong })).toBe(code);
  }
});
