/*
 * Defines the tabs of the user's own profile, each with one or more lists, and draws the work
 * cards in them. Every part pairs the provider of a list with the content that shows it, so the
 * code around the tabs can refresh a list without knowing its type. `PartView` renews the list
 * whenever its part is mounted. Cards in the published tab carry the author's menu, whose pin
 * action runs through the published list's controller; liked and collected works offer only a
 * report.
 */
import { useEffect, type ReactNode } from 'react';
import { MdDeleteOutline, MdEdit, MdPushPin } from 'react-icons/md';
import { currentUserIdProvider } from '../../account/session/authController.ts';
import collectedPicture from '../../assets/empty-collected.svg';
import likedPicture from '../../assets/empty-liked.svg';
import { openPublishEditor } from '../../community/pageLinks.ts';
import { roleDraftListControllerProvider } from '../../community/roles/roleDrafts.ts';
import {
  mineLikedRolesControllerProvider,
  mineRoleControllerProvider,
} from '../../community/roles/roleLists.ts';
import { LikedRoles, MyRoles, RoleLibrary } from '../../community/roles/RoleCards.tsx';
import { askToDeleteWork } from '../../community/works/deleteWork.ts';
import { reportItem, reviewStatusOf, WorkCard } from '../../community/works/WorkCard.tsx';
import { WorkRepository, type WorkViewModel } from '../../community/works/works.ts';
import type { Provider } from '../../core/container.ts';
import { container } from '../../core/state.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { EmptyView } from '../../ui/PagedList.tsx';
import { submit } from '../../ui/submit.ts';
import { mineDraftsControllerProvider, PostDrafts, RoleDrafts } from './DraftsTab.tsx';
import {
  mineCollectedControllerProvider,
  mineLikedControllerProvider,
  minePublishedControllerProvider,
} from './myWorks.ts';
import { WorkCards } from '../../community/works/WorkCards.tsx';
import { dataOf } from '../../data/repository.ts';

/**
 * The least that a list's controller must offer to be used in a tab. The results are `unknown`
 * because they are ignored here.
 */
interface Renewable {
  readonly refresh: () => Promise<unknown>;
  readonly renew: () => Promise<unknown>;
}

/** One of the lists in a tab of the user's own profile. */
interface TabPart {
  readonly label: string;
  /**
   * The state type is left open, since works, drafts and role cards differ; only the controller
   * matters. It must be the list that `content` shows, or a refresh would reload another one.
   */
  readonly list: Provider<unknown, Renewable>;
  readonly content: ReactNode;
}

/**
 * Returns the controller's promise, so a caller can wait for the refresh to end.
 */
export const refreshPart = ({ list }: TabPart) => container.controller(list).refresh();

interface OwnTab {
  readonly label: string;
  readonly parts: readonly TabPart[];
}

/**
 * A function and not a constant, because the empty views need the page's `publish` action. Each
 * call creates new elements, so the parts can't be compared by identity.
 */
export const ownTabs = (publish: () => unknown): readonly OwnTab[] => [
  {
    label: '已发布',
    parts: [
      {
        label: '作品',
        list: minePublishedControllerProvider,
        content: (
          <WorkCards
            provider={minePublishedControllerProvider}
            empty={
              <EmptyView
                message="还没有发布过内容呢，快来分享你的作品吧~"
                actionLabel="去发布"
                onAction={publish}
                top="24px"
              />
            }
          >
            {drawOwn}
          </WorkCards>
        ),
      },
    ],
  },
  {
    label: '草稿箱',
    parts: [
      { label: '作品', list: mineDraftsControllerProvider, content: <PostDrafts onPublish={publish} /> },
      { label: '角色卡', list: roleDraftListControllerProvider, content: <RoleDrafts /> },
    ],
  },
  {
    label: '角色卡',
    parts: [
      { label: '我的', list: mineRoleControllerProvider('mine'), content: <MyRoles /> },
      { label: '角色库', list: mineRoleControllerProvider('library'), content: <RoleLibrary /> },
    ],
  },
  {
    label: '赞过',
    parts: [
      {
        label: '作品',
        list: mineLikedControllerProvider,
        content: (
          <WorkCards
            provider={mineLikedControllerProvider}
            empty={<EmptyView message="快去送出你的第一个赞吧！" picture={likedPicture} top="24px" />}
          >
            {drawOther}
          </WorkCards>
        ),
      },
      { label: '角色卡', list: mineLikedRolesControllerProvider, content: <LikedRoles /> },
    ],
  },
  {
    label: '收藏',
    parts: [
      {
        label: '作品',
        list: mineCollectedControllerProvider,
        content: (
          <WorkCards
            provider={mineCollectedControllerProvider}
            empty={<EmptyView message="还没有收藏的内容呢~" picture={collectedPicture} top="24px" />}
          >
            {drawOther}
          </WorkCards>
        ),
      },
    ],
  },
];

/** Lists outlive the page, so they may be stale when it opens again. */
export function PartView({ part: { list, content } }: { readonly part: TabPart }) {
  // Runs on mounting and when another list takes this place. `void` is needed because React takes
  // what an effect returns for its cleanup, and a promise isn't one. The provider must keep its
  // identity between renders, or the list would be renewed again and again.
  useEffect(() => void container.controller(list).renew(), [list]);
  return content;
}

const drawOwn = (work: WorkViewModel, index: number) => <OwnCard work={work} index={index} />;

/**
 * The user may have liked or collected a work of their own, so authorship is checked for each
 * card.
 */
const drawOther = (work: WorkViewModel, index: number) => (
  <WorkCard
    work={work}
    index={index}
    isOnAuthorsPage={work.authorId === container.read(currentUserIdProvider)}
    menu={[reportItem(work.id)]}
  />
);

/** With the review status and the author's own menu. */
function OwnCard({ work, index }: { readonly work: WorkViewModel; readonly index: number }) {
  // Cards keep the id as text, but the repository, the editor and the delete dialog are given a
  // number.
  const workId = Number(work.id);
  return (
    <WorkCard
      work={work}
      index={index}
      isOnAuthorsPage
      status={reviewStatusOf(work)}
      badge={work.isPinned ? '置顶' : undefined}
      onMenuOpened={() => WorkRepository.fetchWorkDetailCached(workId)}
      menu={[
        { label: work.isPinned ? '取消置顶' : '置顶', icon: <MdPushPin />, act: () => togglePin(work) },
        { label: '编辑', icon: <MdEdit />, act: () => openPublishEditor({ workId }) },
        { label: '删除', icon: <MdDeleteOutline />, isDanger: true, act: () => askToDeleteWork(workId) },
      ]}
    />
  );
}

async function togglePin(work: WorkViewModel): Promise<void> {
  // `work` is the card from before the change, and the controller alters a copy. `isPinned`
  // therefore holds the old state throughout, and both texts name the opposite: a pinned work
  // shows the unpinning messages.
  const waiting = work.isPinned ? '取消置顶中...' : '置顶中...';
  const published = container.controller(minePublishedControllerProvider);
  // The controller reorders the list before it asks the service, so the cards already move while
  // the waiting text applies.
  const isDone = await submit({ waiting, problem: '操作失败，请重试' }, async () =>
    dataOf(await published.togglePin(work)),
  );
  // The success notice appears only for a truthy outcome.
  if (isDone) showOverlayToast(work.isPinned ? '已取消置顶' : '置顶成功');
}
