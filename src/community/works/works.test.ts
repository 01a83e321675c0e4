import { expect, test } from 'vitest';
import { emptyUser, parseUser } from '../../data/user.ts';
import { parseWork, toWorkCard } from './works.ts';

const picture = {
  type: 2,
  imageUrl: ' https://pictures.example/block.png ',
  coverWidth: 720,
  coverHeight: 1280,
};

/** The smallest valid record. */
const sent = {
  id: 5,
  userId: 7,
  type: 1,
  title: '夜航',
  coverUrl: 'https://pictures.example/cover.png',
  createdAt: '2026-01-01T00:00:00Z',
  updatedAt: '2026-01-02T00:00:00Z',
};

test('missing fields get defaults, fields of the wrong type throw', () => {
  expect(parseWork({ ...sent, likeCount: 12.7, roles: null })).toMatchObject({
    likeCount: 12,
    visibility: 1,
    downloadWatermark: true,
    liked: false,
    roles: [],
    author: null,
  });
  for (const broken of [{ title: null }, { id: '5' }, { tags: ['夜'] }, { author: { nickname: '林' } }]) {
    expect(() => parseWork({ ...sent, ...broken })).toThrow();
  }
  expect(parseUser(JSON.parse(JSON.stringify(emptyUser)))).toEqual(emptyUser);
  expect(() => parseUser({ nickname: 5 })).toThrow();
});

test.each([
  ['the cover of the work', {}, { coverUrl: sent.coverUrl, coverWidth: 0 }],
  [
    'the first picture instead of a missing cover',
    { coverUrl: '', contentBlocks: [{ type: 1 }, picture] },
    { coverUrl: 'https://pictures.example/block.png', coverWidth: 720, coverHeight: 1280 },
  ],
  [
    'a size from the picture where half of it is missing',
    { coverWidth: 0, coverHeight: 900, contentBlocks: [picture] },
    { coverWidth: 720, coverHeight: 1280 },
  ],
  [
    'no cover from an address that is none',
    { coverUrl: 'javascript:alert(1)', resourceUrls: ['/a.png', 'ftp://a.example/b.png'] },
    { coverUrl: undefined },
  ],
  [
    'the first tag that has passed the review',
    {
      tags: [
        { name: '甲', auditStatus: 0 },
        { name: ' 乙 ', id: 3, auditStatus: 1, isTrending: true },
      ],
    },
    { tag: '乙', tagId: 3, isTrendingTag: true },
  ],
  [
    'a typed tag where the reviewed one has no name',
    { tags: [{ name: ' ', auditStatus: 1, isTrending: true }], hashtags: [' ', ' 丙 '] },
    { tag: '丙', isTrendingTag: false },
  ],
  ['a name for somebody without one', { author: { id: 7, nickname: '-' } }, { authorName: 'Zenvo创作者' }],
])('a card shows %s', (_, changes, card) => {
  expect(toWorkCard(parseWork({ ...sent, ...changes }))).toMatchObject(card);
});
