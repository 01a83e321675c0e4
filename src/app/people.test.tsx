import { beforeEach, expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { connectBrowserHost } from '../../host/browser.ts';
import { TestDevice } from '../../scripts/testDevice.ts';
import { saveProfile } from '../account/saveProfile.ts';
import { signInByPhone } from '../account/testPerson.ts';
import { authControllerProvider, currentUserIdProvider } from '../account/session/authController.ts';
import { openUserProfile, openWorkDetail } from '../community/pageLinks.ts';
import { publishTestWork } from '../community/works/testWork.ts';
import {
  connectNavigation,
  goToLocation,
  pages,
  popOrGoHome,
  RouterStartupGate,
} from '../core/navigation.ts';
import { container } from '../core/state.ts';
import { dataOf } from '../data/repository.ts';
import { apiBaseUrl } from '../data/server.ts';
import '../data/testService.ts';
import { CommentRepository } from '../features/work/comments/comments.ts';
import { AppPushOverlayHost } from '../features/push/PushHost.tsx';
import { AppScreen } from '../ui/AppScreen.tsx';
import '../ui/theme.css';
import { mayOpen, pageOf } from './routes.tsx';

const button = (name: string | RegExp) => screen.getByRole('button', { name, exact: true });

/** Another user, on another device. */
let other: TestDevice;
let otherId: number;

connectBrowserHost();

beforeEach(async () => {
  connectNavigation({ router: pageOf, mayOpen });
  RouterStartupGate.markReady();
  await signInByPhone();
  other = new TestDevice(apiBaseUrl());
  otherId = (await other.signIn()).id;
});

test('notifications arrive at once, and count as unread until they are opened', async () => {
  const me = container.read(currentUserIdProvider)!;
  const workId = await publishTestWork();
  goToLocation('/message');
  await render(
    <AppScreen>
      <AppPushOverlayHost />
    </AppScreen>,
  );
  await expect.element(button('获赞')).toBeVisible();
  await other.call('/community/interactions/like', { targetId: workId, targetType: 1 });
  await other.call('/community/comments', { workId, content: '想听听水声' });
  await other.call('/community/users/follow', { targetUserId: me });
  await expect.element(button('消息，3条未读')).toBeVisible();

  await button(/评论$/).click();
  await expect.element(screen.getByText('想听听水声')).toBeVisible();
  popOrGoHome();
  await expect.element(button('消息，2条未读')).toBeVisible();

  await button(/关注$/).click();
  await button(/^回关/).click();
  await expect.element(button(/^互相关注/)).toBeVisible();
  expect(await other.call('/users/me')).toMatchObject({ followerCount: 1, followingCount: 1 });
});

test('a new nickname shows on every card, also in lists that were loaded before', async () => {
  await publishTestWork();
  goToLocation('/mine');
  await render(<AppScreen />);
  const card = screen.getByRole('article');
  const before = container.read(authControllerProvider).value!.user!.nickname;
  await expect.element(card).toHaveTextContent(before);
  await saveProfile({ nickname: '青石板' }, '');
  await expect.element(card).toHaveTextContent('青石板');
});

test('authors can pin and delete their works on their own profile', async () => {
  const old = String(await publishTestWork('旧画'));
  await publishTestWork('新画');
  goToLocation('/mine');
  await render(<AppScreen />);
  const act = async (title: string, action: string) => {
    await screen.getByRole('heading', { name: title }).click({ button: 'right' });
    await screen.getByRole('menuitem', { name: action, exact: true }).click();
  };
  const titles = () =>
    screen
      .getByRole('heading', { level: 3 })
      .elements()
      .map((title) => title.textContent);
  await expect.poll(titles).toEqual(['新画', '旧画']);
  await act('旧画', '置顶');
  await expect.poll(titles).toEqual(['旧画', '新画']);
  await act('旧画', '取消置顶');
  await expect.poll(titles).toEqual(['新画', '旧画']);
  await act('新画', '删除');
  await button('删除').click();
  await expect.poll(titles).toEqual(['旧画']);

  // All pages of a deleted work close. A notification may have opened a second one.
  void openWorkDetail(old);
  void openWorkDetail(old);
  await button('分享').last().click();
  await button('删除').click();
  await button('删除').click();
  await expect.poll(titles).toEqual([]);
  await expect.poll(() => pages.entries.length).toBe(1);
});

test('blocking a user unfollows them, and hides their content until they are unblocked', async () => {
  goToLocation('/');
  await render(<AppScreen />);
  const workId = await publishTestWork();
  const own = dataOf(await CommentRepository.createComment({ workId, content: '一起看', requestId: 'a' }));
  await other.call('/community/comments', { workId, content: '看过了' });
  await other.call('/community/comments', { workId, content: '好的', parentId: own });
  void openWorkDetail(String(workId));
  const theirs = screen.getByText(/看过了|好的/);
  await expect.poll(() => theirs.elements().length).toBe(2);
  void openUserProfile(otherId);
  await button(/^关注，/).click();
  await expect.element(button(/^1 ?粉丝/)).toBeVisible();
  await button('分享').click();
  await button('拉黑').click();
  await button('拉黑').click();
  await expect.element(screen.getByText('你已将对方拉黑，无法查看其发布的内容')).toBeVisible();
  await expect.element(button(/^0 ?粉丝/)).toBeVisible();
  expect(theirs.elements()).toEqual([]);
  await button('解除拉黑').last().click();
  await button('解除拉黑').last().click();
  await expect.element(button(/^关注，/)).toBeVisible();
  expect(pages.entries.length).toBe(3);
});

test('the comment that is being answered stays visible above the keyboard', async () => {
  const workId = await publishTestWork();
  for (const content of '一二三四五六七') await other.call('/community/comments', { workId, content });
  goToLocation('/');
  await render(<AppScreen />);
  void openWorkDetail(String(workId));
  await button('回复').last().click();
  const field = screen.getByPlaceholder(/^回复 @/);
  await expect.element(field).toHaveFocus();
  await screen.viewport(414, 480);
  const bottomOf = () => button('回复').last().element().getBoundingClientRect().bottom;
  await expect.poll(() => bottomOf() < field.element().getBoundingClientRect().top).toBe(true);
  await screen.viewport(414, 896);
});
