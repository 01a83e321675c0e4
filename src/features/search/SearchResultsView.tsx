import { useEffect, useEffectEvent, useState, type ReactNode } from 'react';
import { MdCheck, MdSort } from 'react-icons/md';
import type { UserProfile } from '../../community/people/people.ts';
import { UserRow } from '../../community/people/UserRow.tsx';
import { RoleCard, roleCardHeight } from '../../community/roles/RoleCard.tsx';
import type { RoleListItem } from '../../community/roles/roles.ts';
import { reportItem, WorkCard, workCardHeight } from '../../community/works/WorkCard.tsx';
import type { WorkViewModel } from '../../community/works/works.ts';
import type { AsyncValue, Provider } from '../../core/container.ts';
import { container } from '../../core/state.ts';
import { useSelected, useValue } from '../../ui/hooks.ts';
import { EmptyView, PagedList, usePagedList, type PagedListProvider } from '../../ui/PagedList.tsx';
import { showPopupMenu } from '../../ui/PopupMenu.tsx';
import { ScrollArea } from '../../ui/ScrollArea.tsx';
import { useSwipe } from '../../ui/swipe.ts';
import { AppTabBar } from '../../ui/TabBar.tsx';
import { TabPanes } from '../../ui/TabPanes.tsx';
import { useLayout, type Layout } from '../../ui/theme.ts';
import { WaterfallList } from '../../ui/WaterfallList.tsx';
import type { SearchSort } from './searchApi.ts';
import { searchHistoryControllerProvider } from './searchHistory.ts';
import {
  foundPeopleProvider,
  foundRolesProvider,
  foundWorksProvider,
  recommendedPeopleProvider,
  recommendedRolesProvider,
  recommendedWorksProvider,
} from './searchResults.ts';
import styles from './SearchResultsView.module.css';

export interface ResultsView {
  readonly tab: number;
  /** Applies to works only. People and roles are sorted by relevance. */
  readonly sort: SearchSort;
}

export const firstView: ResultsView = { tab: 0, sort: 'hot' };

/** Reloads the results on screen. */
export function refreshResults(keyword: string, { tab, sort }: ResultsView): void {
  const lists: readonly Provider<unknown, { readonly refresh: () => Promise<unknown> }>[] = [
    foundWorksProvider(keyword, sort),
    foundPeopleProvider(keyword),
    foundRolesProvider(keyword),
  ];
  void container.controller(lists[tab]!).refresh();
}

interface SearchResultsViewProps {
  readonly keyword: string;
  readonly view: ResultsView;
  readonly onView: (view: ResultsView) => void;
  /** Called if the service blocks the keyword. */
  readonly onBlocked: () => void;
}

export function SearchResultsView({ keyword, view, onView, onBlocked }: SearchResultsViewProps) {
  const { tab, sort } = view;
  const shared = { keyword, onBlocked };
  const panes = [
    {
      label: '综合',
      content: (
        <SearchResultTabView
          {...shared}
          provider={foundWorksProvider(keyword, sort)}
          kind={works}
          onPeople={() => onView({ ...view, tab: 1 })}
        />
      ),
    },
    {
      label: '用户',
      content: <SearchResultTabView {...shared} provider={foundPeopleProvider(keyword)} kind={people} />,
    },
    {
      label: '角色',
      content: <SearchResultTabView {...shared} provider={foundRolesProvider(keyword)} kind={roles} />,
    },
  ];
  const show = (next: number) => panes[next] && onView({ ...view, tab: next });
  const swipe = useSwipe((direction) => show(tab + direction));
  const chooseSort = (button: Element) => {
    const choice = (label: string, next: SearchSort) => ({
      label,
      icon: next === sort && <MdCheck />,
      act: () => onView({ tab, sort: next }),
    });
    void showPopupMenu(button, '排序', [choice('最热', 'hot'), choice('最新', 'latest')]);
  };
  return (
    <div className={styles.results}>
      <div className={styles.bar}>
        <AppTabBar labels={panes.map(({ label }) => label)} selectedIndex={tab} onSelect={show} />
        <button hidden={tab !== 0} onClick={({ currentTarget }) => chooseSort(currentTarget)}>
          <MdSort />
          {sort === 'hot' ? '最热' : '最新'}
        </button>
      </div>
      <TabPanes className={styles.list} selectedIndex={tab} panes={panes} {...swipe} />
    </div>
  );
}

/** How to show one kind of result. */
interface Kind<T> {
  readonly keyOf: (item: T) => string | number;
  readonly heightOf: (layout: Layout, item: T, index: number) => number;
  readonly draw: (item: T, index: number, keyword: string) => ReactNode;
  /** People are shown in rows. */
  readonly isRows?: boolean;
  readonly recommended: Provider<AsyncValue<readonly T[]>>;
}

const works: Kind<WorkViewModel> = {
  keyOf: ({ id }) => id,
  heightOf: workCardHeight,
  draw: (work, index, keyword) => (
    <WorkCard work={work} index={index} keyword={keyword} menu={[reportItem(work.id)]} />
  ),
  recommended: recommendedWorksProvider,
};

const people: Kind<UserProfile> = {
  keyOf: ({ id }) => id,
  heightOf: () => 85,
  draw: (user, _index, keyword) => <UserRow user={user} keyword={keyword} />,
  isRows: true,
  recommended: recommendedPeopleProvider,
};

const roles: Kind<RoleListItem> = {
  keyOf: ({ roleId }) => roleId,
  heightOf: roleCardHeight,
  draw: (role, _index, keyword) => <RoleCard role={role} keyword={keyword} />,
  recommended: recommendedRolesProvider,
};

interface SearchResultTabViewProps<T> {
  readonly keyword: string;
  readonly provider: PagedListProvider<T>;
  readonly kind: Kind<T>;
  readonly onBlocked: () => void;
  /** Offers to look for people instead if nothing is found. */
  readonly onPeople?: (() => void) | undefined;
}

function SearchResultTabView<T>(props: SearchResultTabViewProps<T>) {
  const { keyword, provider: wanted, kind, onBlocked, onPeople } = props;
  const layout = useLayout();
  // After a change of order, the old results stay until the new ones have loaded.
  const [provider, setProvider] = useState(wanted);
  const isWaiting = useSelected(wanted, ({ isLoading }) => isLoading) && provider !== wanted;
  if (provider !== wanted && !isWaiting) setProvider(wanted);
  const hits = usePagedList(provider);
  const { keyOf, heightOf, draw, isRows } = kind;
  const { body: answer } = hits.list;
  const isBlocked = answer?.isBlocked === true;
  const settle = useEffectEvent(() => {
    if (isBlocked) onBlocked();
    else if (answer) container.controller(searchHistoryControllerProvider).add(keyword);
  });
  useEffect(() => settle(), [answer]);
  const [drawHit] = useState(() => (item: T, index: number) => draw(item, index, keyword));
  return (
    <ScrollArea key={provider.name} onRefresh={hits.onRefresh} isRefreshing={isWaiting}>
      <PagedList
        {...hits}
        keyOf={keyOf}
        heightOf={(item, index) => heightOf(layout, item, index)}
        isRows={isRows}
        showsReason
        empty={
          isBlocked ? (
            <EmptyView message="暂时无法展示相关搜索结果" top="32px" />
          ) : (
            <SearchEmptyView kind={kind} onPeople={onPeople} />
          )
        }
      >
        {drawHit}
      </PagedList>
    </ScrollArea>
  );
}

/** Shown with recommendations of the same kind below. */
function SearchEmptyView<T>({ kind, onPeople }: Pick<SearchResultTabViewProps<T>, 'kind' | 'onPeople'>) {
  const layout = useLayout();
  const { value: items = [] } = useValue(kind.recommended);
  const [drawOne] = useState(() => (item: T, index: number) => kind.draw(item, index, ''));
  return (
    <>
      <EmptyView
        message="这里什么都没有呢，换个关键词试试吧~"
        top="32px"
        {...(onPeople && { actionLabel: '按昵称或Zenvo号找人', onAction: onPeople })}
      />
      {items.length > 0 && (
        <section className={styles.recommended}>
          <h2>推荐</h2>
          <WaterfallList
            items={items}
            keyOf={kind.keyOf}
            heightOf={(item, index) => kind.heightOf(layout, item, index)}
            isRows={kind.isRows}
          >
            {drawOne}
          </WaterfallList>
        </section>
      )}
    </>
  );
}
