import { currentUserIdProvider } from '../account/session/authController.ts';
import { AppEventBus } from '../core/events.ts';
import { PagedListController, type ListLabels, type PagedListState } from '../data/pagedList.ts';
import type { ApiResult, CursorPage } from '../data/repository.ts';
import type { Drafts, SavedDraft } from './drafts.ts';

/** The drafts saved on this device. */
export class DraftListController extends PagedListController<SavedDraft> {
  protected override readonly owner = currentUserIdProvider;
  readonly #drafts: Drafts;

  constructor(drafts: Drafts, labels: ListLabels) {
    super(labels);
    this.#drafts = drafts;
  }

  override build(): PagedListState<SavedDraft> {
    this.ref.onDispose(AppEventBus.listen(this.#drafts.changed, () => void this.restart()));
    return super.build();
  }

  protected override async fetchPage(): Promise<ApiResult<CursorPage<SavedDraft>>> {
    return { success: true, data: { items: await this.#drafts.list(), nextCursor: 0, body: {} } };
  }

  protected override itemsOf({ items }: CursorPage<SavedDraft>): readonly SavedDraft[] {
    return items;
  }

  protected override keyOf({ id }: SavedDraft): string {
    return id;
  }
}
