import { currentUserIdProvider } from '../../account/session/authController.ts';
import { AppEventBus } from '../../core/events.ts';
import { container, controllerProvider, family } from '../../core/state.ts';
import { PagedListController, type ListLabels, type PagedListState } from '../../data/pagedList.ts';
import type { ApiResult, Cursor, CursorPage } from '../../data/repository.ts';
import { nextRevision } from '../revisions.ts';
import { roleInteractionControllerProvider, roleLikeChanged } from './roleLikes.ts';
import { isOpenRole, RoleRepository, roleUpdated, type RoleListItem, type RoleListKind } from './roles.ts';

/** A list of roles, shown as cards. It follows what happens to them elsewhere. */
export abstract class RoleListController extends PagedListController<RoleListItem> {
  /** When the last page was asked for, as a revision. */
  protected requested = 0;
  /** Roles that have changed, and when: a page that is older than that doesn't know it. */
  readonly #changes = new Map<string, readonly [RoleListItem, number]>();

  constructor(labels: ListLabels) {
    super({ refreshFailure: '加载失败，点击重试', ...labels });
  }

  protected abstract fetchRoles(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<RoleListItem>>>;

  /** Whether a role that has changed belongs here. */
  protected abstract holds(role: RoleListItem): boolean;

  /** Called when a role has come to belong here. */
  protected takeIn(_role: RoleListItem): void {}

  override build(): PagedListState<RoleListItem> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.onDispose(AppEventBus.listen(roleUpdated, (role) => this.#follow(role)));
    this.hideBlocked();
    return super.build();
  }

  protected isListed(roleId: string): boolean {
    return this.state.items.some((item) => item.roleId === roleId);
  }

  protected remove(roleId: string): void {
    if (this.isListed(roleId)) {
      this.change({ items: this.state.items.filter((item) => item.roleId !== roleId) });
    }
  }

  #follow(role: RoleListItem): void {
    const { roleId } = role;
    this.#changes.set(roleId, [role, nextRevision()]);
    if (!this.holds(role)) this.remove(roleId);
    else if (!this.isListed(roleId)) this.takeIn(role);
    else this.change({ items: this.state.items.map((item) => (item.roleId === roleId ? role : item)) });
  }

  protected override fetchPage(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<RoleListItem>>> {
    this.requested = nextRevision();
    return this.fetchRoles(cursor);
  }

  /** Only the page that was asked for last is taken. */
  protected override itemsOf(page: CursorPage<RoleListItem>): readonly RoleListItem[] {
    container.controller(roleInteractionControllerProvider).seedFromRoles(page.items, this.requested);
    return page.items.flatMap((item) => {
      const [changed, revision] = this.#changes.get(item.roleId) ?? [item, 0];
      if (revision < this.requested) return item;
      return this.holds(changed) ? changed : [];
    });
  }

  protected override keyOf({ roleId }: RoleListItem): string {
    return roleId;
  }

  protected override authorOf({ ownerId }: RoleListItem): number {
    return ownerId;
  }
}

const fullPage = 12;

/** The roles that somebody has made, and those that they have taken into their library. */
class MineRoleController extends RoleListController {
  protected override readonly owner = currentUserIdProvider;
  protected override readonly fullPage = fullPage;
  readonly #kind: RoleListKind;

  constructor(kind: RoleListKind) {
    const subject = `列表: ${kind === 'mine' ? '我的' : '角色库'}`;
    super({ tag: '角色卡列表', name: 'MineRoleController', subject });
    this.#kind = kind;
  }

  protected override fetchRoles(cursor: Cursor | undefined) {
    return RoleRepository.fetchOwnRoles(this.#kind, { cursor, limit: fullPage });
  }

  protected override holds({ canEdit, inLibrary, lifecycle }: RoleListItem): boolean {
    return lifecycle !== 'deleted' && (this.#kind === 'mine' ? canEdit : inLibrary);
  }

  /** A page that is under way may come without it. */
  protected override takeIn(): void {
    void this.restart();
  }
}

export const mineRoleControllerProvider = family((kind: RoleListKind) =>
  controllerProvider(`mineRoleControllerProvider(${kind})`, () => new MineRoleController(kind)),
);

const longPage = 20;

/** The roles that the signed-in person likes. */
class MineLikedRolesController extends RoleListController {
  protected override readonly owner = currentUserIdProvider;

  constructor() {
    super({ tag: '我的赞过角色卡', name: 'MineLikedRolesController' });
  }

  override build(): PagedListState<RoleListItem> {
    this.ref.onDispose(
      AppEventBus.listen(roleLikeChanged, (role) => {
        if (!role.liked) this.remove(role.roleId);
        // The first page will have it.
        else if (!this.isListed(role.roleId) && this.state.nextCursor !== undefined)
          this.change({ items: [role, ...this.state.items] });
      }),
    );
    return super.build();
  }

  protected override fetchRoles(cursor: Cursor | undefined) {
    const userId = container.read(currentUserIdProvider)!;
    return RoleRepository.fetchLikedRoles(userId, { cursor, limit: longPage });
  }

  protected override holds({ lifecycle }: RoleListItem): boolean {
    return lifecycle !== 'deleted';
  }

  /** A page may be older than the person's last likes: what they have liked since stays, what not goes. */
  protected override merge(
    shown: readonly RoleListItem[],
    fetched: readonly RoleListItem[],
  ): readonly RoleListItem[] {
    const likes = container.read(roleInteractionControllerProvider);
    const newer = this.state.items.filter(({ roleId }) => {
      const like = likes.get(roleId);
      return like?.liked === true && like.revision > this.requested;
    });
    return super
      .merge(shown.length > 0 ? shown : newer, fetched)
      .filter(({ roleId }) => likes.get(roleId)?.liked !== false);
  }
}

export const mineLikedRolesControllerProvider = controllerProvider(
  'mineLikedRolesControllerProvider',
  () => new MineLikedRolesController(),
);

/** What somebody shows of their roles to everybody. */
class UserProfileRolesController extends RoleListController {
  protected override readonly fullPage = longPage;
  readonly #userId: number;

  constructor(userId: number) {
    super({ tag: '用户主页角色卡', name: 'UserProfileRolesController', subject: `用户ID: ${userId}` });
    this.#userId = userId;
  }

  protected override fetchRoles(cursor: Cursor | undefined) {
    return RoleRepository.fetchUserRoles(this.#userId, { cursor, limit: longPage });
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
