import { guardCommunityAction, isBanned } from '../../account/guards.ts';
import { authControllerProvider, currentUserIdProvider } from '../../account/session/authController.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppEvent, AppEventBus } from '../../core/events.ts';
import { AppLogger } from '../../core/log.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { userBlockChanged } from '../../data/user.ts';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { isOfThisAccount, nextRevision } from '../revisions.ts';
import { PeopleRepository, type UserProfile } from './people.ts';

/*
 * Whom the signed-in person follows, as far as that was changed or looked up since they signed in: one state by
 * user id for the whole app. Whoever loads people hands them to `seedFromPeople`, since other devices follow, too.
 */

interface FollowEntry {
  readonly following: boolean;
  /** A change is on its way. */
  readonly pending: boolean;
  /** When this was last changed. */
  readonly revision: number;
}

export const userFollowChanged = new AppEvent<{
  readonly userId: number;
  readonly following: boolean;
}>('UserFollowChangedEvent');

class FollowController extends Controller<ReadonlyMap<number, FollowEntry>> {
  override build(): ReadonlyMap<number, FollowEntry> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.onDispose(
      AppEventBus.listen(userBlockChanged, ({ userId, blocked }) => {
        // Blocking ends the follow on the service, too.
        if (blocked) this.#setFollowing(userId, false);
        void container.controller(authControllerProvider).refreshUserDeduped();
      }),
    );
    return new Map();
  }

  /** Takes over what the service says of people, unless the person has done something since `requested`, a revision. */
  seedFromPeople(people: readonly Pick<UserProfile, 'id' | 'followState'>[], requested: number): void {
    if (!isOfThisAccount(requested)) return;
    const next = new Map(this.state);
    for (const { id, followState } of people) {
      const following = followState !== 'none';
      const entry = next.get(id);
      if (entry && (entry.pending || entry.revision > requested || entry.following === following)) continue;
      next.set(id, { following, pending: false, revision: requested });
    }
    this.state = next;
  }

  #setFollowing(userId: number, following: boolean, pending = false): void {
    const entry = this.state.get(userId);
    if (entry?.following === following && entry.pending === pending) return;
    this.state = new Map(this.state).set(userId, { following, pending, revision: nextRevision() });
  }

  /**
   * Follows somebody, or no longer; `shown` is what the person has seen. Answers how it now is, or nothing where
   * that has failed or another change is still on its way.
   */
  async toggleFollow(userId: number, shown: boolean): Promise<boolean | undefined> {
    const { ref } = this;
    const user = container.read(authControllerProvider).value?.user;
    const entry = this.state.get(userId);
    if (!user || isBanned(user) || entry?.pending) return undefined;
    const before = entry?.following ?? shown;
    this.#setFollowing(userId, !before, true);
    let result = await PeopleRepository.toggleUserFollow(userId);
    // The service only turns it over, and another device may have been quicker, or an answer was lost.
    if (result.success && result.data === before) result = await PeopleRepository.toggleUserFollow(userId);
    if (!ref.isCurrent) return undefined;
    if (!result.success) {
      AppLogger.error(
        `[FollowController][toggleFollow] 关注状态切换失败，目标用户ID: ${userId}`,
        result.message || '关注状态切换失败',
      );
      this.#setFollowing(userId, before);
      return undefined;
    }
    const following = result.data;
    this.#setFollowing(userId, following);
    // The person's own record counts whom they follow.
    void container.controller(authControllerProvider).refreshUserDeduped();
    AppEventBus.fire(userFollowChanged, { userId, following });
    TrackingService.track(following ? 'user_follow' : 'user_unfollow', { target_user_id: userId });
    return following;
  }
}

export const followControllerProvider = controllerProvider(
  'followControllerProvider',
  () => new FollowController(),
);

/** How many follow somebody: their record may be older than the person's tap. */
export function useFollowerCount(user: UserProfile | undefined): number {
  const wasFollowed = user !== undefined && user.followState !== 'none';
  const isFollowed = useSelected(
    followControllerProvider,
    (all) => (user && all.get(user.id)?.following) ?? wasFollowed,
  );
  return Math.max(0, (user?.followerCount ?? 0) + Number(isFollowed) - Number(wasFollowed));
}

/** What a tap on a follow button does: only members may follow, and hear when it has failed. */
export async function guardedToggleFollow(userId: number, shown: boolean): Promise<boolean | undefined> {
  if (!(await guardCommunityAction())) return undefined;
  const following = await container.controller(followControllerProvider).toggleFollow(userId, shown);
  const isPending = container.read(followControllerProvider).get(userId)?.pending;
  if (following === undefined && !isPending) showOverlayToast('操作失败，请稍后重试');
  return following;
}
