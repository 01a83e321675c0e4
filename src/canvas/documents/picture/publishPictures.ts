/*
 * Shares the canvases out to one or two lanes, which take the next index from a common counter and
 * store each result under that index. So the pictures keep the order of the canvases, whichever
 * finishes first. Messages about failures wait until all lanes have ended.
 */
import { userMessage } from '../../../core/problem.ts';
import type { LibraryPick } from '../../../media/studioPicks.ts';
import { showLoading } from '../../../ui/loading.tsx';
import { showOverlayToast } from '../../../ui/notices.tsx';
import type { CanvasDocumentMeta } from '../canvasList.ts';
import { CanvasCompositeService, smallCanvas } from './composite.ts';

/** Flattens the canvases while showing progress. Leaves out those that fail, and says so. */
export async function picturesForPublishing(
  canvases: readonly CanvasDocumentMeta[],
): Promise<readonly LibraryPick[]> {
  // A single large canvas limits the whole batch to one lane.
  const lanes = canvases.every(({ width, height }) => width * height <= smallCanvas) ? 2 : 1;
  const pictures: (LibraryPick | undefined)[] = [];
  let next = 0;
  let done = 0;
  let failure: unknown;
  let endWaiting = () => {};
  const showProgress = () => (endWaiting = showLoading(`正在导入作品 ${done}/${canvases.length}\n请稍候...`));
  const lane = async () => {
    while (next < canvases.length) {
      // There is no `await` between reading and raising the counter, so two lanes can't take the
      // same canvas.
      const index = next;
      next += 1;
      const { id: canvasId, name: title, width, height } = canvases[index]!;
      // Caught here, so that one failure doesn't end the lane. The last error is kept for the
      // message.
      const path = await CanvasCompositeService.compositeToFile(canvases[index]!).catch((error: unknown) => {
        failure = error;
        return undefined;
      });
      if (path !== undefined) pictures[index] = { canvasId, path, title, width, height, isZenvaAi: true };
      done += 1;
      showProgress();
    }
  };
  showProgress();
  try {
    await Promise.all(Array.from({ length: lanes }, lane));
  } finally {
    endWaiting();
  }
  // Also skips the gaps: if the second of three fails, the first and third remain, and one is
  // missing.
  const picks = pictures.filter((pick) => pick !== undefined);
  const missing = canvases.length - picks.length;
  if (picks.length === 0) showOverlayToast(userMessage(failure) ?? '图层合并失败，请重试');
  else if (missing > 0) showOverlayToast(`${missing}个画布合并失败，已跳过`);
  return picks;
}
