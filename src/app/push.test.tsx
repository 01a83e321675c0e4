import { expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { connectBrowserHost } from '../../host/browser.ts';
import { TestDevice } from '../../scripts/testDevice.ts';
import { signInByPhone } from '../account/testPerson.ts';
import { currentUserIdProvider } from '../account/session/authController.ts';
import { connectNavigation, currentLocation, goToLocation, RouterStartupGate } from '../core/navigation.ts';
import type { AliyunPushAnswers, NotificationPermissionMethods } from '../core/host/push.ts';
import { container } from '../core/state.ts';
import { apiBaseUrl } from '../data/server.ts';
import '../data/testService.ts';
import { foregroundPushControllerProvider } from '../features/push/foregroundPush.ts';
import { markSeen } from '../features/push/seenNotifications.ts';
import { AppPushOverlayHost } from '../features/push/PushHost.tsx';
import { AppScreen } from '../ui/AppScreen.tsx';
import '../ui/theme.css';
import { mayOpen, pageOf } from './routes.tsx';

const banner = screen.getByRole('button', { name: '关注了你' });

test('a notification shows once, even if it arrives twice, and opens its sender’s profile', async () => {
  const host = connectBrowserHost();
  const permission = host.channel<object, NotificationPermissionMethods>('zenva.art/notification_permission');
  permission.answer({ getStatus: () => 'granted' });
  const sdk = host.channel<AliyunPushAnswers>('aliyun_push');
  connectNavigation({ router: pageOf, mayOpen });
  RouterStartupGate.markReady();
  await signInByPhone();
  goToLocation('/message');
  await render(
    <AppScreen>
      <AppPushOverlayHost />
    </AppScreen>,
  );
  const other = new TestDevice(apiBaseUrl());
  const { id } = await other.signIn();
  const me = container.read(currentUserIdProvider)!;
  // Notifications that arrive before the connection show no banner.
  await expect.poll(() => container.read(foregroundPushControllerProvider)).toBe('connected');
  await other.call('/community/users/follow', { targetUserId: me });
  await expect.element(banner).toBeVisible();
  await banner.click();
  await expect.poll(currentLocation).toBe(`/user-profile/${id}`);
  await expect.element(banner).not.toBeInTheDocument();

  const message = { notificationId: 'again', deliveryId: 1, type: 'follow', title: '小满', body: '关注了你' };
  await sdk.call('onMessage', message);
  await expect.element(banner).toBeVisible();
  // It was tapped in the system's notification list, so the socket must not show it again.
  await sdk.call('onNotificationOpened', { ...message, notificationId: 'opened' });
  expect([...(await markSeen(me, ['again', 'opened', 'new']))]).toEqual(['new']);
});
