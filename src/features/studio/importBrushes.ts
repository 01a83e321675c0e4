import { drawingMemory } from '../../brush/model/memory.ts';
import { importBrushes } from '../../brush/store/catalogActions.ts';
import { selectedGroupId, notifyBrushesChanged } from '../../brush/store/pageRequests.ts';
import { CanvasStorage } from '../../canvas/documents/canvasList.ts';
import { openStudio } from '../../canvas/newCanvas/pageLinks.ts';
import { studioPageUiProvider } from '../../canvas/newCanvas/pageUi.ts';
import { pages } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { showErrorToast, showToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import { StudioLayoutStorage, parseStudioItemKey } from './layout.ts';

/** Imports a brush file that was opened with the app. If no canvas is open, opens one to try the brushes. */
export async function importOpenedBrushes(path: string): Promise<void> {
  const isDrawing = pages.entries.some(({ page }) => page.isStill);
  const canvasId = isDrawing ? undefined : await firstCanvas();
  if (!isDrawing && canvasId === undefined) {
    showErrorToast('请先创建作品后再导入笔刷');
    return;
  }
  const waiting = '正在导入笔刷...';
  const imported = await submit({ waiting, problem: '导入笔刷失败' }, async () =>
    importBrushes(path, isDrawing ? await selectedGroupId() : undefined),
  );
  if (!imported) return;
  const single = imported.isGroup ? undefined : imported.ids[0];
  if (canvasId === undefined) await notifyBrushesChanged(single);
  else {
    // The studio opens canvases on the host's page.
    if (single !== undefined) drawingMemory.rememberBrush('brush', single, 'host');
    openStudio();
    container.controller(studioPageUiProvider).requestStudioCanvasOpen(canvasId);
  }
  showToast('已导入笔刷');
}

/** The canvas that the studio shows first. */
async function firstCanvas(): Promise<string | undefined> {
  const ids = (await CanvasStorage.getCanvasListAsync()).map(({ id }) => id);
  const { rootItemKeys, portfolios } = await StudioLayoutStorage.loadLayout(ids);
  const shown = rootItemKeys.flatMap((key) => {
    const { kind, id } = parseStudioItemKey(key);
    return kind === 'portfolio' ? (portfolios[id]?.memberCanvasIds ?? []) : [id];
  });
  return shown.find((id) => ids.includes(id));
}
