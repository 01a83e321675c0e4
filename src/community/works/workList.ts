import { currentUserIdProvider } from '../../account/session/authController.ts';
import { AppEventBus } from '../../core/events.ts';
import { container } from '../../core/state.ts';
import { PagedListController, type PagedListState } from '../../data/pagedList.ts';
import type { ApiResult, Cursor, CursorPage } from '../../data/repository.ts';
import { nextRevision } from '../revisions.ts';
import { interactionControllerProvider } from './interactions.ts';
import { toWorkCard, workDeleted, WorkRepository, type Work, type WorkViewModel } from './works.ts';

/**
 * A list of works, shown as cards. It follows what people do elsewhere, they delete works and block authors, and
 * hands on what the service says of likes.
 */
export abstract class WorkListController extends PagedListController<WorkViewModel, Work> {
  /** When the last page was asked for, as a revision. */
  protected requested = 0;

  protected abstract fetchWorks(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<Work>>>;

  override build(): PagedListState<WorkViewModel> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.onDispose(AppEventBus.listen(workDeleted, (id) => this.removeDeleted(String(id))));
    this.hideBlocked();
    return super.build();
  }

  protected override fetchPage(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<Work>>> {
    this.requested = nextRevision();
    return this.fetchWorks(cursor);
  }

  /** Only the page that was asked for last is taken. */
  protected override itemsOf(page: CursorPage<Work>): readonly WorkViewModel[] {
    container.controller(interactionControllerProvider).seedFromWorks(page.items, this.requested);
    return this.cardsOf(page);
  }

  protected cardsOf(page: CursorPage<Work>): readonly WorkViewModel[] {
    return page.items.map((work) => toWorkCard(work));
  }

  /** Asks the service for one work, for lists that show it from now on. */
  protected async fetchCard(workId: number): Promise<WorkViewModel | undefined> {
    const { ref } = this;
    const requested = nextRevision();
    const result = await WorkRepository.fetchWorkDetail(workId, { isView: false });
    if (!result.success || !ref.isCurrent) return undefined;
    const { work, liked, collected } = result.data;
    const seen = { ...work, liked, collected };
    container.controller(interactionControllerProvider).seedFromWorks([seen], requested, { isDetail: true });
    return toWorkCard(seen);
  }

  protected override keyOf(card: WorkViewModel): string {
    return card.id;
  }

  protected override authorOf(card: WorkViewModel): number {
    return card.authorId;
  }
}
