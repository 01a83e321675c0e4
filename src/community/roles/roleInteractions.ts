import { AppEvent, AppEventBus } from '../../core/events.ts';
import { controllerProvider } from '../../core/state.ts';
import { isNotFound, type ApiResult } from '../../data/repository.ts';
import { useSelected } from '../../ui/hooks.ts';
import { ToggleController } from '../toggles.ts';
import { RoleRepository, type RoleListItem } from './roles.ts';

/** Fires after every change made here. `before` is undefined for new roles. */
export const roleUpdated = new AppEvent<{
  readonly role: RoleListItem;
  readonly before: RoleListItem | undefined;
}>('RoleUpdatedEvent');

/** The latest record of each role, by role id. Views read it with `useRole`. */
class RoleInteractionController extends ToggleController<string, RoleListItem> {
  protected override async load(roleId: string): Promise<ApiResult<Partial<RoleListItem>>> {
    const result = await RoleRepository.fetchRole(roleId);
    return isNotFound(result) ? { success: true, data: { lifecycle: 'deleted' } } : result;
  }

  seedFromRoles(roles: readonly RoleListItem[], requested: number): void {
    this.seed(
      requested,
      roles.map((role) => [role.roleId, role]),
    );
  }

  /** Takes over the service's answer after a role was saved or deleted. */
  update(role: RoleListItem): void {
    this.change(role.roleId, role);
  }

  protected override onChange(role: RoleListItem, before: RoleListItem | undefined): void {
    AppEventBus.fire(roleUpdated, { role, before });
  }
}

export const roleInteractionControllerProvider = controllerProvider(
  'roleInteractionControllerProvider',
  () => new RoleInteractionController(),
);

/** The latest record of a role. */
export const useRole = <T extends RoleListItem | undefined>(given: T): T | RoleListItem =>
  useSelected(roleInteractionControllerProvider, (all) => (given && all.get(given.roleId)?.value) ?? given);

export const useRoles = (given: readonly RoleListItem[]): readonly RoleListItem[] =>
  useSelected(roleInteractionControllerProvider, (all) =>
    given.map((role) => all.get(role.roleId)?.value ?? role),
  );
