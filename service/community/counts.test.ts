import { expect, test } from 'vitest';
import { testCommunity, type Member } from '../../scripts/testCommunity.ts';

const { join, service } = testCommunity();

/** Counters that differ from the rows they count, and rows that refer to deleted ones. */
const faults: Readonly<Record<string, string>> = {
  likes: `select id from works where like_count <> (select count(*) from work_likes where work_id = works.id)`,
  collections: `select id from works where collect_count <> (select count(*) from collects where work_id = works.id)`,
  comments: `select id from works
    where comment_count <> (select count(*) from comments where work_id = works.id and not is_deleted)`,
  commenters: `select id from works where commenter_count <>
    (select count(distinct user_id) from comments where work_id = works.id and not is_deleted)`,
  replies: `select id from comments parent where reply_count <>
    (select count(*) from comments where parent_id = parent.id and not is_deleted)`,
  'likes of comments': `select id from comments
    where like_count <> (select count(*) from comment_likes where comment_id = comments.id)`,
  follows: `select id from users where status = 'active' and
    (following_count <> (select count(*) from follows where follower_id = users.id)
      or follower_count <> (select count(*) from follows where followed_id = users.id))`,
  tags: `select id from tags where (work_count, view_count, interaction_count) <> (
    select count(*), coalesce(sum(works.view_count), 0), coalesce(sum(like_count + collect_count + comment_count), 0)
    from work_tags join works on works.id = work_id where tag_id = tags.id and is_open = 1)`,
  'people behind tags': `select id from tags where (author_count, interest) <> (
    select count(*), coalesce(sum(best), 0) from (
      select max(1 + like_count + collect_count + commenter_count) as best
      from work_tags join works on works.id = work_id where tag_id = tags.id and is_open = 1 group by works.user_id))`,
  'heat of roles': `select role_id from role_heat where (heat, weight) <> (
    select 3 * count(*), 3 * count(distinct works.user_id) from work_roles join works on works.id = work_id
    where role_id = role_heat.role_id and is_open = 1)`,
  'orders within tags': `select works.id from work_tags join works on works.id = work_id
    where (work_tags.heat, work_tags.fresh, work_tags.interest) <> (works.heat, works.fresh, works.interest)`,
  'deleted comments without replies': 'select id from comments where is_deleted and reply_count = 0',
  'lost comments': 'select id from comments where work_id not in (select id from works)',
  notifications: `select id from notifications where type in (1, 2) and target_type = 1 and not exists (
      select 1 from work_likes where work_id = target_id and work_likes.user_id = actor_id union all
      select 1 from collects where work_id = target_id and collects.user_id = actor_id)
    or type in (3, 4) and comment_id not in (select id from comments where not is_deleted)
    or type = 5 and not exists (
      select 1 from follows where follower_id = actor_id and followed_id = notifications.user_id)`,
  'words of deleted works': 'select rowid as id from works_search where rowid not in (select id from works)',
};

test('counts, sort keys and notifications stay right through random actions', async () => {
  const people = await join(5);
  const roles = await Promise.all(people.slice(3).map((who) => who.createRole()));
  // A fixed seed, so that failures can be repeated.
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const any = <Item>(items: readonly Item[]) => items[random(items.length)]!;
  const { store, users } = service();
  const idsIn = (table: string) =>
    store.all<{ readonly id: number }>(`select id from ${table} order by id`).map(({ id }) => id);
  const anyOf = (table: string) => any(idsIn(table)) ?? 0;

  const acts: readonly ((who: Member) => Promise<unknown>)[] = [
    (who) =>
      who.publish({
        tags: [{ name: any(['猫', '狗', '鱼']) }, { name: '日常' }],
        roleIds: [any(roles)],
        visibility: any([1, 1, 2]),
      }),
    (who) => who.get(`/works/${anyOf('works')}`),
    (who) => who.post('/interactions/like', { targetId: anyOf('works'), targetType: 1 }),
    (who) => who.post('/interactions/like', { targetId: anyOf('works'), targetType: 1 }),
    (who) => who.post('/interactions/collect', { targetId: anyOf('works') }),
    (who) => who.post('/interactions/like', { targetId: anyOf('comments'), targetType: 2 }),
    (who) => who.post('/comments', { workId: anyOf('works'), content: '好看' }),
    (who) => {
      const [comment] = store.all<{ readonly id: number; readonly work_id: number }>(
        'select id, work_id from comments where id = ?',
        anyOf('comments'),
      );
      const { id = 0, work_id: workId = 0 } = comment ?? {};
      return who.post('/comments', { workId, content: '同感', parentId: id, replyToCommentId: id });
    },
    (who) => who.post(`/comments/${anyOf('comments')}/delete`),
    (who) => who.post('/users/follow', { targetUserId: any(people).id }),
    async (who) => {
      const changes = { tags: [{ name: '鱼' }], visibility: any([1, 2]), roleIds: any([[], roles]) };
      return who.put(`/works/${anyOf('works')}`, await who.work(changes));
    },
    (who) => (random(4) === 0 ? who.post(`/works/${anyOf('works')}/delete-own`) : Promise.resolve()),
    (who) =>
      random(9) === 0 ? who.post('/blacklist/add', { targetUserId: any(people).id }) : Promise.resolve(),
  ];
  for (let count = 0; count < 400; count += 1) await any(acts)(any(people));
  expect(idsIn('comments').length).toBeGreaterThan(5);

  const check = async () => {
    await expect
      .poll(() => store.get('select 1 from works where user_id = 0'), { timeout: 10_000 })
      .toBeUndefined();
    for (const [what, sql] of Object.entries(faults)) expect(store.all(sql), what).toEqual([]);
  };
  await check();
  await users.end(people[0]!.id);
  await users.end(people[1]!.id);
  await check();
});
