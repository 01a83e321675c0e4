/*
 * Provides the paged lists of the people a user follows and of those who follow them, with one
 * controller for each pair of user and kind. Pages come from `PeopleRepository`, while follow
 * events keep the user's own following list up to date.
 */
import { currentUserIdProvider } from '../../account/session/authController.ts';
import { userFollowChanged } from '../../community/people/follow.ts';
import { PeopleRepository, type FollowListKind, type UserProfile } from '../../community/people/people.ts';
import { PeopleListController } from '../../community/people/peopleList.ts';
import { AppEventBus } from '../../core/events.ts';
import { container, controllerProvider, family } from '../../core/state.ts';
import type { PagedListState } from '../../data/pagedList.ts';
import type { Cursor } from '../../data/repository.ts';

const limit = 20;

class FollowListController extends PeopleListController {
  readonly #userId: number;
  readonly #kind: FollowListKind;

  constructor(userId: number, kind: FollowListKind) {
    const label = { following: '关注列表', followers: '粉丝列表' }[kind];
    super({ tag: label, name: 'FollowListController', subject: `用户ID: ${userId}` });
    this.#userId = userId;
    this.#kind = kind;
  }

  override build(): PagedListState<UserProfile> {
    this.ref.onDispose(
      AppEventBus.listen(userFollowChanged, ({ userId, following }) => {
        // Read at each event, so a change of account counts. The event's `userId` is the person
        // followed or unfollowed, while `this.#userId` owns the list.
        const isOwn = container.read(currentUserIdProvider) === this.#userId;
        if (!isOwn || this.#kind !== 'following') return;
        // An id is too little to show a new person, so following reloads the list; unfollowing can
        // simply filter it.
        if (following) void this.renew();
        else this.change({ items: this.state.items.filter(({ id }) => id !== userId) });
      }),
    );
    return super.build();
  }

  protected override fetchPeople(cursor: Cursor | undefined) {
    return PeopleRepository.fetchFollows(this.#userId, this.#kind, { cursor, limit });
  }
}

export const followListProvider = family((userId: number, kind: FollowListKind) =>
  controllerProvider(`followListProvider(${userId}, ${kind})`, () => new FollowListController(userId, kind)),
);
