import { guardCommunityAction } from '../../account/guards.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppEvent, AppEventBus } from '../../core/events.ts';
import { AppLogger } from '../../core/log.ts';
import { container, controllerProvider } from '../../core/state.ts';
import { showFavoriteSuccessNotice, showOverlayToast } from '../../ui/notices.tsx';
import type { ApiResult } from '../../data/repository.ts';
import { ToggleController, toggleTo } from '../toggles.ts';
import { InteractionRepository } from './interactionCalls.ts';
import { WorkRepository, type Work } from './works.ts';

type Collection = Pick<Work, 'collected' | 'collectCount'>;

export const workCollectChanged = new AppEvent<{ readonly workId: number; readonly collected: boolean }>(
  'WorkCollectChangedEvent',
);

/** The collections of the signed-in user, by work id. */
class CollectionController extends ToggleController<number, Collection> {
  protected override async load(workId: number): Promise<ApiResult<Collection>> {
    const result = await WorkRepository.fetchWorkDetail(workId);
    if (!result.success) return result;
    const { collected, work } = result.data;
    return { success: true, data: { collected, collectCount: work.collectCount } };
  }

  protected override onCorrected(workId: number, { collected }: Collection): void {
    AppEventBus.fire(workCollectChanged, { workId, collected });
  }

  /** Lists may lack this data, so they only fill gaps; a work's own page overrides. */
  seedFromWorks(
    works: readonly (Collection & { readonly id: number })[],
    requested: number,
    isDetail: boolean,
  ) {
    const fetched = works.filter(({ id }) => isDetail || !this.state.has(id));
    this.seed(
      requested,
      fetched.map(({ id, collected, collectCount }) => [id, { collected, collectCount }]),
    );
  }

  /** Resolves to whether the work is collected now, or to undefined if nothing has changed. */
  async toggleCollect(workId: number, shown: Collection): Promise<boolean | undefined> {
    const collected = !shown.collected;
    const collectCount = Math.max(0, shown.collectCount + (collected ? 1 : -1));
    const result = await this.toggle(workId, shown, 'collected', { collected, collectCount }, () =>
      toggleTo(collected, () => InteractionRepository.collect(workId)),
    );
    if (!result) return undefined;
    if (!result.success) {
      AppLogger.error(
        `[作品互动][InteractionController.toggleCollect] 收藏状态切换失败，作品ID: ${workId}`,
        result.message,
      );
      showOverlayToast(result.message || '操作失败，请稍后重试');
      return undefined;
    }
    const now = this.state.get(workId)!.value.collected;
    AppEventBus.fire(workCollectChanged, { workId, collected: now });
    TrackingService.track(now ? 'work_favorite' : 'work_unfavorite', { work_id: workId });
    return now;
  }
}

export const collectionControllerProvider = controllerProvider(
  'collectionControllerProvider',
  () => new CollectionController(),
);

/** Handles a tap on the button that collects a work. */
export async function guardedToggleCollect(workId: number, shown: Collection): Promise<void> {
  if (!(await guardCommunityAction())) return;
  const isCollected = await container.controller(collectionControllerProvider).toggleCollect(workId, shown);
  if (isCollected) showFavoriteSuccessNotice();
}
