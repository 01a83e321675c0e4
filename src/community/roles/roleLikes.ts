import { guardCommunityAction } from '../../account/guards.ts';
import { currentUserIdProvider } from '../../account/session/authController.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppEvent, AppEventBus } from '../../core/events.ts';
import { AppLogger } from '../../core/log.ts';
import { Controller, container, controllerProvider } from '../../core/state.ts';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { isOfThisAccount, nextRevision } from '../revisions.ts';
import { isRoleGone, isUnderReview, RoleRepository, type RoleListItem } from './roles.ts';

/*
 * Which roles the signed-in person likes, and how many others do: one state by role id for the whole app. Whoever
 * loads roles hands them to `seedFromRoles`; whoever shows one asks `useRoleLike`.
 */

interface RoleInteractionState {
  readonly liked: boolean;
  readonly likeCount: number;
  /** A change is on its way. */
  readonly pending: boolean;
  /** When the person has changed it, or the service was asked, as a revision. */
  readonly revision: number;
}

/** Carries a role as it is after a like, or after one was taken back. */
export const roleLikeChanged = new AppEvent<RoleListItem>('RoleLikeChangedEvent');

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
    const isNewer = ({ roleId }: RoleListItem) => {
      const entry = this.state.get(roleId);
      return !entry || (!entry.pending && entry.revision <= requested);
    };
    this.#write(
      roles.filter(isNewer).map(({ roleId, liked, likeCount }) => {
        return [roleId, { liked, likeCount, pending: false, revision: requested }] as const;
      }),
    );
  }

  /**
   * Likes a role, or takes the like back. Answers nothing where that was left out, since a change is on its way
   * already or nobody is signed in any more; else whether the service has done it, or why not.
   */
  async toggleLike(role: RoleListItem): Promise<{ readonly problem?: string } | undefined> {
    const { ref } = this;
    const { roleId } = role;
    const before = this.state.get(roleId) ?? { ...role, pending: false, revision: 0 };
    if (before.pending || !container.read(currentUserIdProvider)) return undefined;
    const liked = !before.liked;
    const likeCount = Math.max(0, before.likeCount + (liked ? 1 : -1));
    this.#settle(role, { liked, likeCount, pending: true });
    const result = await RoleRepository.setLiked(roleId, liked);
    if (!ref.isCurrent) return undefined;
    if (result.success) {
      const { data } = result;
      this.#settle(role, { liked: data.liked, likeCount: data.likeCount ?? likeCount, pending: false });
      return {};
    }
    this.#settle(role, { liked: before.liked, likeCount: before.likeCount, pending: false });
    AppLogger.error(
      `[角色互动][RoleInteractionController.toggleLike] 点赞状态提交失败并回滚，角色ID: ${roleId}`,
      result.message,
    );
    return { problem: result.message || '点赞失败，请稍后重试' };
  }

  #settle(role: RoleListItem, like: Omit<RoleInteractionState, 'revision'>): void {
    this.#write([[role.roleId, { ...like, revision: nextRevision() }]]);
    AppEventBus.fire(roleLikeChanged, { ...role, liked: like.liked, likeCount: like.likeCount });
  }

  #write(entries: readonly (readonly [string, RoleInteractionState])[]): void {
    if (entries.length === 0) return;
    const next = new Map(this.state);
    for (const [roleId, entry] of entries) {
      next.delete(roleId);
      next.set(roleId, entry);
    }
    this.state = new Map([...next].slice(-mostEntries));
  }
}

export const roleInteractionControllerProvider = controllerProvider(
  'roleInteractionControllerProvider',
  () => new RoleInteractionController(),
);

/** The like of a role as the person sees it. */
export function useRoleLike({ roleId, liked, likeCount }: RoleListItem) {
  return useSelected(
    roleInteractionControllerProvider,
    (all) => all.get(roleId) ?? { liked, likeCount, pending: false },
  );
}

/** Why nobody can like a role, or nothing where they can. */
function roleInteractionBlockReason(role: RoleListItem): string | undefined {
  if (isRoleGone(role)) return '该角色当前不可互动';
  if (isUnderReview(role)) return '角色审核中，暂不可互动';
  if (role.lifecycle === 'rejected') return '角色审核未通过，暂不可互动';
  return role.isPrivate ? '私密角色暂不可互动' : undefined;
}

interface LikeOptions {
  /** Who may like it from here. */
  readonly guard?: () => Promise<boolean>;
  readonly fromPage?: string;
}

/** What a tap on the like button of a role does. */
export async function guardedToggleRoleLike(
  role: RoleListItem,
  { guard = guardCommunityAction, fromPage }: LikeOptions = {},
): Promise<void> {
  const reason = roleInteractionBlockReason(role);
  if (reason !== undefined) {
    showOverlayToast(reason);
    return;
  }
  if (!(await guard())) return;
  const likes = container.controller(roleInteractionControllerProvider);
  const wasLiked = likes.state.get(role.roleId)?.liked ?? role.liked;
  const outcome = await likes.toggleLike(role);
  TrackingService.track('role_like_result', {
    role_id: role.roleId,
    target_state: wasLiked ? 'unliked' : 'liked',
    ...(fromPage !== undefined && { from_page: fromPage }),
    result: outcome ? (outcome.problem === undefined ? 'success' : 'failed') : 'ignored',
    ...(outcome?.problem !== undefined && fromPage === undefined && { error_code: 'operation_failed' }),
  });
  if (outcome?.problem !== undefined) showOverlayToast(outcome.problem);
}
