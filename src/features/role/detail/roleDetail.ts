import { currentUserIdProvider } from '../../../account/session/authController.ts';
import { nextRevision } from '../../../community/revisions.ts';
import { roleInteractionControllerProvider } from '../../../community/roles/roleInteractions.ts';
import { RoleRepository, type RoleListItem, type RoleWorkScope } from '../../../community/roles/roles.ts';
import { WorkListController } from '../../../community/works/workList.ts';
import { AppEventBus } from '../../../core/events.ts';
import { AppLogger } from '../../../core/log.ts';
import type { AsyncValue } from '../../../core/container.ts';
import { AsyncController, container, controllerProvider, family } from '../../../core/state.ts';
import { dataOf, isNotFound, type Cursor } from '../../../data/repository.ts';
import { userBlockChanged } from '../../../data/user.ts';

/** Loads a role. `useRole` adds later changes, such as likes. */
class RoleDetailController extends AsyncController<RoleListItem> {
  readonly #id: string;

  constructor(id: string) {
    super();
    this.#id = id;
  }

  override build(): AsyncValue<RoleListItem> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.onDispose(
      AppEventBus.listen(userBlockChanged, ({ userId }) => {
        if (userId === this.state.value?.ownerId) void this.renew();
      }),
    );
    return super.build();
  }

  protected override async load(): Promise<RoleListItem> {
    const { ref } = this;
    const requested = nextRevision();
    const result = await RoleRepository.fetchRole(this.#id);
    if (!result.success) {
      AppLogger.warning(
        `[角色详情][RoleDetailController] 加载角色失败，角色ID: ${this.#id}，原因: ${result.message}`,
      );
    }
    const role = dataOf(result);
    container.controller(roleInteractionControllerProvider).seedFromRoles([role], requested);
    // The service may count this visit, which raises the heat. Reloads to show that.
    if (!this.state.value) setTimeout(() => ref.isCurrent && void this.renew());
    return role;
  }

  protected override isGone(error: unknown): boolean {
    return isNotFound(error);
  }
}

export const roleDetailControllerProvider = family((id: string) =>
  controllerProvider(`roleDetailControllerProvider(${id})`, () => new RoleDetailController(id)),
);

const limit = 12;

class RoleWorkController extends WorkListController {
  readonly #id: string;
  readonly #scope: RoleWorkScope;

  constructor(id: string, scope: RoleWorkScope) {
    super({
      tag: '角色作品',
      name: 'RoleWorkController',
      subject: `角色ID: ${id}，范围: ${scope}`,
      refreshFailure: '加载失败，点击重试',
    });
    this.#id = id;
    this.#scope = scope;
  }

  protected override fetchWorks(cursor: Cursor | undefined) {
    return RoleRepository.fetchRoleWorks(this.#id, this.#scope, { cursor, limit });
  }
}

export const roleWorkControllerProvider = family((id: string, scope: RoleWorkScope) =>
  controllerProvider(`roleWorkControllerProvider(${id}, ${scope})`, () => new RoleWorkController(id, scope)),
);
