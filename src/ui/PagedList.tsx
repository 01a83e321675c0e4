import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react';
import { MdRefresh } from 'react-icons/md';
import emptyPicture from '../assets/empty-list.svg';
import networkErrorPicture from '../assets/network-error.svg';
import type { Provider } from '../core/container.ts';
import { container } from '../core/state.ts';
import { hasMore, showNoMoreFooter, type PagedListState } from '../data/pagedList.ts';
import { AppButton } from './AppButton.tsx';
import { ImagePlaceholder } from './AppImage.tsx';
import { Clauses } from './Clauses.tsx';
import { useBackOnline, useValue } from './hooks.ts';
import { LoadingSpinner } from './LoadingSpinner.tsx';
import { showOverlayToast } from './notices.tsx';
import styles from './PagedList.module.css';
import { useScroller } from './ScrollArea.tsx';
import { adaptiveValue, feedColumnCount, useLayout } from './theme.ts';
import { WaterfallList, type WaterfallListProps } from './WaterfallList.tsx';

/** A list that a `PagedList` can show. */
export type PagedListProvider<T> = Provider<
  PagedListState<T>,
  { readonly refresh: () => Promise<unknown>; readonly loadMore: () => Promise<unknown> }
>;

/** The props of a `PagedList` for a provider: `<PagedList {...usePagedList(provider)} …>`. */
export function usePagedList<T>(provider: PagedListProvider<T>) {
  const controller = container.controller(provider);
  return {
    list: useValue(provider),
    onRefresh: () => controller.refresh(),
    onLoadMore: () => controller.loadMore(),
  };
}

interface PagedListProps<T> extends Omit<WaterfallListProps<T>, 'items'> {
  readonly list: PagedListState<T>;
  readonly onRefresh: () => unknown;
  readonly onLoadMore: () => unknown;
  /** Shown if the list has no items. */
  readonly empty: ReactNode;
  /** If the next page fails, shows the error's message instead of a general text. */
  readonly showsReason?: boolean;
}

/** A list that loads page by page, with its loading, empty, error and end states. Needs a `ScrollArea` around it. */
export function PagedList<T>({
  list,
  onRefresh,
  onLoadMore,
  empty,
  showsReason,
  ...waterfall
}: PagedListProps<T>) {
  const isPlain = waterfall.isRows || waterfall.columns === 1;
  useRefreshFailure(list);
  useRecovery(list, onRefresh, onLoadMore);
  if (list.items.length === 0) {
    if (list.isLoading) return isPlain ? <LoadingView /> : <WaterfallSkeleton />;
    if (list.errorMessage !== undefined) {
      return <NetworkErrorView message={list.errorMessage} onRetry={onRefresh} />;
    }
    if (!hasMore(list)) return empty;
  }
  return (
    <>
      <div className={isPlain ? undefined : styles.cards}>
        <WaterfallList items={list.items} {...waterfall} />
      </div>
      <PagedListFooter list={list} onLoadMore={onLoadMore} showsReason={showsReason} />
    </>
  );
}

/** Shows why a refresh has failed, if the list still has its old items. */
function useRefreshFailure({ items, isRefreshing, errorMessage }: PagedListState<unknown>): void {
  const wasRefreshing = useRef(false);
  useEffect(() => {
    if (wasRefreshing.current && !isRefreshing && errorMessage !== undefined && items.length > 0) {
      showOverlayToast(errorMessage);
    }
    wasRefreshing.current = isRefreshing;
  }, [items, isRefreshing, errorMessage]);
}

/** Retries when the network is back: only the next page if there are more than one, to keep the scroll position. */
export function useRecovery(
  { items, hasLoadedMore, errorMessage }: PagedListState<unknown>,
  onRefresh: () => unknown,
  onLoadMore: () => unknown,
): void {
  useBackOnline(() => {
    if (items.length === 0 || errorMessage === undefined) return;
    if (hasLoadedMore) onLoadMore();
    else onRefresh();
  });
}

/** The next page loads when the end of the list is this close to the screen, in pixels. */
const loadAhead = 400;

interface PagedListFooterProps {
  readonly list: PagedListState<unknown>;
  readonly onLoadMore: () => unknown;
  readonly showsReason?: boolean | undefined;
}

/** The end of every list. Loads the next page when it comes near the screen, and shows the progress. */
export function PagedListFooter({ list, onLoadMore, showsReason = false }: PagedListFooterProps) {
  const { items, isLoadingMore, isRefreshing, errorMessage } = list;
  const scroller = useScroller();
  const footer = useRef<HTMLDivElement>(null);
  const canAsk = hasMore(list) && !isLoadingMore && !isRefreshing && errorMessage === undefined;
  const hasAsked = useRef(false);
  const askIfNear = useEffectEvent(() => {
    const element = footer.current;
    // In a hidden tab, all positions are 0.
    if (!canAsk || hasAsked.current || !scroller || !element?.checkVisibility()) return;
    if (element.getBoundingClientRect().top > scroller.getBoundingClientRect().bottom + loadAhead) return;
    hasAsked.current = true;
    onLoadMore();
  });
  useEffect(() => {
    if (!canAsk) return undefined;
    hasAsked.current = false;
    // A new observer for each page reports the current position, even if the footer has never left the screen.
    const observer = new IntersectionObserver(() => askIfNear(), {
      root: scroller,
      rootMargin: `${loadAhead}px 0px`,
    });
    observer.observe(footer.current!);
    return () => observer.disconnect();
  }, [scroller, canAsk, items]);

  return (
    <div ref={footer} className={styles.footer}>
      {isLoadingMore ? (
        <LoadingSpinner size={28} color="#72b3ff99" />
      ) : errorMessage !== undefined && hasMore(list) ? (
        <button type="button" aria-label="加载更多失败，点击重试" onClick={onLoadMore}>
          {showsReason && <MdRefresh size={16} />}
          {showsReason ? errorMessage : '加载失败，点击重试'}
        </button>
      ) : (
        showNoMoreFooter(list) && <AllShownFooter />
      )}
    </div>
  );
}

function AllShownFooter() {
  return (
    <p className={styles.allShown} role="note" aria-label="已展示全部">
      — 已展示全部 —
    </p>
  );
}

export function LoadingView() {
  return (
    <div className={styles.loading}>
      <LoadingSpinner size={36} />
    </div>
  );
}

const skeletonHeights = [180, 240, 150, 210, 260, 170];

/** Shown until the cards of a waterfall list have loaded. */
export function WaterfallSkeleton() {
  const count = feedColumnCount(useLayout()) * 3;
  const cards = Array.from({ length: count }, (_, index) => index);
  return (
    <div className={styles.cards} role="status" aria-label="正在加载">
      <WaterfallList items={cards} keyOf={(card) => card} heightOf={skeletonHeight}>
        {drawSkeletonCard}
      </WaterfallList>
    </div>
  );
}

const skeletonHeight = (card: number) => skeletonHeights[card % skeletonHeights.length]!;

const drawSkeletonCard = (card: number) => (
  <div className={styles.skeletonCard} style={{ height: skeletonHeight(card) }}>
    <ImagePlaceholder />
  </div>
);

interface NetworkErrorViewProps {
  readonly message?: string;
  readonly retryLabel?: string;
  readonly onRetry?: (() => unknown) | undefined;
  /** The space above, as a CSS length. */
  readonly top?: string;
}

/** Shown if something can't be loaded. Retries when the network is back. */
export function NetworkErrorView({
  message = '糟糕，网络断开了',
  retryLabel = '重新加载',
  onRetry,
  top,
}: NetworkErrorViewProps) {
  useBackOnline(() => onRetry?.());
  return (
    <StateView picture={networkErrorPicture} message={message} top={top}>
      {onRetry && (
        <AppButton type="outlineShadow" width={140} height={44} onTap={onRetry}>
          {retryLabel}
        </AppButton>
      )}
    </StateView>
  );
}

interface EmptyViewProps {
  readonly message: string;
  /** The address of a picture. Empty for none. */
  readonly picture?: string | undefined;
  readonly actionLabel?: string;
  readonly onAction?: () => unknown;
  readonly top?: string;
}

/** Shown if there is no content yet, with an optional action. */
export function EmptyView({ message, picture = emptyPicture, actionLabel, onAction, top }: EmptyViewProps) {
  const layout = useLayout();
  return (
    <StateView picture={picture} message={message} top={top}>
      {actionLabel !== undefined && onAction && (
        <AppButton
          type="outlineShadow"
          width={adaptiveValue(layout, 96, 130)}
          height={44}
          cornerRadius={22}
          fontSize={adaptiveValue(layout, 13, 16)}
          onTap={onAction}
        >
          {actionLabel}
        </AppButton>
      )}
    </StateView>
  );
}

interface StateViewProps {
  readonly picture: string;
  readonly message: string;
  readonly top: string | undefined;
  readonly children: ReactNode;
}

function StateView({ picture, message, top = '15vh', children }: StateViewProps) {
  return (
    <div className={styles.state} style={{ paddingTop: top }}>
      {picture !== '' && <img src={picture} alt="" />}
      <p>
        <Clauses text={message} />
      </p>
      {children}
    </div>
  );
}
