/*
 * Loads pages of user profiles for the lists built on it and hands each accepted page to the
 * follow controller. A subclass supplies the request in `fetchPeople`. `fetchPage` notes a
 * revision before that request, and `itemsOf` passes it on with the people who came back.
 */
import { currentUserIdProvider } from '../../account/session/authController.ts';
import { PagedListController, type PagedListState } from '../../data/pagedList.ts';
import { container } from '../../core/state.ts';
import type { ApiResult, Cursor, CursorPage } from '../../data/repository.ts';
import { nextRevision } from '../revisions.ts';
import { followControllerProvider } from './follow.ts';
import type { UserProfile } from './people.ts';

/** Base of all lists of people. Passes the follow states it loads to `FollowController`. */
export abstract class PeopleListController extends PagedListController<UserProfile> {
  #requested = 0;

  protected abstract fetchPeople(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<UserProfile>>>;

  override build(): PagedListState<UserProfile> {
    this.ref.watch(currentUserIdProvider);
    this.hideBlocked();
    return super.build();
  }

  protected override fetchPage(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<UserProfile>>> {
    // Must come before the request. If the request has revision 5 and the user follows somebody at
    // 6, the answer still counts as older than that action.
    this.#requested = nextRevision();
    return this.fetchPeople(cursor);
  }

  /** Only called for the latest request, so `#requested` belongs to this page. */
  protected override itemsOf({ items }: CursorPage<UserProfile>): readonly UserProfile[] {
    container.controller(followControllerProvider).seedFromPeople(items, this.#requested);
    return items;
  }

  protected override keyOf({ id }: UserProfile): number {
    return id;
  }

  protected override authorOf({ id }: UserProfile): number {
    return id;
  }
}
