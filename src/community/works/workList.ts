import { AppEventBus } from '../../core/events.ts';
import { PagedListController, type PagedListState } from '../../data/pagedList.ts';
import type { CursorPage } from '../../data/repository.ts';
import { userBlockChanged } from '../../data/user.ts';
import { toWorkCard, workDeleted, type Work, type WorkViewModel } from './works.ts';

/** A list of works, shown as cards. It follows what people do elsewhere: they delete works and block authors. */
export abstract class WorkListController extends PagedListController<WorkViewModel, Work> {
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

  protected override itemsOf(page: CursorPage<Work>): readonly WorkViewModel[] {
    return page.items.map((work) => toWorkCard(work));
  }

  protected override keyOf(card: WorkViewModel): string {
    return card.id;
  }

  protected override authorOf(card: WorkViewModel): number {
    return card.authorId;
  }
}
