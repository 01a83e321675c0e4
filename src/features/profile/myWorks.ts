/*
 * Keeps the signed-in user's own lists of published, liked and collected works in step with what
 * happens elsewhere in the app. Each controller registers its event listeners in `build` before
 * the base class builds the list, and drops them on dispose. Events carry only ids, so a new
 * work's card is fetched first, and the state is looked at again after that wait. Likes and pins
 * need extra care, since a page or an answer from the service may arrive after a newer local
 * change.
 */
import { currentUserIdProvider } from '../../account/session/authController.ts';
import { collectionControllerProvider, workCollectChanged } from '../../community/works/collections.ts';
import { interactionControllerProvider, workLikeChanged } from '../../community/works/interactions.ts';
import { workPublished, workSyncRequested } from '../../community/works/publishing.ts';
import { WorkListController } from '../../community/works/workList.ts';
import { WorkRepository, type WorkViewModel } from '../../community/works/works.ts';
import { AppEventBus } from '../../core/events.ts';
import { container, controllerProvider } from '../../core/state.ts';
import type { PagedListState } from '../../data/pagedList.ts';
import { showTruth, type ApiResult, type Cursor } from '../../data/repository.ts';

const limit = 20;

/** Works that the user has published, liked or collected. These lists live until the account changes. */
abstract class OwnListController extends WorkListController {
  protected override readonly owner = currentUserIdProvider;

  protected get userId(): number {
    // Needs a signed-in user: `!` only silences the type check, and a missing id would go straight
    // into the request.
    return container.read(currentUserIdProvider)!;
  }

  protected isListed(workId: number): boolean {
    // Events carry numeric ids and cards carry strings, hence the conversion.
    return this.state.items.some(({ id }) => id === String(workId));
  }

  protected remove(workId: number): void {
    // Without this check, each event about an unlisted work would still set a new array and change
    // the state.
    if (this.isListed(workId)) {
      this.change({ items: this.state.items.filter(({ id }) => id !== String(workId)) });
    }
  }

  /** Puts a new work at the top. A list that failed to load stays as it is, and shows its error. */
  protected async add(workId: number, isStillWanted: () => boolean): Promise<void> {
    const { isLoading, nextCursor } = this.state;
    // While the list is loading the work is accepted, whatever the cursor.
    if (this.isListed(workId) || (!isLoading && nextCursor === undefined)) return;
    const card = await this.fetchCard(workId);
    // The list may have changed during the fetch: a second event could have added the same work,
    // or the user could have taken the like back.
    if (card && !this.isListed(workId) && isStillWanted())
      this.change({ items: [card, ...this.state.items] });
  }
}

class MinePublishedController extends OwnListController {
  constructor() {
    super({ tag: '我的已发布', name: 'MinePublishedController', refreshFailure: '获取作品失败，请重试' });
  }

  override build(): PagedListState<WorkViewModel> {
    const { ref } = this;
    for (const event of [workPublished, workSyncRequested]) {
      ref.onDispose(AppEventBus.listen(event, ({ workId }) => void this.#syncWork(workId)));
    }
    return super.build();
  }

  protected override fetchWorks(cursor: Cursor | undefined) {
    return WorkRepository.fetchUserWorks(this.userId, { cursor, limit });
  }

  /** Shows the new order at once, and restores the old one if the service refuses. */
  async togglePin(work: WorkViewModel): Promise<ApiResult<boolean>> {
    // Kept from before the request, to tell afterwards whether this build of the list is still the
    // current one.
    const { ref } = this;
    const before = this.state.items;
    const isPinned = !work.isPinned;
    const changed = { ...work, isPinned };
    const others = before.filter(({ id }) => id !== work.id);
    // Pinned works stand in front, the latest `displayTime` first. Pinning a work with time 5
    // beside pinned ones with 9 and 3 gives 9, 5, 3, followed by the unpinned works.
    const pinned = [changed, ...others.filter((other) => other.isPinned)].toSorted((one, other) =>
      one.displayTime < other.displayTime ? 1 : -1,
    );
    // An unpinned work keeps its place for now and only loses its mark; the refresh below moves
    // it.
    const items = isPinned
      ? [...pinned, ...others.filter((other) => !other.isPinned)]
      : before.map((item) => (item.id === work.id ? changed : item));
    this.change({ items });
    const result = await WorkRepository.pinWork(Number(work.id), isPinned);
    if (!ref.isCurrent) return result;
    void showTruth(
      result,
      () => WorkRepository.fetchWorkDetail(Number(work.id)),
      () => void this.refresh({ isSilent: true }),
    );
    // The old order returns only if the array is still the very one set above. If something else
    // changed it meanwhile, restoring would undo that too, so the list is refreshed instead.
    if (!result.success && this.state.items === items) this.change({ items: before });
    // Only the service knows the position of an unpinned work.
    else if (!result.success || !isPinned) await this.refresh({ isSilent: true });
    return result;
  }

  async #syncWork(workId: number): Promise<void> {
    const card = await this.fetchCard(workId);
    if (!card) return;
    // Read after the fetch, so that changes made during it aren't lost.
    const { items } = this.state;
    if (this.isListed(workId)) {
      this.change({ items: items.map((item) => (item.id === card.id ? card : item)) });
      return;
    }
    // A new work goes below the pinned ones: with two pinned works in front, it gets index 2. If
    // no work is unpinned, -1 turns into the end of the list, which is 0 when it is empty.
    const firstUnpinned = items.findIndex(({ isPinned }) => !isPinned);
    this.change({ items: items.toSpliced(firstUnpinned < 0 ? items.length : firstUnpinned, 0, card) });
  }
}

export const minePublishedControllerProvider = controllerProvider(
  'minePublishedControllerProvider',
  () => new MinePublishedController(),
);

class MineLikedController extends OwnListController {
  constructor() {
    super({ tag: '我的赞过', name: 'MineLikedController', refreshFailure: '获取赞过作品失败，请重试' });
  }

  override build(): PagedListState<WorkViewModel> {
    this.ref.onDispose(
      AppEventBus.listen(workLikeChanged, ({ workId, liked, confirmed }) => {
        // An unlike removes the card at once, but a like waits for its confirmation. The callback
        // checks the like again once the card has arrived.
        if (!liked) this.remove(workId);
        else if (confirmed) void this.add(workId, () => this.#likeOf(workId)?.liked === true);
      }),
    );
    return super.build();
  }

  protected override fetchWorks(cursor: Cursor | undefined) {
    return WorkRepository.fetchLikedWorks(this.userId, { cursor, limit });
  }

  /** The page may be older than the latest likes: add works liked since, and drop those no longer liked. */
  protected override merge(
    shown: readonly WorkViewModel[],
    fetched: readonly WorkViewModel[],
  ): readonly WorkViewModel[] {
    const isNewer = ({ id }: WorkViewModel) => {
      const like = this.#likeOf(Number(id));
      return like !== undefined && like.liked && like.localRevision > this.requested;
    };
    // With nothing shown before, the fetched page would replace the list, so works liked since the
    // request are carried over from the state.
    const newer = shown.length > 0 ? [] : this.state.items.filter(isNewer);
    // Only a record that says "not liked" drops a work. Works without a record stay, since
    // `undefined` isn't `false`.
    return super
      .merge([...newer, ...shown], fetched)
      .filter(({ id }) => this.#likeOf(Number(id))?.liked !== false);
  }

  #likeOf(workId: number) {
    return container.read(interactionControllerProvider).get(workId);
  }
}

export const mineLikedControllerProvider = controllerProvider(
  'mineLikedControllerProvider',
  () => new MineLikedController(),
);

class MineCollectedController extends OwnListController {
  constructor() {
    super({ tag: '我的收藏', name: 'MineCollectedController', refreshFailure: '获取收藏作品失败，请重试' });
  }

  override build(): PagedListState<WorkViewModel> {
    // A work without a record counts as not collected, so its card isn't added.
    const isCollected = (workId: number) =>
      container.read(collectionControllerProvider).get(workId)?.value.collected === true;
    this.ref.onDispose(
      AppEventBus.listen(workCollectChanged, ({ workId, collected }) => {
        if (collected) void this.add(workId, () => isCollected(workId));
        else this.remove(workId);
      }),
    );
    return super.build();
  }

  protected override fetchWorks(cursor: Cursor | undefined) {
    return WorkRepository.fetchCollectedWorks(this.userId, { cursor, limit });
  }
}

export const mineCollectedControllerProvider = controllerProvider(
  'mineCollectedControllerProvider',
  () => new MineCollectedController(),
);
