import { currentUserIdProvider } from '../../account/session/authController.ts';
import { AppEventBus } from '../../core/events.ts';
import { AppLogger } from '../../core/log.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { userBlockChanged } from '../../data/user.ts';
import { AppBadgeService } from './appBadge.ts';
import { NotificationRepository, nothingUnread, unreadTotal, type UnreadCount } from './notifications.ts';

/** Messages that arrive in quick succession cause one request, this long after the first. */
const newsDelayMs = 800;

/** Only the service counts, so everything that may change the counts asks for a refresh. */
class NotificationUnreadCountController extends Controller<UnreadCount> {
  #userId: number | undefined;
  #requests = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  override build(): UnreadCount {
    const { ref } = this;
    this.#userId = ref.watch(currentUserIdProvider);
    this.#show(nothingUnread);
    if (this.#userId === undefined) return nothingUnread;
    ref.onDispose(() => clearTimeout(this.#timer));
    ref.onDispose(AppEventBus.listen(userBlockChanged, () => void this.refresh()));
    queueMicrotask(() => ref.isCurrent && void this.refresh());
    return nothingUnread;
  }

  /** Keeps the old counts on failure, and drops answers that a later request has overtaken. */
  async refresh(): Promise<void> {
    const { ref } = this;
    if (this.#userId === undefined) return;
    this.#requests += 1;
    const request = this.#requests;
    const result = await NotificationRepository.getUnreadCount();
    if (!ref.isCurrent || request !== this.#requests) return;
    if (result.success) {
      this.state = result.data;
      this.#show(result.data);
    } else if (result.errorKind !== 'cancelled') {
      AppLogger.error('[通知未读数][refresh] 刷新未读数失败，已保留旧值', result.message || '获取未读数失败');
    }
  }

  /** For new messages, since more may follow. */
  refreshSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      void this.refresh();
    }, newsDelayMs);
  }

  #show(counts: UnreadCount): void {
    void AppBadgeService.setBadgeCount(unreadTotal(counts));
  }
}

export const notificationUnreadCountProvider = controllerProvider(
  'notificationUnreadCountProvider',
  () => new NotificationUnreadCountController(),
);

/** Call this after anything that reads or deletes messages. */
export const refreshUnreadCount = () => container.controller(notificationUnreadCountProvider).refresh();
