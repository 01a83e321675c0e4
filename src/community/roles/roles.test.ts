import { expect, test } from 'vitest';
import { readRankEntries } from './roleRank.ts';
import { coverUrlOf, parseRole, readLikedRoles } from './roles.ts';

test('the cover is the first picture, else the three-view picture, else a film’s cover', () => {
  const film = { mediaType: 'video', sortOrder: 0, url: 'film.mp4', coverUrl: 'film.jpg' };
  const views = { mediaType: 'three_view', sortOrder: 1, url: 'views.jpg' };
  const pictures = [
    { mediaType: 'image', sortOrder: 3, url: 'second.jpg' },
    { mediaType: 'image', sortOrder: 2, url: 'first.jpg' },
  ];
  const cover = (role: object) => coverUrlOf(parseRole({ roleId: '1', ...role }));
  expect(cover({ media: [film, views, ...pictures], threeView: views })).toBe('first.jpg');
  expect(cover({ media: [film], threeView: views })).toBe('views.jpg');
  expect(cover({ media: [film] })).toBe('film.jpg');
  expect(cover({ media: null })).toBe('');
});

test('one invalid entry doesn’t hide the other liked roles', () => {
  const page = readLikedRoles({ roles: [null, '橘子', { roleId: '7', stats: null }] });
  expect(page).toMatchObject({ items: [{ roleId: '7', liked: true, likeCount: 0 }], nextCursor: 0 });
  expect(readLikedRoles({ roles: '橘子' }).items).toEqual([]);
});

test.each([
  { role: { roleId: 7, name: ' 橘子 ', avatarUrl: 'a', stats: { heatScore: 9 } }, rank: '3' },
  { role_id: '7', roleName: '橘子', roleAvatar: { objectKey: 'a' }, ranking: 3, heat: 9.8 },
  { id: '7', name: '橘子', media: [{ source: ' ' }, 'a'], position: 3, value: '9' },
  { id: 7, name: '橘子', media: [{ mediaType: 'video', url: 'film.mp4', coverUrl: 'a' }], rank: 3, heat: 9 },
])('a rank is read from each of its formats: %o', (item) => {
  const entry = { roleId: '7', name: '橘子', avatarUrl: 'a', rank: 3, heat: 9 };
  expect(readRankEntries([{ name: '没有编号' }, null, item, item])).toMatchObject([entry]);
});
