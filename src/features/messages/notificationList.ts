import { currentUserIdProvider } from '../../account/session/authController.ts';
import { NotificationRepository, type NotificationItem } from '../../community/messages/notifications.ts';
import { refreshUnreadCount } from '../../community/messages/unreadCounts.ts';
import { followControllerProvider } from '../../community/people/follow.ts';
import { nextRevision } from '../../community/revisions.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppLogger } from '../../core/log.ts';
import { container, controllerProvider, family } from '../../core/state.ts';
import { PagedListController, type PagedListState, type PageResult } from '../../data/pagedList.ts';
import type { ApiResult, Cursor, CursorPage } from '../../data/repository.ts';

const limit = 20;

/** Messages read within this time are reported together. */
const reportDelayMs = 200;
const reportRetryDelayMs = 2000;

/** Notifications of one or several types, sorted by time. Each type has its own cursor. */
class NotificationListController extends PagedListController<NotificationItem> {
  readonly #types: readonly number[];
  #requested = 0;
  readonly #unreported = new Set<number>();
  #reportTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(types: readonly number[]) {
    super({ tag: '通知列表', name: 'NotificationListController', subject: `类型: ${types.join(',')}` });
    this.#types = types;
  }

  override build(): PagedListState<NotificationItem> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    this.hideBlocked();
    ref.onDispose(() => {
      clearTimeout(this.#reportTimer);
      if (this.#unreported.size > 0) void NotificationRepository.markNoticesRead([...this.#unreported]);
    });
    return super.build();
  }

  /** The combined cursor has the cursors of all types that have more pages. */
  protected override async fetchPage(
    cursor: Cursor | undefined,
  ): Promise<ApiResult<CursorPage<NotificationItem>>> {
    this.#requested = nextRevision();
    const places =
      cursor === undefined
        ? this.#types.map((type) => [type, undefined] as const)
        : (JSON.parse(String(cursor)) as readonly (readonly [number, Cursor])[]);
    const results = await Promise.all(
      places.map(([type, place]) => NotificationRepository.getNotifications(type, { cursor: place, limit })),
    );
    const pages: CursorPage<NotificationItem>[] = [];
    for (const result of results) {
      if (!result.success) return result;
      pages.push(result.data);
    }
    const next = places.flatMap(([type, place], index) => {
      const { nextCursor } = pages[index]!;
      return !nextCursor || nextCursor === place ? [] : [[type, nextCursor]];
    });
    const items = pages.flatMap((page) => page.items);
    return {
      success: true,
      data: { items, nextCursor: next.length > 0 ? JSON.stringify(next) : '', body: {} },
    };
  }

  protected override merge(
    shown: readonly NotificationItem[],
    fetched: readonly NotificationItem[],
  ): readonly NotificationItem[] {
    return super
      .merge(shown, fetched)
      .toSorted((one, other) =>
        one.createdAt === other.createdAt ? other.id - one.id : one.createdAt < other.createdAt ? 1 : -1,
      );
  }

  protected override itemsOf({ items }: CursorPage<NotificationItem>): readonly NotificationItem[] {
    const people = items.flatMap(({ actorId: id, followState }) =>
      followState ? [{ id, followState }] : [],
    );
    container.controller(followControllerProvider).seedFromPeople(people, this.#requested);
    return items;
  }
  protected override keyOf = ({ id }: NotificationItem) => id;
  protected override authorOf = ({ actorId }: NotificationItem) => actorId;

  /** Adds new notifications at the top, and keeps the pages that have been loaded. */
  override async renew(): Promise<PageResult> {
    const { ref } = this;
    if (!this.state.hasLoadedMore) return super.renew();
    const page = await this.fetchPage(undefined);
    if (!ref.isCurrent) return 'skipped';
    if (!page.success) return 'failure';
    const latest = this.itemsOf(page.data);
    const { items } = this.state;
    const isOverlapping = latest.some(({ id }) => items.some((item) => item.id === id));
    // If nothing overlaps, there are more new ones than fit on a page.
    if (!isOverlapping) return this.refresh({ isSilent: true });
    this.change({ items: this.merge(items, latest) });
    return 'success';
  }

  /** Marks all notifications of these types as read, including those on later pages. */
  async markRead(): Promise<void> {
    const result = await NotificationRepository.markNotificationsRead({ types: this.#types });
    if (result.success) await refreshUnreadCount();
    else {
      AppLogger.warning(
        `[NotificationListController][markRead] 标记通知已读失败，类型: ${this.#types.join(',')}，原因: ${result.message || '未知'}`,
      );
    }
  }

  /** Marks one message as read. Several are reported together. */
  markNoticeRead(id: number): void {
    this.#unreported.add(id);
    this.#reportAfter(reportDelayMs);
  }

  #reportAfter(delay: number): void {
    clearTimeout(this.#reportTimer);
    this.#reportTimer = setTimeout(() => void this.#report(), delay);
  }

  async #report(): Promise<void> {
    const { ref } = this;
    const ids = [...this.#unreported];
    const result = await NotificationRepository.markNoticesRead(ids);
    if (!ref.isCurrent) return;
    if (!result.success) {
      AppLogger.error(
        '[消息页面][_flushOfficialReads] 批量标记系统消息已读失败',
        result.message || '系统消息已读失败',
      );
      // If the service refuses the request, repeating it won't help.
      if (result.errorKind === 'business') for (const id of ids) this.#unreported.delete(id);
      else this.#reportAfter(reportRetryDelayMs);
      return;
    }
    for (const id of ids) {
      this.#unreported.delete(id);
      TrackingService.track('message_read', { message_id: id, read_type: 'stay' });
    }
    // Refresh the count first. Otherwise it would exceed the unread items here, which looks like new messages.
    await refreshUnreadCount();
    if (!ref.isCurrent) return;
    const items = this.state.items.map((item) => (ids.includes(item.id) ? { ...item, isRead: true } : item));
    this.change({ items });
  }
}

export const notificationListControllerProvider = family((...types: readonly number[]) =>
  controllerProvider(
    `notificationListControllerProvider(${types.join(',')})`,
    () => new NotificationListController(types),
  ),
);
