import { describe, expect, test } from 'vitest';
import { testCommunity, type Item, type Member } from '../../scripts/testCommunity.ts';
import { day } from '../times.ts';

const { join, guest, tabletOf, service } = testCommunity();

const lists = (author: Member) => [
  '/works/feed',
  '/works/latest-feed',
  '/works/follow-feed',
  `/users/${author.id}/works`,
];
const review = (workId: number, status: 0 | 1 | 2) => guest().call('/test/reviews', { workId, status });

describe('a work', () => {
  test('is returned as it was published', async () => {
    const [author, reader] = await join(2);
    const picture = await author.picture();
    const id = await author.publish({
      title: '雨中的猫',
      summary: '#猫 的一天',
      contentBlocks: [
        { type: 1, sort: 1, id: 7, text: '<b>不是标记</b>' },
        { type: 2, sort: 0, id: 8, imageUrl: picture },
      ],
      tags: [{ name: '#猫' }, { name: '#ＯＣ立绘' }, { name: 'oc立绘' }],
    });
    const { work, followed } = await reader.get(`/works/${id}`);
    expect(followed).toBe(false);
    expect(work).toMatchObject({
      title: '雨中的猫',
      coverUrl: picture,
      coverWidth: 60,
      coverHeight: 80,
      hashtags: ['猫', 'ＯＣ立绘'],
      contentBlocks: [
        { type: 2, imageUrl: picture },
        { type: 1, text: '<b>不是标记</b>' },
      ],
      author: { id: author.id },
      viewCount: 1,
    });
    const paragraph = { name: '井号后面没有空格的一整段话。'.repeat(9) };
    const other = await author.publish({ tags: [{ name: 'oc立绘' }, paragraph, { name: '猫' }] });
    expect((await reader.get(`/works/${other}`)).work).toMatchObject({ hashtags: ['ＯＣ立绘', '猫'] });
    await author.post(`/works/${other}/delete-own`);
    await expect
      .poll(async () => (await reader.get('/search?type=tag&keyword=OC')).tags)
      .toMatchObject([{ name: 'ＯＣ立绘', useCount: 1 }]);

    const contentBlocks = [{ type: 2, sort: 0, id: 1, imageUrl: picture }];
    await author.put(`/works/${id}`, await author.work({ title: '晴天的猫', tags: null, contentBlocks }));
    expect((await reader.get(`/works/${id}`)).work).toMatchObject({
      title: '晴天的猫',
      tags: [],
      viewCount: 2,
    });
  });

  test('has no control characters, and a page of long ones ends early', async () => {
    const [author] = await join(1);
    const picture = { type: 2, sort: 0, id: 1, imageUrl: await author.picture() };
    const longest = `\u0001${'长'.repeat(19_990)}\n\ud83d😀\b`;
    const contentBlocks = [picture, { type: 1, sort: 1, id: 2, text: longest }];
    const works: number[] = [];
    for (let count = 0; count < 10; count += 1) works.unshift(await author.publish({ contentBlocks }));
    const { work } = await author.get(`/works/${works[0]}`);
    expect(work).toMatchObject({ contentBlocks: [{}, { text: `${'长'.repeat(19_990)}\n😀` }] });
    for (const list of [`/users/${author.id}/works`, '/works/latest-feed']) {
      const [first, all] = [await author.ids(list, 1, 50), await author.ids(list, 2, 50)];
      expect(first.length).toBeLessThan(10);
      expect(all.slice(0, 10)).toEqual(works);
    }
  });

  test('is published once, even if the request is repeated', async () => {
    const [author] = await join(1);
    await author.work();
    const tries = await Promise.all([1, 2, 3].map(() => author.publish({ requestId: '1767100000000' })));
    expect(new Set(tries).size).toBe(1);
    expect(await author.ids(`/users/${author.id}/works`)).toEqual([tries[0]]);
    // Not even after it was deleted on another device.
    await author.post(`/works/${tries[0]}/delete-own`);
    const again = await author.work({ requestId: '1767100000000' });
    expect(await author.post('/works/publish', again)).toBe(404_200);
  });

  test.each([
    ['没有图片', { contentBlocks: [{ type: 1, sort: 0, id: 1, text: '只有文字' }] }, '请至少保留一张图片'],
    [
      '别处的图片',
      { contentBlocks: [{ type: 2, sort: 0, id: 1, imageUrl: 'https://example.com/uploads/a.png' }] },
      '图片未上传成功，请重新选择',
    ],
    ['没有标题', { title: '  ' }, '请求参数错误'],
    [
      '几段合起来太长的文字',
      { contentBlocks: [1, 2].map((id) => ({ type: 1, sort: id, id, text: '长'.repeat(10_001) })) },
      '请求参数错误',
    ],
  ])('is refused: %s', async (_, changes, message) => {
    const [author] = await join(1);
    const answer = await author.ask('/community/works/publish', await author.work(changes));
    expect(answer.message).toBe(message);
  });

  test('can be edited, pinned and deleted only by its author', async () => {
    const [author, other] = await join(2);
    const [first, second] = [await author.publish(), await author.publish()];
    const change = (member: Member) =>
      Promise.all([
        author.work().then((work) => member.put(`/works/${first}`, work)),
        member.post(`/works/${first}/pin`, { pinned: true }),
      ]);
    expect(await change(other)).toEqual([404, 404]);
    expect(await other.post(`/works/${first}/delete-own`)).toBe(404);
    // For strangers, a private work looks like a missing one.
    const hidden = await author.publish({ visibility: 2 });
    const answers = [hidden, 999_999].map((id) => other.post(`/works/${id}/delete-own`));
    expect(await Promise.all(answers)).toEqual([{ success: true }, { success: true }]);
    expect(await author.get(`/works/${hidden}`)).toMatchObject({ work: { id: hidden } });
    await author.post(`/works/${hidden}/delete-own`);
    // Nobody can publish somebody else's pictures.
    expect(await author.put(`/works/${first}`, await other.work())).toBe(404_100);
    expect(await change(author)).toEqual([{ id: first }, { pinned: true }]);
    expect(await other.ids(`/users/${author.id}/works`, 2, 1)).toEqual([first, second]);

    // The second time, as after a lost answer.
    for (let times = 0; times < 2; times += 1) {
      expect(await author.post(`/works/${first}/delete-own`)).toEqual({ success: true });
    }
    expect(await other.get(`/works/${first}`)).toBe(404);
    expect(await other.ids(`/users/${author.id}/works`)).toEqual([second]);
  });

  test('is visible only to its author while it is private, under review or rejected', async () => {
    const [author, reader] = await join(2);
    await reader.post('/users/follow', { targetUserId: author.id });
    const hidden = [await author.publish({ visibility: 2 }), await author.publish(), await author.publish()];
    await reader.post('/interactions/like', { targetId: hidden[1], targetType: 1 });
    await review(hidden[1]!, 0);
    await review(hidden[2]!, 2);
    for (const list of lists(author)) {
      expect(await reader.ids(list), list).not.toEqual(expect.arrayContaining([expect.toBeOneOf(hidden)]));
    }
    expect(await reader.ids(`/users/${reader.id}/likes`)).toEqual([]);
    for (const id of hidden) {
      for (const member of [reader, guest()]) expect(await member.get(`/works/${id}`)).toBe(404);
      expect(await reader.post('/interactions/collect', { targetId: id })).toBe(404);
      expect(await author.get(`/works/${id}`)).toMatchObject({ work: { id } });
    }
    expect(await author.ids(`/users/${author.id}/works`)).toEqual(hidden.toReversed());
    // The latest feed shows authors the state of the review.
    expect((await author.ids('/works/latest-feed')).slice(0, 2)).toEqual(hidden.slice(1).toReversed());
  });
});

test('blocking hides two people and their works from each other', async () => {
  const [one, other] = await join(2);
  const workOf = new Map([
    [one, await one.publish()],
    [other, await other.publish()],
  ]);
  const pairs = [
    [one, other],
    [other, one],
  ] as const;
  for (const [reader, author] of pairs) {
    await reader.post('/users/follow', { targetUserId: author.id });
    await reader.post('/interactions/like', { targetId: workOf.get(author), targetType: 1 });
  }
  // An expired restriction changes nothing.
  service().store.run(
    "update users set status = 'BANNED', banned_until = '2026-01-01' where id = ?",
    other.id,
  );
  expect(await one.post('/blacklist/add', { targetUserId: other.id })).toEqual({ success: true });
  for (const [reader, author] of pairs) {
    const work = workOf.get(author)!;
    for (const list of [...lists(author), `/users/${reader.id}/likes`]) {
      expect(await reader.ids(list), list).not.toContain(work);
    }
    expect(await reader.get(`/works/${work}`)).toBe(404);
    expect(await reader.post('/interactions/like', { targetId: work, targetType: 1 })).toBe(404);
    expect(await reader.post('/users/follow', { targetUserId: author.id })).toBe(404);
    expect(await reader.ids(`/users/${author.id}/followers`)).toEqual([]);
  }
  expect(service().users.find(one.id)).toMatchObject({ following_count: 0, follower_count: 0 });
  expect((await one.get('/blacklist/list')).list).toMatchObject([{ id: other.id }]);
  expect(await other.get(`/blacklist/relation?targetUserId=${one.id}`)).toEqual({
    iBlockedHim: false,
    heBlockedMe: true,
  });

  await one.post('/blacklist/remove', { targetUserId: other.id });
  expect(await other.get(`/works/${workOf.get(one)}`)).toMatchObject({ liked: true, followed: false });
});

test('each request toggles a like or a collection', async () => {
  const [author, reader] = await join(2);
  const tablet = await tabletOf(reader);
  const id = await author.publish({ tags: [{ name: '计数' }] });
  const like = (member: Member) => member.post('/interactions/like', { targetId: id, targetType: 1 });
  // From two devices at once, the second request removes the like, and its answer says so.
  const answers = await Promise.all([like(reader), like(tablet)]);
  expect(answers).toEqual(
    expect.arrayContaining([
      { active: true, count: 1 },
      { active: false, count: 0 },
    ]),
  );
  await like(reader);
  expect(await reader.post('/interactions/collect', { targetId: id })).toEqual({
    active: true,
    count: 1,
  });
  expect(await reader.get(`/works/${id}`)).toMatchObject({
    liked: true,
    collected: true,
    work: { likeCount: 1, collectCount: 1, liked: true },
  });
  expect(await author.get(`/works/${id}`)).toMatchObject({ liked: false, work: { likeCount: 1 } });
  expect(await reader.ids(`/users/${reader.id}/collects`)).toEqual([id]);
  expect(await author.get(`/users/${reader.id}/collects`)).toBe(403);

  const { tags } = (await reader.get(`/works/${id}`)).work as { tags: Item[] };
  expect(await reader.get(`/works/feed?tagId=${tags[0]!.id}&sort=0`)).toMatchObject({
    items: [{ id }],
    tagViewCount: 2,
    tagInteractionCount: 2,
  });
  await service().users.end(reader.id);
  expect(await author.get(`/works/${id}`)).toMatchObject({ work: { likeCount: 0, collectCount: 0 } });
});

describe('a feed', () => {
  test('contains every work once, even if others are published between two pages', async () => {
    const [reader, ...authors] = await join(4);
    const published: number[] = [];
    for (let round = 0; round < 3; round += 1) {
      for (const author of authors) {
        if (round === 0) await reader.post('/users/follow', { targetUserId: author.id });
        published.push(await author.publish({ tags: [{ name: '翻页' }] }));
      }
    }
    const { tags } = (await reader.get(`/works/${published[0]}`)).work as { tags: Item[] };
    for (const list of [
      '/works/latest-feed',
      '/works/follow-feed',
      `/works/feed?tagId=${tags[0]!.id}&sort=1`,
    ]) {
      const all = await reader.ids(list, 100, 2);
      expect(all.slice(0, 9), list).toEqual(published.toReversed());
      expect(new Set(all).size).toBe(all.length);
    }
    const recommended = await reader.ids('/works/feed', 100, 2);
    expect(new Set(recommended).size).toBe(recommended.length);
    expect(recommended).toEqual(expect.arrayContaining(published));

    await authors[0]!.publish();
    expect(await reader.ids(`/users/${reader.id}/following/updated`, 9, 1)).toEqual(
      [authors[0]!, authors[2]!, authors[1]!].map(({ id }) => id),
    );
  });

  test('recommends popular works of many authors, and ranks those already seen lower', async () => {
    const [busy, calm, reader] = await join(3);
    const flood = [await busy.publish(), await busy.publish(), await busy.publish()];
    const single = await calm.publish();
    const order = async (wanted: readonly number[]) =>
      (await reader.ids('/works/feed', 100)).filter((id) => wanted.includes(id));
    expect(await order([...flood, single])).toEqual([single, ...flood]);
    await calm.post('/interactions/like', { targetId: flood[1], targetType: 1 });
    expect(await order([...flood, single])).toEqual([flood[1], single, flood[0], flood[2]]);

    // Works seen while scrolling don't appear again further down. After a reload they rank below those of weeks ago.
    const first = await reader.get('/works/feed?limit=1');
    const [seen] = first.items as Item[];
    const event = { eventId: 'a', eventType: 'IMPRESSION', workId: seen!.id };
    expect(await reader.post('/recommend/events', { events: [event] })).toMatchObject({ accepted: 1 });
    const rest = await reader.ids(`/works/feed?cursor=${Number(first.nextCursor)}`, 1, 50);
    expect(rest).not.toContain(seen!.id);
    expect(rest).toContain(single);
    const sql = 'update works set published_at = published_at - ? where id = ?';
    service().store.run(sql, 14 * day, single);
    const again = await reader.ids('/works/feed', 100);
    expect(again.at(-1)).toBe(seen!.id);
    expect(new Set(again).size).toBe(again.length);
  });
});
