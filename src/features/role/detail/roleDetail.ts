import { currentUserIdProvider } from '../../../account/session/authController.ts';
import { nextRoleVersion, roleInteractionControllerProvider } from '../../../community/roles/roleLikes.ts';
import {
  RoleRepository,
  roleUpdated,
  type RoleListItem,
  type RoleWorkScope,
} from '../../../community/roles/roles.ts';
import { WorkListController } from '../../../community/works/workList.ts';
import { AppEventBus } from '../../../core/events.ts';
import { AppLogger } from '../../../core/log.ts';
import {
  AsyncController,
  container,
  controllerProvider,
  family,
  type AsyncValue,
} from '../../../core/state.ts';
import type { Cursor } from '../../../data/repository.ts';
import { userBlockChanged } from '../../../data/user.ts';

/** A role as the signed-in person sees it, in step with what happens to it anywhere in the app. */
class RoleDetailController extends AsyncController<RoleListItem> {
  readonly #id: string;
  #refresh: Promise<boolean> | undefined;
  /** When the role has last changed, in the order of `nextRoleVersion`. */
  #changed = 0;

  constructor(id: string) {
    super();
    this.#id = id;
  }

  override build(): AsyncValue<RoleListItem> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.onDispose(
      AppEventBus.listen(roleUpdated, (role) => {
        if (role.roleId !== this.#id) return;
        this.#changed = nextRoleVersion();
        this.setValue(role);
      }),
    );
    ref.onDispose(
      AppEventBus.listen(userBlockChanged, ({ userId }) => {
        if (userId === this.state.value?.ownerId) void this.refresh();
      }),
    );
    return super.build();
  }

  protected override async load(): Promise<RoleListItem> {
    const { ref } = this;
    const role = await this.#fetch();
    // The service may count this visit: the page shows the heat that comes of it.
    setTimeout(() => ref.isCurrent && void this.refresh());
    return role;
  }

  /** Loads the role anew while the old record shows; answers whether the page is now up to date. */
  refresh(): Promise<boolean> {
    this.#refresh ??= this.#reload().finally(() => (this.#refresh = undefined));
    return this.#refresh;
  }

  async #reload(): Promise<boolean> {
    const { ref } = this;
    const asked = nextRoleVersion();
    try {
      const role = await this.#fetch();
      if (ref.isCurrent && asked > this.#changed) this.setValue(role);
      return ref.isCurrent;
    } catch (error) {
      // Its owner has taken it back, or deleted it.
      const isGone = isNotFound(error);
      if (ref.isCurrent && isGone) this.state = { value: undefined, error, isLoading: false };
      return isGone;
    }
  }

  async #fetch(): Promise<RoleListItem> {
    const asked = nextRoleVersion();
    const result = await RoleRepository.fetchRole(this.#id);
    if (!result.success) {
      AppLogger.warning(
        `[角色详情][RoleDetailController] 加载角色失败，角色ID: ${this.#id}，原因: ${result.message}`,
      );
      throw new Error(result.message, { cause: result.code });
    }
    container.controller(roleInteractionControllerProvider).seedFromRoles([result.data], asked);
    return result.data;
  }
}

/** Whether the service has said that there is no such role for this person. */
export const isNotFound = (error: unknown) => error instanceof Error && error.cause === 404;

export const roleDetailControllerProvider = family((id: string) =>
  controllerProvider(`roleDetailControllerProvider(${id})`, () => new RoleDetailController(id)),
);

const limit = 12;

/** The works that show a role. */
class RoleWorkController extends WorkListController {
  protected override readonly fullPage = limit;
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

const worksByScope = {
  mine: family((id: string) => roleWorks(id, 'mine')),
  cocreate: family((id: string) => roleWorks(id, 'cocreate')),
};

function roleWorks(id: string, scope: RoleWorkScope) {
  const name = `roleWorkControllerProvider(${id}, ${scope})`;
  return controllerProvider(name, () => new RoleWorkController(id, scope), { lifetime: 'watched' });
}

export const roleWorkControllerProvider = (id: string, scope: RoleWorkScope) => worksByScope[scope](id);
