import { useEffect, useEffectEvent, useState, type ReactNode } from 'react';
import { MdDeleteOutline, MdEdit, MdMenu, MdPushPin } from 'react-icons/md';
import {
  guardRestrictedAccount,
  isBanned,
  requireLogin,
  restrictionNoticeText,
} from '../../account/guards.ts';
import { requirePhoneBinding } from '../../account/phone/requirePhoneBinding.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import { unreadTotal } from '../../community/messages/notifications.ts';
import { notificationUnreadCountProvider } from '../../community/messages/unreadCounts.ts';
import {
  mineLikedRolesControllerProvider,
  mineRoleControllerProvider,
} from '../../community/roles/roleLists.ts';
import { LikedRoles, MyRoles, RoleLibrary } from '../../community/roles/RolesTab.tsx';
import { askToDeleteWork } from '../../community/works/deleteWork.ts';
import { PublishProgressCard } from '../../community/works/PublishProgressCard.tsx';
import { reviewStatusOf, reportItem, WorkCard } from '../../community/works/WorkCard.tsx';
import type { WorkViewModel } from '../../community/works/works.ts';
import { formatCompactCount } from '../../core/format.ts';
import { openLocation, openPublishEditor, routeLocation } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { emptyUser, type UserEntity } from '../../data/user.ts';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { EmptyView } from '../../ui/PagedList.tsx';
import { useIsCovered, usePageLocation } from '../../ui/PageStackView.tsx';
import { submit, dataOf } from '../../ui/submit.ts';
import { TabParts } from '../../ui/TabParts.tsx';
import { DraftsTab, mineDraftsControllerProvider } from './DraftsTab.tsx';
import { showLikesSummary } from './likesSummary.tsx';
import styles from './MyProfile.module.css';
import {
  mineCollectedControllerProvider,
  mineLikedControllerProvider,
  minePublishedControllerProvider,
} from './myWorks.ts';
import { ProfileFrame, ProfileIdentity } from './ProfileFrame.tsx';
import { WorksTab } from './WorksTab.tsx';

const auth = () => container.controller(authControllerProvider);

interface MyProfileProps {
  /** Opens the settings: given in the tab, where nothing leads back. */
  readonly onMenu?: () => void;
}

/** One's own page: as a tab of the app, and wherever one meets oneself. */
export function MyProfile({ onMenu }: MyProfileProps) {
  const user = useSelected(authControllerProvider, ({ value }) => value?.user) ?? emptyUser;
  const [selected, setSelected] = useState(0);
  /** The part that is shown of each tab that has several. */
  const [chosen, setChosen] = useState<readonly number[]>([]);
  const isTab = onMenu !== undefined;
  useFreshCounts(isTab);
  const publish = () => (isTab ? openLocation('/publish/library-select') : openPublishEditor());
  const tabs = tabsFor(publish);
  const partOf = (index: number) => tabs[index]!.parts[chosen[index] ?? 0]!;
  return (
    <ProfileFrame
      person={user}
      onRenew={() => auth().refreshUserDeduped()}
      onBackground={() => openLocation('/bg-preview')}
      start={isTab ? <InviteButton /> : undefined}
      end={
        isTab && (
          <button className={styles.menu} aria-label="设置" onClick={onMenu}>
            <MdMenu />
          </button>
        )
      }
      header={
        <>
          <OwnHeader user={user} />
          <PublishProgressCard />
        </>
      }
      tabs={tabs.map(({ label, parts }, index) => ({
        label,
        content: (
          <TabParts
            parts={parts}
            selectedIndex={chosen[index] ?? 0}
            onSelect={(part) => setChosen(Object.assign([...chosen], { [index]: part }))}
          />
        ),
      }))}
      selectedIndex={selected}
      onSelect={setSelected}
      onRefresh={() => Promise.all([auth().refreshUserDeduped(), partOf(selected).refresh()])}
    />
  );
}

interface TabPart {
  readonly label: string;
  readonly content: ReactNode;
  readonly refresh: () => Promise<unknown>;
}

const tabsFor = (publish: () => unknown): readonly { label: string; parts: readonly TabPart[] }[] => [
  {
    label: '已发布',
    parts: [
      {
        label: '作品',
        refresh: () => container.controller(minePublishedControllerProvider).refresh(),
        content: (
          <WorksTab
            provider={minePublishedControllerProvider}
            empty={
              <EmptyView
                message="还没有发布过内容呢，快来分享你的作品吧~"
                actionLabel="去发布"
                onAction={publish}
                top="48px"
              />
            }
          >
            {drawOwn}
          </WorksTab>
        ),
      },
    ],
  },
  {
    label: '草稿箱',
    parts: [
      {
        label: '作品',
        refresh: () => container.controller(mineDraftsControllerProvider).refresh(),
        content: <DraftsTab onPublish={publish} />,
      },
    ],
  },
  {
    label: '角色卡',
    parts: [
      {
        label: '我的',
        refresh: () => container.controller(mineRoleControllerProvider('mine')).refresh(),
        content: <MyRoles />,
      },
      {
        label: '角色库',
        refresh: () => container.controller(mineRoleControllerProvider('library')).refresh(),
        content: <RoleLibrary />,
      },
    ],
  },
  {
    label: '赞过',
    parts: [
      {
        label: '作品',
        refresh: () => container.controller(mineLikedControllerProvider).refresh(),
        content: (
          <WorksTab
            provider={mineLikedControllerProvider}
            empty={<EmptyView message="快去送出你的第一个赞吧！" top="48px" />}
          >
            {drawOther}
          </WorksTab>
        ),
      },
      {
        label: '角色卡',
        refresh: () => container.controller(mineLikedRolesControllerProvider).refresh(),
        content: <LikedRoles />,
      },
    ],
  },
  {
    label: '收藏',
    parts: [
      {
        label: '作品',
        refresh: () => container.controller(mineCollectedControllerProvider).refresh(),
        content: (
          <WorksTab
            provider={mineCollectedControllerProvider}
            empty={<EmptyView message="还没有收藏的内容呢~" top="48px" />}
          >
            {drawOther}
          </WorksTab>
        ),
      },
    ],
  },
];

/** Others follow and like meanwhile: whoever looks at their own page sees how often. */
function useFreshCounts(isTab: boolean): void {
  const isCovered = useIsCovered();
  const location = usePageLocation();
  const isShown = !isCovered && (!isTab || location === '/mine');
  const unread = useSelected(notificationUnreadCountProvider, unreadTotal);
  const refresh = useEffectEvent(() => {
    void auth().refreshUserDeduped();
    const published = container.controller(minePublishedControllerProvider);
    // Whoever has read on keeps their place.
    if (!published.state.hasLoadedMore) void published.refresh({ isSilent: true });
  });
  useEffect(() => {
    if (isShown) refresh();
  }, [isShown, unread]);
}

function InviteButton() {
  const open = async () => {
    if ((await requireLogin()) && (await requirePhoneBinding())) void openLocation('/invite');
  };
  return (
    <button className={styles.invite} onClick={() => void open()}>
      邀请好友
    </button>
  );
}

function OwnHeader({ user }: { readonly user: UserEntity }) {
  const edit = () => {
    if (!guardRestrictedAccount()) void openLocation('/user-info');
  };
  const openFollows = (tab?: number) =>
    openLocation(routeLocation('/follows', { 'user-id': user.id, 'initial-tab': tab }));
  return (
    <>
      <ProfileIdentity
        person={user}
        onAvatar={() =>
          openLocation(routeLocation('/avatar-preview', { 'avatar-url': user.avatar, 'auto-upload': true }))
        }
        onName={edit}
        badge={
          isBanned(user) && (
            <button
              className={styles.restricted}
              onClick={() => showOverlayToast(restrictionNoticeText(user))}
            >
              账号受限
            </button>
          )
        }
      />
      <button className={styles.bio} onClick={edit}>
        {user.bio || '点击简介，留下痕迹...'}
      </button>
      <div className={styles.stats}>
        <Count label="关注" count={user.followingCount} onTap={() => openFollows()} />
        <Count label="粉丝" count={user.followerCount} onTap={() => openFollows(1)} />
        <Count
          label="获赞"
          count={user.likeReceivedCount}
          onTap={() => showLikesSummary(user.likeReceivedCount)}
        />
      </div>
    </>
  );
}

interface CountProps {
  readonly label: string;
  readonly count: number;
  readonly onTap: () => unknown;
}

function Count({ label, count, onTap }: CountProps) {
  return (
    <button onClick={() => void onTap()}>
      <strong>{formatCompactCount(count)}</strong>
      {label}
    </button>
  );
}

const drawOwn = (work: WorkViewModel, index: number) => <OwnCard work={work} index={index} />;

const drawOther = (work: WorkViewModel, index: number) => (
  <WorkCard work={work} index={index} menu={[reportItem(work.id)]} />
);

/** Its author also sees how the review stands, and can do more with it. */
function OwnCard({ work, index }: { readonly work: WorkViewModel; readonly index: number }) {
  const workId = Number(work.id);
  const edit = () => openPublishEditor({ workId });
  return (
    <WorkCard
      work={work}
      index={index}
      status={reviewStatusOf(work)}
      badge={work.isPinned ? '置顶' : undefined}
      onEdit={edit}
      menu={[
        { label: work.isPinned ? '取消置顶' : '置顶', icon: <MdPushPin />, act: () => togglePin(work) },
        { label: '编辑', icon: <MdEdit />, act: edit },
        { label: '删除', icon: <MdDeleteOutline />, act: () => askToDeleteWork(workId) },
      ]}
    />
  );
}

async function togglePin(work: WorkViewModel): Promise<void> {
  const waiting = work.isPinned ? '取消置顶中...' : '置顶中...';
  const published = container.controller(minePublishedControllerProvider);
  const isDone = await submit({ waiting, problem: '操作失败，请重试' }, async () =>
    dataOf(await published.togglePin(work)),
  );
  if (isDone) showOverlayToast(work.isPinned ? '已取消置顶' : '置顶成功');
}
