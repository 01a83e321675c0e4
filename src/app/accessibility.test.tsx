import { expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { signInNewPerson } from '../account/testPerson.ts';
import { publishTestWork } from '../community/works/testWork.ts';
import { connectNavigation, goToLocation, openLocation, RouterStartupGate } from '../core/navigation.ts';
import '../data/testService.ts';
import { CommentRepository } from '../features/work/comments/comments.ts';
import { AppScreen } from '../ui/AppScreen.tsx';
import '../ui/theme.css';
import { mayOpen, pageOf } from './routes.tsx';

const controls = ['button', 'link', 'textbox', 'tab', 'switch', 'slider', 'checkbox', 'radio', 'dialog'];

/** Controls that a screen reader can't name or reach. */
const faults = () => [
  ...controls.flatMap((role) => screen.getByRole(role, { name: /^$/ }).elements()),
  ...document.querySelectorAll(
    'button button, button a, a button, [aria-hidden="true"] button:not([inert] *)',
  ),
];

test('screen readers can name every control of the main pages', async () => {
  connectNavigation({ router: pageOf, mayOpen });
  RouterStartupGate.markReady();
  const me = await signInNewPerson();
  const work = await publishTestWork();
  await CommentRepository.createComment({
    workId: work,
    content: '想听听水声',
    requestId: crypto.randomUUID(),
  });
  await render(<AppScreen />);
  const places: readonly (readonly [location: string, content: string])[] = [
    ['/', '搜索'],
    ['/composition', '创建画布'],
    ['/message', '获赞'],
    ['/mine', '已发布'],
    [`/work-detail/${work}`, '想听听水声'],
    [`/user-profile/${me}`, '角色卡'],
    ['/search', '搜索'],
    ['/role-rank', '周榜'],
    ['/role/create', '角色简介'],
    ['/publish', '添加标签'],
    ['/feedback', '功能异常'],
    ['/user-info', '昵称'],
    ['/account-security', '手机号'],
    ['/invite', '共创任务'],
  ];
  for (const [location, content] of places) {
    goToLocation('/');
    if (location !== '/') void openLocation(location);
    await expect
      .poll(
        () =>
          screen
            .getByText(content)
            .or(screen.getByLabelText(content))
            .elements()
            .some((element) => element.checkVisibility({ visibilityProperty: true })),
        { message: location },
      )
      .toBe(true);
    expect(faults(), location).toEqual([]);
  }
});
