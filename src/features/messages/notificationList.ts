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

/** Messages that are read within this time are reported together; in milliseconds. */
const reportDelay = 200;
const reportRetryDelay = 2000;

/** Notifications of one type, or of several in one list by their time. Each type is at a place of its own. */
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

  /** The cursor tells the place of each type that has more, by its number. */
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
      const { items, nextCursor } = pages[index]!;
      const isLast = items.length < limit || !nextCursor || nextCursor === place;
      return isLast ? [] : [[type, nextCursor]];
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

  /** News come in front of the rest, however far somebody has read on. */
  override async renew(): Promise<PageResult> {
    const { ref } = this;
    if (!this.state.hasLoadedMore) return super.renew();
    const page = await this.fetchPage(undefined);
    if (!ref.isCurrent) return 'skipped';
    if (!page.success) return 'failure';
    const latest = this.itemsOf(page.data);
    const { items } = this.state;
    const isJoined = latest.some(({ id }) => items.some((item) => item.id === id));
    // Else more has come than a page holds.
    if (!isJoined) return this.refresh({ isSilent: true });
    this.change({ items: this.merge(items, latest) });
    return 'success';
  }

  /** Tells the service that all of the list's types have been read, here and in what comes on later pages. */
  async markRead(): Promise<void> {
    const result = await NotificationRepository.markNotificationsRead({ types: this.#types });
    if (result.success) await refreshUnreadCount();
    else {
      AppLogger.warning(
        `[NotificationListController][markRead] 标记通知已读失败，类型: ${this.#types.join(',')}，原因: ${result.message || '未知'}`,
      );
    }
  }

  /** One message has been read. It is reported with those that follow soon. */
  markNoticeRead(id: number): void {
    this.#unreported.add(id);
    this.#reportAfter(reportDelay);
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
      // What the service refuses it would refuse again.
      if (result.errorKind === 'business') for (const id of ids) this.#unreported.delete(id);
      else this.#reportAfter(reportRetryDelay);
      return;
    }
    for (const id of ids) {
      this.#unreported.delete(id);
      TrackingService.track('message_read', { message_id: id, read_type: 'stay' });
    }
    // Counted first: what the service counts beyond what is marked as unread here is news.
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
