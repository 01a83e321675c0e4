import { currentUserIdProvider } from '../../account/session/authController.ts';
import { AppEventBus } from '../../core/events.ts';
import { container, controllerProvider, family } from '../../core/state.ts';
import { PagedListController, type ListLabels, type PagedListState } from '../../data/pagedList.ts';
import type { ApiResult, Cursor, CursorPage } from '../../data/repository.ts';
import { nextRevision } from '../revisions.ts';
import { roleInteractionControllerProvider, roleUpdated } from './roleInteractions.ts';
import { isOpenRole, RoleRepository, type RoleListItem, type RoleListKind } from './roles.ts';

/**
 * Base of all lists of roles. Roles that change elsewhere leave the list if they no longer belong; lists with an owner
 * also add roles that now do.
 */
export abstract class RoleListController extends PagedListController<RoleListItem> {
  /** The revision of the latest request. */
  #requested = 0;

  constructor(labels: ListLabels) {
    super({ refreshFailure: '加载失败，点击重试', ...labels });
  }

  protected abstract fetchRoles(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<RoleListItem>>>;

  /** Whether a role, as it is now, belongs in this list. */
  protected abstract holds(role: RoleListItem): boolean;

  override build(): PagedListState<RoleListItem> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.onDispose(
      AppEventBus.listen(roleUpdated, ({ role, before }) => {
        const { items, isLoading, nextCursor } = this.state;
        const others = items.filter(({ roleId }) => roleId !== role.roleId);
        const isListed = others.length < items.length;
        const hasCome = this.owner !== undefined && this.holds(role) && !(before && this.holds(before));
        if (isListed && !this.holds(role)) this.change({ items: others });
        // If the first page failed, the list must keep showing the error.
        else if (!isListed && hasCome && (isLoading || nextCursor !== undefined)) {
          this.change({ items: [role, ...items] });
        }
      }),
    );
    this.hideBlocked();
    return super.build();
  }

  protected override fetchPage(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<RoleListItem>>> {
    this.#requested = nextRevision();
    return this.fetchRoles(cursor);
  }

  /** Only called for the latest request, so `#requested` belongs to this page. */
  protected override itemsOf({ items }: CursorPage<RoleListItem>): readonly RoleListItem[] {
    container.controller(roleInteractionControllerProvider).seedFromRoles(items, this.#requested);
    return items;
  }

  /** The page may be older than the user's latest changes: keeps what was added since, drops what was removed. */
  protected override merge(
    shown: readonly RoleListItem[],
    fetched: readonly RoleListItem[],
  ): readonly RoleListItem[] {
    const known = container.read(roleInteractionControllerProvider);
    const hasCome = ({ roleId }: RoleListItem) =>
      (known.get(roleId)?.revision ?? 0) > this.#requested && fetched.every((role) => role.roleId !== roleId);
    const before = shown.length > 0 ? shown : this.state.items.filter(hasCome);
    return super.merge(before, fetched).filter((role) => this.holds(known.get(role.roleId)?.value ?? role));
  }

  protected override keyOf({ roleId }: RoleListItem): string {
    return roleId;
  }

  protected override authorOf({ ownerId }: RoleListItem): number {
    return ownerId;
  }
}

/** The signed-in user's own roles, or their library. */
class MineRoleController extends RoleListController {
  protected override readonly owner = currentUserIdProvider;
  readonly #kind: RoleListKind;

  constructor(kind: RoleListKind) {
    const subject = `列表: ${kind === 'mine' ? '我的' : '角色库'}`;
    super({ tag: '角色卡列表', name: 'MineRoleController', subject });
    this.#kind = kind;
  }

  protected override fetchRoles(cursor: Cursor | undefined) {
    return RoleRepository.fetchOwnRoles(this.#kind, { cursor, limit: 12 });
  }

  protected override holds({ canEdit, inLibrary, lifecycle }: RoleListItem): boolean {
    return lifecycle !== 'deleted' && (this.#kind === 'mine' ? canEdit : inLibrary);
  }
}

export const mineRoleControllerProvider = family((kind: RoleListKind) =>
  controllerProvider(`mineRoleControllerProvider(${kind})`, () => new MineRoleController(kind), {
    lifetime: 'app',
  }),
);

class MineLikedRolesController extends RoleListController {
  protected override readonly owner = currentUserIdProvider;

  constructor() {
    super({ tag: '我的赞过角色卡', name: 'MineLikedRolesController' });
  }

  protected override fetchRoles(cursor: Cursor | undefined) {
    const userId = container.read(currentUserIdProvider)!;
    return RoleRepository.fetchLikedRoles(userId, { cursor, limit: 20 });
  }

  protected override holds({ liked, lifecycle }: RoleListItem): boolean {
    return liked && lifecycle !== 'deleted';
  }
}

export const mineLikedRolesControllerProvider = controllerProvider(
  'mineLikedRolesControllerProvider',
  () => new MineLikedRolesController(),
);

/** The public roles on somebody's profile. */
class UserProfileRolesController extends RoleListController {
  readonly #userId: number;

  constructor(userId: number) {
    super({ tag: '用户主页角色卡', name: 'UserProfileRolesController', subject: `用户ID: ${userId}` });
    this.#userId = userId;
  }

  protected override fetchRoles(cursor: Cursor | undefined) {
    return RoleRepository.fetchUserRoles(this.#userId, { cursor, limit: 20 });
  }

  protected override holds(role: RoleListItem): boolean {
    return isOpenRole(role);
  }
}

export const userProfileRolesControllerProvider = family((userId: number) =>
  controllerProvider(
    `userProfileRolesControllerProvider(${userId})`,
    () => new UserProfileRolesController(userId),
  ),
);
