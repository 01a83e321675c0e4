import { AppEventBus } from '../../core/events.ts';
import { container } from '../../core/state.ts';
import { PagedListController, type PagedListState } from '../../data/pagedList.ts';
import type { ApiResult, Cursor, CursorPage } from '../../data/repository.ts';
import { userBlockChanged } from '../../data/user.ts';
import { interactionControllerProvider, nextRevision } from './interactions.ts';
import { toWorkCard, workDeleted, type Work, type WorkViewModel } from './works.ts';

/**
 * A list of works, shown as cards. It follows what people do elsewhere, they delete works and block authors, and
 * hands on what the service says of likes.
 */
export abstract class WorkListController extends PagedListController<WorkViewModel, Work> {
  #requested = 0;

  protected abstract fetchWorks(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<Work>>>;

  override build(): PagedListState<WorkViewModel> {
    const { ref } = this;
    ref.onDispose(AppEventBus.listen(workDeleted, (id) => this.removeDeleted(String(id))));
    ref.onDispose(
      AppEventBus.listen(
        userBlockChanged,
        ({ userId, blocked }) => void this.setAuthorHidden(userId, blocked),
      ),
    );
    return super.build();
  }

  protected override fetchPage(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<Work>>> {
    this.#requested = nextRevision();
    return this.fetchWorks(cursor);
  }

  /** Only the page that was asked for last is taken. */
  protected override itemsOf(page: CursorPage<Work>): readonly WorkViewModel[] {
    container.controller(interactionControllerProvider).seedFromWorks(page.items, this.#requested);
    return this.cardsOf(page);
  }

  protected cardsOf(page: CursorPage<Work>): readonly WorkViewModel[] {
    return page.items.map((work) => toWorkCard(work));
  }

  protected override keyOf(card: WorkViewModel): string {
    return card.id;
  }

  protected override authorOf(card: WorkViewModel): number {
    return card.authorId;
  }
}
