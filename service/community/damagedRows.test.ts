import { expect, test, vi } from 'vitest';
import { testCommunity, type Item } from '../../scripts/testCommunity.ts';

const community = testCommunity();

test('a damaged row is missing from its lists, and costs nothing else', async () => {
  const errors = vi.spyOn(console, 'error').mockReturnValue();
  const [author, reader] = await community.join(2);
  const works = [await author.publish(), await author.publish()] as const;
  const roles = [await author.createRole(), await author.createRole()] as const;
  const comment = async (parentId?: number) =>
    (await reader.post('/comments', { workId: works[0], content: '好看', parentId })).id as number;
  const comments = [await comment(), await comment()] as const;
  const replies = [await comment(comments[0]), await comment(comments[0])] as const;

  await reader.post(`/roles/${roles[1]}/like`, { liked: true });

  const { store } = community.service();
  for (const [table, column, id] of [
    ['works', 'blocks', works[1]],
    ['roles', 'media', roles[1]],
    ['comments', 'images', comments[1]],
    ['comments', 'images', replies[0]],
  ] as const) {
    store.run(`update ${table} set ${column} = '[{' where id = ?`, id);
  }

  for (let count = 0; count < 3; count += 1) {
    expect(await reader.ids('/works/latest-feed')).toEqual([works[0]]);
  }
  expect(errors).toHaveBeenCalledTimes(1);
  // A page that is empty for this reason still leads to the next one.
  expect(await reader.ids('/works/latest-feed', 2, 1)).toEqual([works[0]]);
  expect(await reader.call(`/community/works/${works[1]}`)).toBe(404);
  expect(await reader.ids(`/comments?workId=${works[0]}`)).toEqual([comments[0]]);
  expect(await reader.ids(`/comments?workId=${works[0]}&parentId=${comments[0]}`)).toEqual([replies[1]]);
  const news = (await author.get('/notifications?type=3')).items as readonly Item[];
  expect(news.map((item) => item.relatedCommentId)).toEqual([replies[1], comments[0]]);
  expect((await author.get('/notifications?type=1')).items).toHaveLength(1);
  const { items } = await reader.get(`/users/${author.id}/roles`);
  expect(items).toMatchObject([{ roleId: roles[0] }]);
  // The newest work is indexed first, and this one is damaged.
  await vi.waitFor(() => expect(store.get('select 1 from works_to_index')).toBeUndefined());
  errors.mockRestore();
});
