import { expect, test } from 'vitest';
import { AppEventBus } from '../../core/events.ts';
import { container, controllerProvider } from '../../core/state.ts';
import type { ApiResult, CursorPage } from '../../data/repository.ts';
import { userBlockChanged } from '../../data/user.ts';
import { WorkListController } from './workList.ts';
import { parseWork, workDeleted, type Work } from './works.ts';

test('deleted works and blocked authors disappear at once, and later pages don’t bring them back', async () => {
  const works = ['甲', '乙', '丙', '丁'].map((title, index) =>
    parseWork({ id: index, userId: index, type: 1, title, coverUrl: '', createdAt: '', updatedAt: '' }),
  );
  const answers: ((page: readonly Work[]) => void)[] = [];
  class Works extends WorkListController {
    protected override fetchWorks = () =>
      new Promise<ApiResult<CursorPage<Work>>>((resolve) =>
        answers.push((items) => resolve({ success: true, data: { items, nextCursor: 0, body: {} } })),
      );
  }
  const provider = controllerProvider('works', () => new Works({ tag: '测试', name: 'Works' }));
  const titles = () => container.read(provider).items.map(({ title }) => title);
  const answer = async (request: number, page: readonly Work[]) => {
    await expect.poll(() => answers.length).toBeGreaterThan(request);
    answers[request]!(page);
  };
  titles();
  await answer(0, works.slice(0, 3));
  await expect.poll(titles).toEqual(['甲', '乙', '丙']);
  AppEventBus.fire(workDeleted, 0);
  AppEventBus.fire(userBlockChanged, { userId: 1, blocked: true });
  await expect.poll(titles).toEqual(['丙']);
  await answer(1, works);
  await expect.poll(titles).toEqual(['丙', '丁']);
  AppEventBus.fire(userBlockChanged, { userId: 1, blocked: false });
  await answer(2, works);
  await expect.poll(titles).toEqual(['乙', '丙', '丁']);
});
