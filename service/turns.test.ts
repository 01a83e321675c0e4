import { Agent, request, type ClientRequest } from 'node:http';
import { expect, test } from 'vitest';
import { testCommunity } from '../scripts/testCommunity.ts';

const { guest, join, origin } = testCommunity();

test('somebody with many requests doesn’t hold up others', async () => {
  const [busy, other] = await join(2);
  const ids = [await busy.publish(), await other.publish()];
  let answered = 0;
  const many = Array.from({ length: 90 }, async () => {
    await busy.get(`/works/${ids[0]}`);
    answered += 1;
  });
  await Promise.race(many);
  const before = answered;
  await other.get(`/works/${ids[1]}`);
  expect(answered - before).toBeLessThan(45);
  await Promise.all(many);
});

test('too many unfinished requests of one person are refused, until they are closed', async () => {
  const [member, other] = await join(2);
  const agent = new Agent();
  const headers = {
    'X-Device-Id': member.deviceId,
    Authorization: `Bearer ${member.tokens!.accessToken}`,
    'Content-Length': 2,
  };
  const begin = () => {
    const sent = request(`${origin()}/api/v1/users/profile`, { agent, method: 'POST', headers });
    sent.on('error', () => {}).write('{');
    return sent;
  };
  const unfinished: ClientRequest[] = Array.from({ length: 100 }, begin);
  const ask = () => {
    // The last question may have taken the place of one of them.
    unfinished.push(begin());
    return member.ask('/users/me');
  };
  await expect.poll(ask).toMatchObject({ code: 429, message: '请求过于频繁，请稍后再试' });
  expect(await other.ask('/users/me')).toMatchObject({ code: 0 });
  expect(await guest().ask('/community/works/feed')).toMatchObject({ code: 0 });
  for (const sent of unfinished) sent.destroy();
  await expect.poll(() => member.ask('/users/me')).toMatchObject({ code: 0 });
});
