import { currentUserIdProvider, isLoggedIn } from '../../account/session/authController.ts';
import { followControllerProvider, userFollowChanged } from '../../community/people/follow.ts';
import { PeopleRepository, type UserProfile } from '../../community/people/people.ts';
import { nextRevision } from '../../community/revisions.ts';
import { WorkListController } from '../../community/works/workList.ts';
import { WorkRepository } from '../../community/works/works.ts';
import { AppEventBus } from '../../core/events.ts';
import { AppLogger } from '../../core/log.ts';
import type { AsyncValue } from '../../core/container.ts';
import { AsyncController, container, controllerProvider, family } from '../../core/state.ts';
import { dataOf, isNotFound, type Cursor } from '../../data/repository.ts';
import { userBlockChanged } from '../../data/user.ts';

/** Reloads a profile whenever the user follows or blocks its owner, anywhere in the app. */
class UserProfileController extends AsyncController<UserProfile> {
  readonly #userId: number;

  constructor(userId: number) {
    super();
    this.#userId = userId;
  }

  override build(): AsyncValue<UserProfile> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    // Only the service knows whether they follow back, and which follows a block has removed.
    const reload = ({ userId }: { readonly userId: number }) => {
      if (userId === this.#userId) void this.renew();
    };
    ref.onDispose(AppEventBus.listen(userFollowChanged, reload));
    ref.onDispose(AppEventBus.listen(userBlockChanged, reload));
    return super.build();
  }

  protected override async load(): Promise<UserProfile> {
    const requested = nextRevision();
    const [profile, hasBlocked] = await Promise.all([
      PeopleRepository.getUserProfile(this.#userId),
      isLoggedIn() ? PeopleRepository.hasBlocked(this.#userId) : undefined,
    ]);
    if (!profile.success) {
      AppLogger.warning(
        `[用户主页资料][UserProfileController._fetchProfile] 获取用户资料失败，用户ID: ${this.#userId}，原因: ${profile.message || '未知'}`,
      );
    }
    const { blacklistRelation, ...user } = dataOf(profile, '获取用户资料失败');
    container.controller(followControllerProvider).seedFromPeople([user], requested);
    return { ...user, blacklistRelation: hasBlocked?.success ? hasBlocked.data : blacklistRelation };
  }

  /** The account was deleted, or its owner has blocked the user. */
  protected override isGone(error: unknown): boolean {
    return isNotFound(error);
  }
}

export const userProfileControllerProvider = family((userId: number) =>
  controllerProvider(`userProfileControllerProvider(${userId})`, () => new UserProfileController(userId)),
);

const limit = 20;

class UserProfileWorksController extends WorkListController {
  readonly #userId: number;

  constructor(userId: number) {
    super({
      tag: '用户主页作品',
      name: 'UserProfileWorksController',
      subject: `用户ID: ${userId}`,
      refreshFailure: '获取作品失败，请重试',
    });
    this.#userId = userId;
  }

  protected override fetchWorks(cursor: Cursor | undefined) {
    return WorkRepository.fetchUserWorks(this.#userId, { cursor, limit });
  }
}

export const userProfileWorksControllerProvider = family((userId: number) =>
  controllerProvider(
    `userProfileWorksControllerProvider(${userId})`,
    () => new UserProfileWorksController(userId),
  ),
);
