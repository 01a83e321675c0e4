import { useState } from 'react';
import { currentUserIdProvider } from '../../account/session/authController.ts';
import emptyPicture from '../../assets/empty-people.svg';
import type { FollowListKind, UserProfile } from '../../community/people/people.ts';
import { UserRow } from '../../community/people/UserRow.tsx';
import { parseIntLenient } from '../../core/json.ts';
import { useValue } from '../../ui/hooks.ts';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { EmptyView, NetworkErrorView, PagedList, usePagedList } from '../../ui/PagedList.tsx';
import { ScrollArea } from '../../ui/ScrollArea.tsx';
import { useSwipe } from '../../ui/swipe.ts';
import { AppTabBar } from '../../ui/TabBar.tsx';
import { TabPanes } from '../../ui/TabPanes.tsx';
import styles from './FollowListPage.module.css';
import { followListProvider } from './followLists.ts';

interface FollowListPageProps {
  readonly userId: string;
  readonly initialTab: number;
}

const kinds: readonly FollowListKind[] = ['following', 'followers'];

export function FollowListPage({ userId, initialTab }: FollowListPageProps) {
  const [selected, setSelected] = useState(initialTab);
  const id = parseIntLenient(userId) ?? 0;
  const isOwn = useValue(currentUserIdProvider) === id;
  const labels = isOwn ? ['已关注', '我的粉丝'] : ['关注', '粉丝'];
  const swipe = useSwipe((direction) => kinds[selected + direction] && setSelected(selected + direction));
  return (
    <AppPageFrame
      titleView={
        <div className={styles.tabs}>
          <AppTabBar labels={labels} selectedIndex={selected} onSelect={setSelected} />
        </div>
      }
    >
      {id < 1 ? (
        <NetworkErrorView message="用户信息无效，请返回后重试" />
      ) : (
        <TabPanes
          className={styles.list}
          selectedIndex={selected}
          panes={kinds.map((kind, index) => ({
            label: labels[index]!,
            content: <People userId={id} kind={kind} />,
          }))}
          {...swipe}
        />
      )}
    </AppPageFrame>
  );
}

const keyOf = ({ id }: UserProfile) => id;
const rowHeight = () => 85;

const drawRow = {
  following: (user: UserProfile) => <UserRow user={user} />,
  followers: (user: UserProfile) => <UserRow user={user} isFollower />,
};

function People({ userId, kind }: { readonly userId: number; readonly kind: FollowListKind }) {
  const people = usePagedList(followListProvider(userId, kind));
  const isOwn = useValue(currentUserIdProvider) === userId;
  return (
    <ScrollArea onRefresh={people.onRefresh}>
      <PagedList
        {...people}
        isRows
        keyOf={keyOf}
        heightOf={rowHeight}
        empty={
          <EmptyView
            message={kind === 'following' ? '暂无关注' : '暂无粉丝'}
            picture={emptyPicture}
            top="20vh"
          />
        }
      >
        {drawRow[isOwn ? kind : 'following']}
      </PagedList>
    </ScrollArea>
  );
}
