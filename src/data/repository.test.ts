import { expect, test } from 'vitest';
import type { JsonMap } from '../core/json.ts';
import { parsePage } from './repository.ts';
import { addressOf } from './server.ts';

const items = [{ id: 1 }];
const parseId = ({ id }: JsonMap) => id;

test.each([
  ['a number', { items, nextCursor: 5 }, { items: [1], nextCursor: 5 }],
  ['a text', { items, nextCursorToken: 'abc', nextCursor: 5 }, { items: [1], nextCursor: 'abc' }],
  ['nothing, at its end', { items: null }, { items: [], nextCursor: 0 }],
  ['nothing, for there is no list', null, { items: [], nextCursor: 0 }],
])('a list goes on with %s', (_, data, page) => {
  expect(parsePage(data, parseId)).toMatchObject(page);
});

test.each([[items], [{ items: {} }], [{ items: [5] }], [{ items, nextCursor: {} }]])(
  'a malformed page is no empty one: %j',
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
])('a developer types "%s" as the server', (typed, result) => {
  expect(addressOf('custom', typed)).toEqual(result);
  expect(addressOf('production', typed)).toHaveProperty('address');
});
