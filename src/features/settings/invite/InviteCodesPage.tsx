/*
 * Lists the user's invitation codes in one tab for each status filter, with tabs that can be
 * tapped or swiped. Each filter has a controller of its own, which loads its codes page by page,
 * so the tabs keep separate lists and positions. The page holds just the index of the selected
 * tab; filters, labels and panes all follow the order of inviteCodeFilters. Codes that are neither
 * used nor expired can be copied from their card.
 */
import { useState } from 'react';
import { MdContentCopy } from 'react-icons/md';
import { currentUserIdProvider } from '../../../account/session/authController.ts';
import { controllerProvider, family } from '../../../core/state.ts';
import { PagedListController, type PagedListState } from '../../../data/pagedList.ts';
import type { Cursor, CursorPage } from '../../../data/repository.ts';
import { AppPageFrame } from '../../../ui/PageFrame.tsx';
import { EmptyView, PagedList, usePagedList } from '../../../ui/PagedList.tsx';
import { ScrollArea } from '../../../ui/ScrollArea.tsx';
import { useSwipe } from '../../../ui/swipe.ts';
import { AppTabBar } from '../../../ui/TabBar.tsx';
import { TabPanes } from '../../../ui/TabPanes.tsx';
import {
  inviteCodeFilters,
  InviteRepository,
  type InviteCodeStatusFilter,
  type InviteCodeItem,
} from './invitations.ts';
import styles from './InviteCodesPage.module.css';
import { copyInvitation } from './InviteShareSheet.tsx';

class InviteCodesController extends PagedListController<InviteCodeItem> {
  readonly #filter: InviteCodeStatusFilter;

  constructor(filter: InviteCodeStatusFilter) {
    super({
      tag: '我的邀请码',
      name: 'InviteCodesController',
      subject: `筛选项: ${filter}`,
      refreshFailure: '获取邀请码列表失败',
    });
    this.#filter = filter;
  }

  override build(): PagedListState<InviteCodeItem> {
    // Watching the user's id rebuilds the list when another account signs in, so that it doesn't
    // go on showing the previous account's codes.
    this.ref.watch(currentUserIdProvider);
    return super.build();
  }

  protected override fetchPage(cursor: Cursor | undefined) {
    // Asks for up to 20 codes at a time. The cursor is undefined when there is no earlier page to
    // continue from.
    return InviteRepository.getInviteCodes(this.#filter, { cursor, limit: 20 });
  }

  protected override itemsOf = ({ items }: CursorPage<InviteCodeItem>) => items;
  /**
   * The code itself identifies an item, here as well as in the drawn list.
   */
  protected override keyOf = ({ code }: InviteCodeItem) => code;
}

/**
 * The filter is part of the provider's name, which keeps the providers of different filters apart.
 */
const inviteCodesControllerProvider = family((filter: InviteCodeStatusFilter) =>
  controllerProvider(`inviteCodesControllerProvider(${filter})`, () => new InviteCodesController(filter)),
);

/**
 * Object.keys and Object.values go through an object in the same order, so an index into this list
 * also fits the labels given to the tab bar.
 */
const filters = Object.keys(inviteCodeFilters) as readonly InviteCodeStatusFilter[];

export function InviteCodesPage() {
  const [selected, setSelected] = useState(0);
  // A swipe past either end finds no filter and changes nothing: on tab 0 a direction of -1 looks
  // up filters[-1], which is undefined.
  const swipe = useSwipe((direction) => filters[selected + direction] && setSelected(selected + direction));
  return (
    <AppPageFrame title="我的邀请码">
      <div className={styles.page}>
        <div className={styles.tabs}>
          <AppTabBar
            labels={Object.values(inviteCodeFilters)}
            selectedIndex={selected}
            onSelect={setSelected}
          />
        </div>
        <TabPanes
          className={styles.list}
          selectedIndex={selected}
          panes={filters.map((filter) => ({
            label: inviteCodeFilters[filter],
            content: <Codes filter={filter} />,
          }))}
          {...swipe}
        />
      </div>
    </AppPageFrame>
  );
}

/**
 * This and the two functions below stand outside the component, so the list gets the same
 * functions at each render.
 */
const keyOf = ({ code }: InviteCodeItem) => code;
/**
 * The same height is reported for each card whatever its note says, so a change to the card's
 * layout may need a change here.
 */
const cardHeight = () => 128;
const drawCard = (item: InviteCodeItem) => <CodeCard item={item} />;

function Codes({ filter }: { readonly filter: InviteCodeStatusFilter }) {
  const codes = usePagedList(inviteCodesControllerProvider(filter));
  return (
    <ScrollArea onRefresh={codes.onRefresh}>
      <div className={styles.cards}>
        <PagedList
          {...codes}
          columns={1}
          gap={16}
          keyOf={keyOf}
          heightOf={cardHeight}
          empty={<EmptyView message="暂无邀请码" top="10vh" />}
        >
          {drawCard}
        </PagedList>
      </div>
    </ScrollArea>
  );
}

/**
 * The statuses in which a code can no longer be copied. The key type is any string, so a status
 * that isn't listed is allowed and simply has no label.
 */
const endedLabels: Readonly<Record<string, string>> = { used: '已使用', expired: '已过期' };

function CodeCard({ item: { code, status, note } }: { readonly item: InviteCodeItem }) {
  const copy = () => copyInvitation(code, { source: 'list' });
  // 'used' gives '已使用', which is shown in place of the button. A status without a label gives
  // undefined and gets the copy button.
  const endedLabel = endedLabels[status];
  return (
    <article className={styles.card} data-status={status}>
      <span className={styles.label}>邀请码</span>
      <strong>{code}</strong>
      <footer>
        <span>{note}</span>
        {endedLabel === undefined ? (
          <button aria-label={`复制邀请码${code}`} onClick={() => void copy()}>
            <MdContentCopy />
            复制
          </button>
        ) : (
          <small>{endedLabel}</small>
        )}
      </footer>
    </article>
  );
}
