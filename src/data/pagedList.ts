import { AppEventBus } from '../core/events.ts';
import { AppLogger } from '../core/log.ts';
import type { Provider } from '../core/container.ts';
import { Controller } from '../core/state.ts';
import type { ApiResult, Cursor, CursorPage } from './repository.ts';
import { apiBaseUrlProvider } from './server.ts';
import { userBlockChanged } from './user.ts';

/** What a list shows of the pages that have come so far. */
export interface PagedListState<T> {
  readonly items: readonly T[];
  /** Where the next page begins: nothing before the first page, 0 or "" after the last. */
  readonly nextCursor?: Cursor | undefined;
  /** The first page is on its way and there is nothing to show yet. */
  readonly isLoading: boolean;
  readonly isLoadingMore: boolean;
  /** The list is loaded anew while its items are shown. */
  readonly isRefreshing: boolean;
  readonly hasLoadedMore: boolean;
  /** The last failure, in words for the user. */
  readonly errorMessage?: string | undefined;
  /** The reply that brought the latest page, for what only some lists carry. */
  readonly body?: CursorPage<T>['body'];
}

export function hasMore({ nextCursor = 0 }: PagedListState<unknown>): boolean {
  return typeof nextCursor === 'string' ? nextCursor !== '' : nextCursor > 0;
}

/** Whether the list is long enough to say that it has ended. */
export function showNoMoreFooter(state: PagedListState<unknown>): boolean {
  const { length } = state.items;
  const isLong = length >= 8 || (state.hasLoadedMore && length >= 6);
  return isLong && !hasMore(state) && state.errorMessage === undefined;
}

export const loadingList: PagedListState<never> = {
  items: [],
  isLoading: true,
  isLoadingMore: false,
  isRefreshing: false,
  hasLoadedMore: false,
};

/** "skipped": nothing was done, or the answer had been overtaken. */
export type PageResult = 'success' | 'noMore' | 'failure' | 'skipped';

/** How a list is named in the log, and what it says when the service gives no reason. */
export interface ListLabels {
  /** The feature's tag. */
  readonly tag: string;
  /** The controller's name. */
  readonly name: string;
  /** What the list is of, for example "标签ID: 5". */
  readonly subject?: string;
  readonly refreshFailure?: string;
}

/**
 * Every list that comes in pages. A feature says how a page is fetched and what it shows of it:
 *
 *   class FollowerListController extends PagedListController<UserProfile> {
 *     fetchPage(cursor) { return repository.fetchFollowers({ cursor, limit: 20 }); }
 *     itemsOf(page) { return page.items; }
 *     keyOf(user) { return user.id; }
 *   }
 *
 * Lists of works, roles and people have controllers of their own in `community/`, which know the last two.
 * A failure keeps what is shown. An answer that a newer refresh has overtaken changes nothing.
 */
export abstract class PagedListController<T, R = T> extends Controller<PagedListState<T>> {
  /** Lists that belong to the signed-in user watch who that is: they start anew with each, and are empty without one. */
  protected readonly owner: Provider<number | undefined> | undefined;
  /** A page with fewer items is the last one, whatever its cursor says. */
  protected readonly fullPage: number = 0;

  readonly #labels: ListLabels;
  #generation = 0;
  #refresh: Promise<PageResult> | undefined;
  #loadMore: Promise<PageResult> | undefined;
  readonly #deleted = new Set<string | number>();
  readonly #hiddenAuthors = new Set<number>();

  constructor(labels: ListLabels) {
    super();
    this.#labels = labels;
  }

  protected abstract fetchPage(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<R>>>;
  /** What is shown of a page. Called only for pages that are still wanted, so it may tell others of them. */
  protected abstract itemsOf(page: CursorPage<R>): readonly T[];
  protected abstract keyOf(item: T): string | number;
  protected authorOf(_item: T): number | undefined {
    return undefined;
  }

  override build(): PagedListState<T> {
    const { ref } = this;
    ref.watch(apiBaseUrlProvider);
    const ownerId = this.owner && ref.watch(this.owner);
    if (this.owner && !ownerId) return { ...loadingList, isLoading: false };
    queueMicrotask(() => {
      if (ref.isCurrent) void this.refresh();
    });
    return this.firstState();
  }

  /** What is shown until the first page comes. */
  protected firstState(): PagedListState<T> {
    return loadingList;
  }

  /** Loads the first page again; callers at the same time share one request. A silent refresh shows no sign of it. */
  refresh({ isSilent = false } = {}): Promise<PageResult> {
    if (this.#refresh) return this.#refresh;
    const running = this.#runRefresh(isSilent).finally(() => {
      if (this.#refresh === running) this.#refresh = undefined;
    });
    this.#refresh = running;
    return running;
  }

  /** Brings what is new without a sign of it. Whoever has read on keeps their place. */
  renew(): Promise<PageResult> {
    const { hasLoadedMore, isLoadingMore, isLoading } = this.state;
    if (hasLoadedMore || isLoadingMore || isLoading) return Promise.resolve('skipped');
    return this.refresh({ isSilent: true });
  }

  loadMore(): Promise<PageResult> {
    if (this.#loadMore) return this.#loadMore;
    const running = this.#runLoadMore().finally(() => {
      if (this.#loadMore === running) this.#loadMore = undefined;
    });
    this.#loadMore = running;
    return running;
  }

  /** Refreshes silently after a change that a page under way may not know: its answer counts no more. */
  restart(): Promise<PageResult> {
    this.#refresh = undefined;
    return this.refresh({ isSilent: true });
  }

  /** Takes out what has been deleted; pages that still carry it can't bring it back. */
  removeDeleted(key: string | number): void {
    this.#deleted.add(key);
    this.#dropUnwanted();
  }

  /** Hides an author at once, or no longer, and asks the service for the list as it now is. */
  async setAuthorHidden(author: number, isHidden: boolean): Promise<void> {
    if (isHidden) this.#hiddenAuthors.add(author);
    else this.#hiddenAuthors.delete(author);
    this.#dropUnwanted();
    const { ref } = this;
    await this.#refresh;
    if (ref.isCurrent) await this.refresh({ isSilent: true });
  }

  /** Called in `build` by lists of what people make or do: whoever is blocked disappears from them at once. */
  protected hideBlocked(): void {
    const follow = ({ userId, blocked }: { readonly userId: number; readonly blocked: boolean }) =>
      void this.setAuthorHidden(userId, blocked);
    this.ref.onDispose(AppEventBus.listen(userBlockChanged, follow));
  }

  protected change(changes: Partial<PagedListState<T>>): void {
    this.state = { ...this.state, ...changes };
  }

  /** What becomes of the shown items when a page comes: a known item is replaced in its place, new ones follow. */
  protected merge(shown: readonly T[], fetched: readonly T[]): readonly T[] {
    const byKey = new Map([...shown, ...fetched].map((item) => [this.keyOf(item), item]));
    return [...byKey.values()];
  }

  async #runRefresh(isSilent: boolean): Promise<PageResult> {
    this.#generation += 1;
    this.#loadMore = undefined;
    const isLoading = this.state.items.length === 0 && this.state.nextCursor === undefined;
    this.change({
      isLoading,
      isRefreshing: !isLoading && !isSilent,
      isLoadingMore: false,
      errorMessage: undefined,
    });
    return this.#fetch(undefined, (page) => {
      const items = this.#wanted(this.merge([], this.itemsOf(page)));
      this.state = {
        ...loadingList,
        isLoading: false,
        items,
        nextCursor: this.#cursorAfter(page),
        body: page.body,
      };
      return 'success';
    });
  }

  async #runLoadMore(): Promise<PageResult> {
    const { ref } = this;
    await this.#refresh;
    if (!ref.isCurrent) return 'skipped';
    const cursor = this.state.nextCursor;
    if (!hasMore(this.state)) return 'noMore';
    this.change({ isLoadingMore: true, errorMessage: undefined });
    return this.#fetch(cursor, (page) => {
      const shown = this.state.items;
      const items = this.#wanted(this.merge(shown, this.itemsOf(page)));
      const nextCursor = this.#cursorAfter(page, cursor);
      this.change({ items, nextCursor, body: page.body, isLoadingMore: false, hasLoadedMore: true });
      if (!hasMore(this.state)) return 'noMore';
      if (items.length > shown.length) return 'success';
      // Asking on by itself could go on for ever.
      this.change({ errorMessage: '暂未加载到新内容，请重试' });
      return 'failure';
    });
  }

  /** Fetches a page and takes it in, unless it has been overtaken meanwhile. */
  async #fetch(cursor: Cursor | undefined, take: (page: CursorPage<R>) => PageResult): Promise<PageResult> {
    const { ref } = this;
    const generation = this.#generation;
    const isOvertaken = () => !ref.isCurrent || generation !== this.#generation;
    const step = cursor === undefined ? '刷新' : '加载更多';
    let message: string;
    try {
      let result = await this.fetchPage(cursor);
      // Who was signed in has left, and this list is for guests too.
      const isForNobody = !result.success && result.errorKind === 'cancelled';
      if (isForNobody && !isOvertaken()) result = await this.fetchPage(cursor);
      if (isOvertaken()) return 'skipped';
      if (result.success) return take(result.data);
      const fallback = cursor === undefined ? this.#labels.refreshFailure : undefined;
      message = result.message || (fallback ?? `${step}失败，请重试`);
      AppLogger.warning(this.#logLine(`${step}失败并保留旧数据，原因: ${message}`));
    } catch (error) {
      if (isOvertaken()) return 'skipped';
      message = cursor === undefined ? '网络异常，请稍后重试' : '加载更多失败，请重试';
      AppLogger.error(this.#logLine(`${step}异常`), error);
    }
    this.change({ isLoading: false, isRefreshing: false, isLoadingMore: false, errorMessage: message });
    return 'failure';
  }

  #cursorAfter(page: CursorPage<R>, sent?: Cursor): Cursor {
    if (page.items.length < this.fullPage) return 0;
    if (page.nextCursor !== sent) return page.nextCursor;
    AppLogger.warning(this.#logLine(`下一页游标未推进，停止继续加载，游标: ${sent}`));
    return 0;
  }

  #wanted(items: readonly T[]): readonly T[] {
    if (this.#deleted.size === 0 && this.#hiddenAuthors.size === 0) return items;
    return items.filter((item) => {
      const author = this.authorOf(item);
      return (
        !this.#deleted.has(this.keyOf(item)) && !(author !== undefined && this.#hiddenAuthors.has(author))
      );
    });
  }

  #dropUnwanted(): void {
    const items = this.#wanted(this.state.items);
    if (items.length < this.state.items.length) this.change({ items });
  }

  #logLine(message: string): string {
    const { tag, name, subject } = this.#labels;
    return `[${tag}][${name}] ${message}${subject === undefined ? '' : `，${subject}`}`;
  }
}
