import { expect, test } from 'vitest';
import { authLogTable } from './AuthLogsPage.tsx';

test('pipes and line breaks in entries don’t break the copied table', () => {
  const table = authLogTable(
    [
      { timestamp: '2026-03-07T09:30:00.120', action: 'LOGOUT_START', detail: 'a|b\nc' },
      { timestamp: 'soon', action: '', detail: '' },
    ],
    new Date(2026, 2, 7, 9, 31),
  );
  expect(table.split('\n')).toEqual([
    '# 退登日志监控记录',
    '导出时间: 2026-03-07 09:31:00',
    '',
    '| 时间戳 (Local) | 动作类型 | 详细上下文 |',
    '| --- | --- | --- |',
    '| 2026-03-07 09:30:00.120 | LOGOUT_START | a\\|b c |',
    '| 未知时间 | UNKNOWN |  |',
    '',
  ]);
});
