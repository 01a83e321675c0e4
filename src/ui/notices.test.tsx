import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { runTask } from '../core/task.ts';
import './theme.css';
import {
  NoticeSlot,
  showFailure,
  showFavoriteSuccessNotice,
  showOverlayNotice,
  showOverlayToast,
} from './notices.tsx';

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => vi.useRealTimers());

test('only one notice shows at a time, and an older one never hides a newer one', async () => {
  await render(<NoticeSlot />);
  const slot = screen.getByRole('status');
  showOverlayToast('第一条');
  await expect.element(slot).toHaveTextContent('第一条');
  vi.advanceTimersByTime(1900);
  showOverlayNotice('第二条');
  await expect.element(slot).toHaveTextContent(/^第二条$/);
  vi.advanceTimersByTime(2499);
  await expect.element(slot).toHaveTextContent('第二条');
  // Replaced while it disappears.
  vi.advanceTimersByTime(100);
  showOverlayToast('第三条');
  vi.advanceTimersByTime(1999);
  await expect.element(slot).toHaveTextContent(/^第三条$/);
  vi.advanceTimersByTime(201);
  await expect.element(slot).toBeEmptyDOMElement();
});

test('a notice appears in the middle, unless it would cover a field; the one for a collected work at the bottom', async () => {
  const field = (top: string) => <input aria-label={top} style={{ position: 'fixed', top, height: 40 }} />;
  await render(
    <>
      {field('0px')}
      {field('50vh')}
      <NoticeSlot />
    </>,
  );
  const boxOf = async (text: string) => {
    await expect.element(screen.getByText(text)).toBeVisible();
    const notice = screen.getByRole('status').element().firstElementChild as HTMLElement;
    await Promise.all(notice.getAnimations().map(({ finished }) => finished));
    return notice.getBoundingClientRect();
  };
  showOverlayToast('请填写标题');
  const toast = await boxOf('请填写标题');
  expect(toast.left).toBeCloseTo(innerWidth - toast.right, 0);
  expect(toast.bottom).toBeCloseTo(innerHeight / 2 - 12, -1);
  showFavoriteSuccessNotice();
  const pill = await boxOf('收藏成功');
  expect([pill.left, pill.right, pill.bottom]).toEqual([12, innerWidth - 12, innerHeight - 80]);
});

test.each([
  ['await new Uint8Array(2 ** 60)', '复制失败: 请稍后重试', undefined],
  ["throw new Problem('该画布已被删除', { code: 404 })", '复制失败: 该画布已被删除', 404],
])(
  'only a problem tells the user why something failed, also from a worker: %s',
  async (work, text, errorCode) => {
    const [task, problem] = ['../core/task.ts', '../core/problem.ts'].map(
      (file) => new URL(file, import.meta.url),
    );
    const code = `
    import { answerTask } from '${task}';
    import { Problem } from '${problem}';
    answerTask(async () => { ${work}; });`;
    const address = URL.createObjectURL(new Blob([code], { type: 'text/javascript' }));
    await render(<NoticeSlot />);
    const error = await runTask(new Worker(address, { type: 'module' }), 0).catch(
      (reason: unknown) => reason,
    );
    expect(error).toHaveProperty('code', errorCode);
    showFailure('复制失败', error);
    await expect.element(screen.getByRole('status')).toHaveTextContent(text);
  },
);
