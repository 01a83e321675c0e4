import { currentUserIdProvider } from '../../account/session/authController.ts';
import { AppEvent, AppEventBus } from '../../core/events.ts';
import { Controller, container, controllerProvider } from '../../core/state.ts';
import type { ApiResult } from '../../data/repository.ts';
import { useSelected } from '../../ui/hooks.ts';
import { isOfThisAccount, nextRevision } from '../revisions.ts';
import type { RoleListItem } from './roles.ts';

/*
 * Roles as the signed-in person sees them: one state by role id for the whole app. Whoever loads roles hands them to
 * `seedFromRoles`, whoever changes one tells it here, and whoever shows one asks `useRole`.
 */

interface RoleInteractionState {
  readonly role: RoleListItem;
  /** What the person has turned over and the service hasn't answered yet. */
  readonly pending: readonly Turned[];
  /** When the person has last changed the role, and when the service was last asked for it; as revisions. */
  readonly changed: number;
  readonly told: number;
}

/** What people turn over with a tap, which shows before the service agrees. */
type Turned = 'liked' | 'inLibrary';

/** Carries a role that was changed here, as it now is and as it was; a new one was nothing before. */
export const roleUpdated = new AppEvent<{
  readonly role: RoleListItem;
  readonly before: RoleListItem | undefined;
}>('RoleUpdatedEvent');

/** So many are kept. Those that nobody has touched for long are as their own records say. */
const mostEntries = 500;

class RoleInteractionController extends Controller<ReadonlyMap<string, RoleInteractionState>> {
  override build(): ReadonlyMap<string, RoleInteractionState> {
    this.ref.watch(currentUserIdProvider);
    return new Map();
  }

  /** Takes over what the service says, unless the person has done something since `requested`, a revision. */
  seedFromRoles(roles: readonly RoleListItem[], requested: number): void {
    if (!isOfThisAccount(requested)) return;
    this.#write(
      roles.flatMap((role) => {
        const { pending = [], changed = 0, told = 0 } = this.state.get(role.roleId) ?? {};
        const isNews = pending.length === 0 && requested > changed && requested >= told;
        return isNews ? { role, pending, changed, told: requested } : [];
      }),
    );
  }

  /** A role was saved or deleted; the service has answered with how it is now. */
  update(role: RoleListItem): void {
    this.#change(role, this.state.get(role.roleId)?.pending ?? []);
  }

  /**
   * Shows at once what the person wants, and no longer where the service refuses it. Answers nothing where that was
   * left out, since the same is on its way already, or where whoever asked has signed out.
   */
  async turn(
    given: RoleListItem,
    what: Turned,
    wanted: Partial<RoleListItem>,
    send: () => Promise<ApiResult<Partial<RoleListItem>>>,
  ): Promise<ApiResult<unknown> | undefined> {
    const { ref } = this;
    const { roleId } = given;
    const entry = this.state.get(roleId);
    if (entry?.pending.includes(what) || !container.read(currentUserIdProvider)) return undefined;
    const before = entry?.role ?? given;
    this.#change({ ...before, ...wanted }, [...(entry?.pending ?? []), what], before);
    const result = await send();
    if (!ref.isCurrent) return undefined;
    const now = this.state.get(roleId);
    const keys = Object.keys(wanted) as (keyof RoleListItem)[];
    const answer = result.success ? result.data : Object.fromEntries(keys.map((key) => [key, before[key]]));
    const pending = now?.pending.filter((other) => other !== what) ?? [];
    this.#change({ ...(now?.role ?? before), ...answer }, pending);
    return result;
  }

  #change(role: RoleListItem, pending: readonly Turned[], before = this.state.get(role.roleId)?.role): void {
    const { told = 0 } = this.state.get(role.roleId) ?? {};
    this.#write([{ role, pending, changed: nextRevision(), told }]);
    AppEventBus.fire(roleUpdated, { role, before });
  }

  #write(entries: readonly RoleInteractionState[]): void {
    if (entries.length === 0) return;
    const next = new Map(this.state);
    for (const entry of entries) {
      next.delete(entry.role.roleId);
      next.set(entry.role.roleId, entry);
    }
    this.state = new Map([...next].slice(-mostEntries));
  }
}

export const roleInteractionControllerProvider = controllerProvider(
  'roleInteractionControllerProvider',
  () => new RoleInteractionController(),
);

/** A role with all that is known of it by now. */
export const useRole = <T extends RoleListItem | undefined>(given: T): T | RoleListItem =>
  useSelected(roleInteractionControllerProvider, (all) => (given && all.get(given.roleId)?.role) ?? given);

export const useRoles = (given: readonly RoleListItem[]): readonly RoleListItem[] =>
  useSelected(roleInteractionControllerProvider, (all) =>
    given.map((role) => all.get(role.roleId)?.role ?? role),
  );
