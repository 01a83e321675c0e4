import { currentUserIdProvider } from '../../account/session/authController.ts';
import { PagedListController, type PagedListState } from '../../data/pagedList.ts';
import type { CursorPage } from '../../data/repository.ts';
import type { UserProfile } from './people.ts';

/** A list of people, as the signed-in person sees them. */
export abstract class PeopleListController extends PagedListController<UserProfile> {
  override build(): PagedListState<UserProfile> {
    this.ref.watch(currentUserIdProvider);
    this.hideBlocked();
    return super.build();
  }

  protected override itemsOf({ items }: CursorPage<UserProfile>): readonly UserProfile[] {
    return items;
  }

  protected override keyOf({ id }: UserProfile): number {
    return id;
  }

  protected override authorOf({ id }: UserProfile): number {
    return id;
  }
}
