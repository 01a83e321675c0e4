import {
  authControllerProvider,
  currentUserIdProvider,
  isLoggedIn,
} from '../../account/session/authController.ts';
import { notificationUnreadCountProvider } from '../../community/messages/unreadCounts.ts';
import { AppLogger } from '../../core/log.ts';
import { allowsNotifications, notificationPermission } from '../../core/host/push.ts';
import { container } from '../../core/state.ts';
import { isOffline, networkControllerProvider } from '../../data/network.ts';
import type { PushEnvelope } from './envelope.ts';
import { AliyunPushGateway } from './gateway.ts';
import { isForegroundProvider } from '../../core/foreground.ts';
import { withTimeout } from '../../core/wait.ts';
import { showNews } from './news.ts';
import { isUsable, pushDeviceRegistration } from './pushDevices.ts';
import { retryDelay } from './retryDelay.ts';
import { markSeen } from './seenNotifications.ts';
import { openPushTarget } from './targets.ts';

const timeoutsMs = { register: 20_000, bind: 8000 };

const late = () => new Error('阿里云Push未在时限内完成');

/** `undefined` for guests, and during a sign-out. */
const currentUser = () => (isLoggedIn() ? container.read(currentUserIdProvider) : undefined);

/**
 * Delivers messages while the app is in the background. For this, the SDK must know the account, and the service the
 * SDK's device id. Whenever either may have changed, both are updated.
 */
class RemotePushController {
  readonly #gateway = new AliyunPushGateway({
    onReceived: (envelope) => void this.#receive(envelope),
    onOpened: (envelope) => this.#open(envelope),
  });
  #isStarted = false;
  /** The account that is bound in the SDK. */
  #boundUserId: number | undefined;
  #failures = 0;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;
  #reconciling: Promise<void> | undefined;
  #isOutdated = false;

  /** Called at start-up. */
  start(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    const check = () => this.check();
    container.listen(currentUserIdProvider, check);
    container.listen(networkControllerProvider, check);
    // The user may have changed the permission in the system's settings.
    container.listen(isForegroundProvider, (isForeground) => {
      if (!isForeground) return;
      check();
      // The push socket does this, too, but can't always connect.
      container.controller(notificationUnreadCountProvider).refreshSoon();
    });
    check();
  }

  check(): void {
    if (!this.#isStarted) return;
    this.#failures = 0;
    this.#reconcileSoon();
  }

  /** Stops messages for the current account. */
  async prepareForLogout(): Promise<void> {
    clearTimeout(this.#retryTimer);
    await this.#reconciling;
    if (this.#boundUserId !== undefined) await this.#unbind();
  }

  #reconcileSoon(): void {
    clearTimeout(this.#retryTimer);
    this.#isOutdated = true;
    this.#reconciling ??= this.#reconcileAll().finally(() => (this.#reconciling = undefined));
  }

  async #reconcileAll(): Promise<void> {
    while (this.#isOutdated) {
      this.#isOutdated = false;
      try {
        if (!isOffline(container.read(networkControllerProvider))) await this.#reconcile();
        this.#failures = 0;
      } catch (error) {
        this.#retryAfter(error);
      }
    }
  }

  async #reconcile(): Promise<void> {
    const userId = currentUser();
    if (this.#boundUserId !== undefined && this.#boundUserId !== userId) await this.#unbind();
    if (userId === undefined) return;
    const isAllowed = allowsNotifications(await notificationPermission.call('getStatus'));
    const providerDeviceId = isAllowed
      ? await withTimeout(this.#gateway.register(), timeoutsMs.register, late)
      : '';
    if (!isAllowed && this.#boundUserId !== undefined) await this.#unbind();
    if (currentUser() !== userId) return;
    if (isAllowed && this.#boundUserId === undefined) {
      await withTimeout(this.#gateway.bindAccount(String(userId)), timeoutsMs.bind, late);
      this.#boundUserId = userId;
    }
    const permissionStatus = isAllowed ? 'authorized' : 'denied';
    const result = await pushDeviceRegistration.syncRemoteCapability(userId, {
      permissionStatus,
      providerDeviceId,
    });
    if (isUsable(result) || currentUser() !== userId) return;
    throw new Error((!result.success && result.message) || '服务端未确认远程Push设备登记');
  }

  async #unbind(): Promise<void> {
    await withTimeout(this.#gateway.unbindAccount(), timeoutsMs.bind, late);
    this.#boundUserId = undefined;
  }

  #retryAfter(error: unknown): void {
    const delay = retryDelay(this.#failures);
    this.#failures += 1;
    AppLogger.warning(
      `[远程Push重试][RemotePushController] 将在${Math.round(delay)}毫秒后重试，第${this.#failures}次，原因=${String(error)}`,
    );
    this.#retryTimer = setTimeout(() => this.#reconcileSoon(), delay);
  }

  async #receive(envelope: PushEnvelope): Promise<void> {
    const userId = currentUser();
    if (userId === undefined) return;
    if (container.read(isForegroundProvider)) {
      await showNews(userId, [envelope], () => currentUser() === userId);
    } else {
      // The system has shown it, so the socket's copy mustn't show again.
      await markSeen(userId, [envelope.notificationId]);
    }
  }

  #open(envelope: PushEnvelope): void {
    const userId = currentUser();
    if (userId === undefined) {
      AppLogger.warning(
        `[远程Push消息][RemotePushController] 当前没有可接收消息的认证会话，忽略通知ID=${envelope.notificationId}`,
      );
      return;
    }
    openPushTarget(envelope);
    // The socket may deliver the same message again.
    void markSeen(userId, [envelope.notificationId]);
    container.controller(notificationUnreadCountProvider).refreshSoon();
  }
}

export const remotePush = new RemotePushController();

const logoutTimeoutMs = 3000;

/** Unregisters the device at the service and the SDK, but doesn't hold up the sign-out for long. */
export async function preparePushForLogout(): Promise<void> {
  if (!container.read(authControllerProvider).value?.accessToken) return;
  const requests = Promise.allSettled([
    pushDeviceRegistration.unregisterCurrentDevice(),
    remotePush.prepareForLogout(),
  ]);
  await withTimeout(requests, logoutTimeoutMs, () => new Error('推送账号解绑超过3秒，继续退出登录'));
}
