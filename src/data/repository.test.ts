import { expect, test } from 'vitest';
import type { JsonMap } from '../core/json.ts';
import { parsePage } from './repository.ts';
import { addressOf } from './server.ts';

const items = [{ id: 1 }];
const parseId = ({ id }: JsonMap) => id;

test.each([
  ['a number as the cursor', { items, nextCursor: 5 }, { items: [1], nextCursor: 5 }],
  [
    'a string as the cursor',
    { items, nextCursorToken: 'abc', nextCursor: 5 },
    { items: [1], nextCursor: 'abc' },
  ],
  ['no items', { items: null }, { items: [], nextCursor: 0 }],
  ['no data', null, { items: [], nextCursor: 0 }],
])('a page with %s is read', (_, data, page) => {
  expect(parsePage(data, parseId)).toMatchObject(page);
});

test.each([[items], [{ items: {} }], [{ items: [5] }], [{ items, nextCursor: {} }]])(
  'a malformed page isn’t read as an empty one: %j',
  (data) => {
    expect(() => parsePage(data, parseId)).toThrow();
  },
);

test.each([
  [' http://192.168.0.5:8888/ ', { address: 'http://192.168.0.5:8888' }],
  ['https://api.example//', { address: 'https://api.example/' }],
  ['  ', { error: '启用自定义服务器时，API 地址不能为空' }],
  ['ftp://api.example', { error: '请输入有效的 URL（以 http:// 或 https:// 开头）' }],
  ['api.example:80', { error: '请输入有效的 URL（以 http:// 或 https:// 开头）' }],
])('"%s" typed as the custom server', (typed, result) => {
  expect(addressOf('custom', typed)).toEqual(result);
  expect(addressOf('production', typed)).toHaveProperty('address');
});
