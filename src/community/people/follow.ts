import { guardCommunityAction } from '../../account/guards.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppEvent, AppEventBus } from '../../core/events.ts';
import { AppLogger } from '../../core/log.ts';
import { container, controllerProvider } from '../../core/state.ts';
import type { ApiResult } from '../../data/repository.ts';
import { userBlockChanged } from '../../data/user.ts';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { ToggleController, toggleTo } from '../toggles.ts';
import { PeopleRepository, type UserProfile } from './people.ts';

export const userFollowChanged = new AppEvent<{
  readonly userId: number;
  readonly following: boolean;
}>('UserFollowChangedEvent');

interface Follow {
  readonly following: boolean;
}

/** The follows of the signed-in user, by user id. */
class FollowController extends ToggleController<number, Follow> {
  override build() {
    this.ref.onDispose(
      AppEventBus.listen(userBlockChanged, ({ userId, blocked }) => {
        if (blocked) this.change(userId, { following: false });
        const ended = blocked ? endFollow(userId) : Promise.resolve();
        void ended.then(() => container.controller(authControllerProvider).refreshUserDeduped());
      }),
    );
    return super.build();
  }

  protected override async load(userId: number): Promise<ApiResult<Follow>> {
    const result = await PeopleRepository.getUserProfile(userId);
    return result.success
      ? { success: true, data: { following: result.data.followState !== 'none' } }
      : result;
  }

  protected override onCorrected(userId: number, { following }: Follow): void {
    // The signed-in user's record has the number of people they follow.
    void container.controller(authControllerProvider).refreshUserDeduped();
    AppEventBus.fire(userFollowChanged, { userId, following });
  }

  seedFromPeople(people: readonly Pick<UserProfile, 'id' | 'followState'>[], requested: number): void {
    this.seed(
      requested,
      people.map(({ id, followState }) => [id, { following: followState !== 'none' }]),
    );
  }

  /** Resolves to whether the user follows them now, or to undefined if nothing has changed. */
  async toggleFollow(userId: number, shown: boolean): Promise<boolean | undefined> {
    const wanted = { following: !shown };
    const result = await this.toggle(userId, { following: shown }, 'following', wanted, () =>
      toggleTo(!shown, () => PeopleRepository.toggleUserFollow(userId)),
    );
    if (!result) return undefined;
    if (!result.success) {
      AppLogger.error(
        `[FollowController][toggleFollow] 关注状态切换失败，目标用户ID: ${userId}`,
        result.message || '关注状态切换失败',
      );
      return undefined;
    }
    const { following } = this.state.get(userId)!.value;
    this.onCorrected(userId, { following });
    TrackingService.track(following ? 'user_follow' : 'user_unfollow', { target_user_id: userId });
    return following;
  }
}

export const followControllerProvider = controllerProvider(
  'followControllerProvider',
  () => new FollowController(),
);

/** Blocking somebody usually unfollows them, but not on every service. */
async function endFollow(userId: number): Promise<void> {
  const profile = await PeopleRepository.getUserProfile(userId);
  if (profile.success && profile.data.following)
    await toggleTo(false, () => PeopleRepository.toggleUserFollow(userId));
}

/** The follower count, corrected if the viewer has followed or unfollowed since the record was loaded. */
export function useFollowerCount(user: UserProfile | undefined): number {
  const wasFollowed = user !== undefined && user.followState !== 'none';
  const isFollowed = useSelected(
    followControllerProvider,
    (all) => (user && all.get(user.id)?.value.following) ?? wasFollowed,
  );
  return Math.max(0, (user?.followerCount ?? 0) + Number(isFollowed) - Number(wasFollowed));
}

/** Handles a tap on a follow button. */
export async function guardedToggleFollow(userId: number, shown: boolean): Promise<void> {
  if (!(await guardCommunityAction())) return;
  await container.controller(followControllerProvider).toggleFollow(userId, shown);
  const now = container.read(followControllerProvider).get(userId)?.value.following;
  if (now === shown) showOverlayToast('操作失败，请稍后重试');
}
