import type { ReactElement } from 'react';
import { expect, test } from 'vitest';
import { connectNavigation, pages, RouterStartupGate } from '../core/navigation.ts';
import { pageNames } from '../core/pageViews.ts';
import { settings } from '../core/settings.ts';
import { parsePushEnvelope } from '../features/push/envelope.ts';
import { openPushTarget } from '../features/push/targets.ts';
import { NoSuchPage } from './NoSuchPage.tsx';
import { mayOpen, pageOf, routes } from './routes.tsx';

const propsOf = (location: string, { content } = pageOf(location)) => {
  const { props, type } = content as ReactElement<{ children: ReactElement }>;
  return type === NoSuchPage ? 'nowhere' : props.children.props;
};

test.each([
  ['/publish?draft-id=12', { draftId: '12', workId: undefined, items: undefined }],
  ['/publish?draft-id=x', { draftId: undefined, workId: undefined, items: undefined }],
  ['/report?target-id=5&target-type=work', { targetId: '5', targetType: 'work' }],
  ['/report?target-id=5', 'nowhere'],
  ['/search', { keyword: undefined }],
  ['/login', { showBack: true }],
  ['/login?show-back=false', { showBack: false }],
  ['/login?show-back=1', 'nowhere'],
  ['/follows?user-id=3&initial-tab=7', { userId: '3', initialTab: 1 }],
  ['/follows?user-id=3&initial-tab=x', 'nowhere'],
  [
    '/work-detail/8?highlight-comment-id=2',
    { id: '8', highlightCommentId: 2, highlightParentId: undefined, preview: undefined },
  ],
  [`/tag/${encodeURIComponent('猫/狗')}?tag-id=5`, { name: '猫/狗', tagId: 5 }],
  ['/role/create', { draftId: undefined }],
  ['/role/42', { id: '42', preview: undefined }],
  ['/role/42/edit', { roleId: '42' }],
  ['/webview?title=a&url=b', { title: 'a', url: 'b', policy: 'standard' }],
  ['/new-canvas', { canvasId: 'new_canvas_preview', documentWidth: 1024, documentHeight: 1024 }],
  ['/new-canvas?document-width=1e3', 'nowhere'],
  ['/account-deletion-auth', { type: undefined }],
  ['/account-deletion-risk', { verificationToken: '' }],
  ['/nowhere', 'nowhere'],
  ['/role/42/edit/more', 'nowhere'],
])('%s hands its values to the page', (location, props) => {
  expect(propsOf(location)).toEqual(props);
});

test('the analytics know all pages but these', () => {
  const unreported = routes.map(({ path }) => path).filter((path) => pageNames[path] === undefined);
  expect(unreported, 'Add new pages to core/pageViews.ts, or here').toEqual(
    '/splash /search /auth-logs /privacy-settings /role/three-view-generate /role/create /role/:id/edit /role/:id /role-rank'.split(
      ' ',
    ),
  );
});

test('guests can open public pages only', () => {
  const open = '/ /composition /login /splash /webview /about /feedback /avatar-preview /bg-preview /search'
    .split(' ')
    .concat('/role-rank /work-detail/1 /user-profile/1 /tag/cats /role/42 /search?keyword=a'.split(' '));
  const closed =
    '/message /mine /publish /report /follows /role/create /role/three-view-generate /role/42/edit /canvas/1 /work-detail /my-profile /invite'.split(
      ' ',
    );
  expect(open.filter((location) => !mayOpen(location))).toEqual([]);
  expect(closed.filter(mayOpen)).toEqual([]);
});

test('notifications can’t open web pages of other sites', () => {
  connectNavigation({ router: pageOf, mayOpen });
  RouterStartupGate.markReady();
  const url = `${settings.webPagesUrl}/announce/user_agreement.html`;
  const message = { notificationId: 'n', deliveryId: 1, type: 'system', channel: 'websocket', jumpUrl: url };
  expect(openPushTarget(parsePushEnvelope(message))).toBe(true);
  expect(propsOf('', pages.top!.page)).toEqual({ title: '通知', url, policy: 'pushNotification' });
});
