import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { urlPathExtension } from './files.ts';
import { extractItemsList, parseIntLenient, toByteList } from './json.ts';
import {
  formatByteSize,
  formatCompactCount,
  formatCount,
  formatCountWan,
  formatRelativeTime,
  parseDateTime,
} from './format.ts';
import { rgbFromColor } from './color.ts';

test.each([
  [
    formatCount,
    { 9999: '9999', 10000: '1万', 12000: '1.2万', 99999999: '10000万', 100000000: '1亿', 150000000: '1.5亿' },
  ],
  [formatCompactCount, { 999: '999', 1234: '1.2k', 10000: '1.0万', 123456: '12.3万' }],
  [formatCountWan, { 9999: '9999', 10000: '1.00万', 12345: '1.23万' }],
  [formatByteSize, { 0: '0B', 1023: '1023B', 1024: '1.0KB', 1073741823: '1024.0MB', 1073741824: '1.0GB' }],
])('counts and sizes: %o', (format, cases) => {
  for (const [count, text] of Object.entries(cases)) expect(format(Number(count))).toBe(text);
});

describe('times', () => {
  const now = new Date(2026, 2, 31, 12, 0, 0);
  beforeEach(() => vi.useFakeTimers({ now }));
  afterEach(() => vi.useRealTimers());

  const minute = 60_000;
  const day = 24 * 60 * minute;
  test.each([
    [-minute, '刚刚'],
    [minute - 1, '刚刚'],
    [59 * minute, '59分钟前'],
    [23 * 60 * minute, '23小时前'],
    [29 * day, '29天前'],
    [30 * day, '03-01'],
    [100 * day, '2025-12-21'],
  ])('%i ms ago is %s', (age, text) => {
    expect(formatRelativeTime(new Date(now.getTime() - age).toISOString())).toBe(text);
  });

  test('dates without a time or zone are local; other text stays unchanged', () => {
    expect(parseDateTime('2026-03-01')).toEqual(new Date(2026, 2, 1));
    expect(parseDateTime('2026-03-01 08:30:00')).toEqual(new Date(2026, 2, 1, 8, 30));
    expect(parseDateTime('2026-13-01')).toBeUndefined();
    expect(formatRelativeTime('昨天')).toBe('昨天');
  });
});

test('values of the wrong type are ignored', () => {
  expect([' 12 ', '+3', 4.7, '5a', '', null, Number.NaN].map(parseIntLenient)).toEqual([
    12,
    3,
    4,
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
  expect(extractItemsList({ items: { 0: {} } })).toEqual([]);
  expect(extractItemsList({ data: { items: [{ id: 1 }] } })).toEqual([{ id: 1 }]);
  expect(toByteList([1, 2.9, 257])).toEqual(Uint8Array.of(1, 2, 1));
  expect(toByteList([1, 'x'])).toBeUndefined();
  expect(rgbFromColor(0xff72b3ff)).toEqual([0x72, 0xb3, 0xff]);
});

test.each([
  ['https://host.cn/a.b/pic.PNG?x=1.gif', '.png'],
  ['/documents/photo.heic', '.heic'],
  ['https://host.cn/v1.2/picture', ''],
])('the extension of %s', (url, ending) => {
  expect(urlPathExtension(url)).toBe(ending);
});
