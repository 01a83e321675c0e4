/*
 * Builds the lists of role cards: the user's own roles, their library, the roles they liked and
 * those of another user. Each list pairs a paged provider with a function that draws one card, and
 * `RoleCards` joins the two and can put a create tile in front. Own roles also offer to continue a
 * draft, which goes through `createRole` just like the tile. `RolesClosed` wraps the own and
 * library lists, so a notice replaces them while roles are switched off.
 */
import { useCallback, type ReactNode } from 'react';
import { MdAdd, MdChevronRight } from 'react-icons/md';
import { TrackingService } from '../../core/analytics.ts';
import { container } from '../../core/state.ts';
import { useValue } from '../../ui/hooks.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { EmptyView, PagedList, usePagedList, type PagedListProvider } from '../../ui/PagedList.tsx';
import { useLayout } from '../../ui/theme.ts';
import { openRoleCreate, openRoleDetail } from '../pageLinks.ts';
import {
  askToRemoveRole,
  askToToggleCocreate,
  askToTogglePrivacy,
  toggleRoleLibrary,
} from './roleActions.tsx';
import { RoleCard, roleCardHeight } from './RoleCard.tsx';
import { roleDraftListControllerProvider, summaryOf } from './roleDrafts.ts';
import {
  mineLikedRolesControllerProvider,
  mineRoleControllerProvider,
  userProfileRolesControllerProvider,
} from './roleLists.ts';
import { roleConfigControllerProvider, rolesClosed, type RoleListItem } from './roles.ts';
import styles from './RoleCards.module.css';

/**
 * Marks the create tile among the items. It is a string, so a comparison tells it apart from a
 * role object, and it serves as its own list key.
 */
const createTile = 'create';

type Item = RoleListItem | typeof createTile;

const keyOf = (item: Item) => (item === createTile ? item : item.roleId);

interface RoleCardsProps {
  readonly provider: PagedListProvider<RoleListItem>;
  readonly empty: ReactNode;
  /** Puts a tile that creates a role in front. */
  readonly canCreate?: boolean;
  /** Draws one card. Must be the same function on every render, or all cards render again. */
  readonly children: (role: RoleListItem) => ReactNode;
}

/** Shows a list of roles as cards and loads more while the user scrolls. Belongs in a `ScrollArea`. */
export function RoleCards({ provider, empty, canCreate = false, children }: RoleCardsProps) {
  const layout = useLayout();
  const roles = usePagedList(provider);
  const { list } = roles;
  // Without roles, the tile waits until loading has ended without an error. Otherwise it would
  // make the list non-empty and hide that nothing has loaded yet. Once roles are there, a later
  // load or error doesn't remove it.
  const hasTile =
    canCreate && (list.items.length > 0 || (!list.isLoading && list.errorMessage === undefined));
  const items: readonly Item[] = hasTile ? [createTile, ...list.items] : list.items;
  // Changes just when `children` does, which is why the lists below pass functions defined once at
  // module level.
  const draw = useCallback(
    (item: Item) => (item === createTile ? <CreateTile /> : children(item)),
    [children],
  );
  return (
    <PagedList
      {...roles}
      list={{ ...list, items }}
      keyOf={keyOf}
      heightOf={() => roleCardHeight(layout)}
      empty={empty}
    >
      {draw}
    </PagedList>
  );
}

/** Opens the role editor, and the new role when it is saved. */
export async function createRole(draftId?: string): Promise<void> {
  // Undefined means the editor gave no saved role, so no detail page opens.
  const roleId = await openRoleCreate(draftId);
  if (roleId !== undefined) await openRoleDetail(roleId);
}

function CreateTile() {
  const create = () => {
    TrackingService.track('role_create_entry_click', { from_page: 'mine_role' });
    void createRole();
  };
  return (
    <button className={styles.create} onClick={create}>
      <MdAdd />
      去创建
    </button>
  );
}

/** Shows a notice instead of `children` while the service has roles switched off. */
export function RolesClosed({ children }: { readonly children: ReactNode }) {
  const { value: config } = useValue(roleConfigControllerProvider);
  // Needs an explicit `false`. While the configuration is still unknown the roles are shown, so a
  // slow or failed load doesn't close them.
  if (config?.enabled !== false) return children;
  // Drops the configuration held by the provider, so it is asked for again.
  const ask = () => container.invalidate(roleConfigControllerProvider);
  return <EmptyView message={rolesClosed} top="24px" actionLabel="重新加载" onAction={ask} />;
}

function ContinueDraft() {
  // Takes the first draft of the list and offers no others. An empty list gives undefined, and
  // then no button is drawn.
  const [latest] = useValue(roleDraftListControllerProvider).items;
  if (!latest) return null;
  const { title, cover } = summaryOf(latest);
  return (
    <button
      className={styles.draft}
      aria-label={`继续编辑角色草稿${title}`}
      onClick={() => void createRole(latest.id)}
    >
      <span className={styles.draftCover}>
        {cover !== '' && <AppCachedImage url={cover} decodeWidth={160} />}
      </span>
      <span className={styles.draftTexts}>
        <strong>继续编辑角色卡草稿</strong>
        <small>{title}</small>
      </span>
      <MdChevronRight />
    </button>
  );
}

/**
 * `empty` can be null because the create tile fills a list that loaded without roles. The draft
 * button is inside `RolesClosed` too, so it disappears together with the cards.
 */
export const MyRoles = () => (
  <RolesClosed>
    <ContinueDraft />
    <RoleCards provider={mineRoleControllerProvider('mine')} empty={null} canCreate>
      {drawOwn}
    </RoleCards>
  </RolesClosed>
);

/**
 * Has no create tile, so an empty library needs its own message.
 */
export const RoleLibrary = () => (
  <RolesClosed>
    <RoleCards
      provider={mineRoleControllerProvider('library')}
      empty={<EmptyView message="角色库还是空的" top="24px" />}
    >
      {drawKept}
    </RoleCards>
  </RolesClosed>
);

/**
 * Not wrapped in `RolesClosed`, so the configuration has no effect here.
 */
export const LikedRoles = () => (
  <RoleCards
    provider={mineLikedRolesControllerProvider}
    empty={<EmptyView message="还没有点赞过角色卡" top="24px" />}
  >
    {drawLiked}
  </RoleCards>
);

/**
 * The provider is chosen by user id, so each user has a separate list.
 */
export const UserRoles = ({ userId }: { readonly userId: number }) => (
  <RoleCards
    provider={userProfileRolesControllerProvider(userId)}
    empty={<EmptyView message="该用户还没有角色卡" top="10vh" />}
  >
    {drawPlain}
  </RoleCards>
);

/**
 * These constants stand below the components that use them. That works because they are read when
 * a component renders, after the whole module has run. Moving one into a component would give a
 * new function on each render and undo the `useCallback` above.
 */
const drawPlain = (role: RoleListItem) => <RoleCard role={role} />;
const drawLiked = (role: RoleListItem) => <RoleCard role={role} showReviewStatus={false} />;

const drawKept = (role: RoleListItem) => <RoleCard role={role} menu={keptItems} />;
const drawOwn = (role: RoleListItem) => <RoleCard role={role} menu={ownItems} />;

/**
 * Roles in this list are normally in the library, so the toggle asks for confirmation and then
 * removes the role.
 */
const keptItems = (role: RoleListItem) => [
  { label: '移出角色库', act: () => toggleRoleLibrary(role, 'mine_role') },
];

/**
 * `RoleCard` calls this with the role's current state, so the labels name the opposite of what is
 * set now: a private role offers '取消私密'.
 */
const ownItems = (role: RoleListItem) => [
  { label: role.cocreateEnabled ? '关闭角色共创' : '开启角色共创', act: () => askToToggleCocreate(role) },
  { label: role.isPrivate ? '取消私密' : '设为私密', act: () => askToTogglePrivacy(role) },
  { label: '移除角色', isDanger: true, act: () => askToRemoveRole(role) },
];
