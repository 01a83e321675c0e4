import { useEffect } from 'react';
import type { OpenCanvasAnswer, OpenCanvasRequest } from '../../core/host/drawingPage.ts';
import { AppLogger } from '../../core/log.ts';
import type { Entry } from '../../core/pageStack.ts';
import { container } from '../../core/state.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { hideLoading, showLoading } from '../../ui/loading.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import type { Drawing } from './drawing.ts';
import { transformOf } from './tools/transform.ts';

/** Runs until the user has left the drawing page and everything is saved. */
export async function runDrawingSession(
  page: Entry,
  { canvasId }: OpenCanvasRequest,
  opening: Promise<Drawing>,
): Promise<OpenCanvasAnswer> {
  opening.then(showRepairNotice, () => undefined);
  let drawing: Drawing | undefined;
  try {
    drawing = await Promise.race([opening, page.result.then(() => undefined)]);
  } catch (error) {
    AppLogger.error(`[画布][drawOn] 打开失败 canvasId=${canvasId}`, error);
    showOverlayToast('画布未能打开，原作品没有改动');
    page.close();
    return { saved: false };
  }
  // Leaving before the canvas has opened can't lose anything.
  if (!drawing) return { saved: false };

  // Keeps the controllers alive, since saving continues after the page has closed. The engine also gets the brush now,
  // and prepares it while the page builds the desk.
  const { saving, toolbox, brushes } = drawing;
  const releases = [saving, toolbox, brushes].map((provider) =>
    container.listen<unknown>(provider, () => undefined),
  );
  const stop = drawing.engine.onEvent(({ type }) => {
    if (type !== 'documentLost') return;
    showOverlayToast('画布意外中断，最近保存的内容仍在设备上');
    page.close();
  });
  try {
    await page.result;
    return await finish(drawing);
  } finally {
    stop();
    for (const release of releases) release();
  }
}

function showRepairNotice({ document }: Drawing): void {
  const { notice } = document.snapshot.restoreDocument ?? {};
  if (notice) void showConfirmDialog({ title: '画布已修复', content: notice, showCancel: false });
}

/** Call this before a save: a stroke may be unfinished, or its last event still on the way. */
const endStroke = ({ engine }: Drawing) => engine.tools.view.stop().catch(() => undefined);

/** Call this before the last save. An open transform or a colour that still spreads becomes part of the drawing. */
async function endChanges(drawing: Drawing): Promise<void> {
  container.controller(drawing.brushes).rememberColor();
  await endStroke(drawing);
  await container.controller(drawing.toolbox).finish();
}

/** Usually everything is saved by now, but the page can also be closed by others, such as at sign-out. */
async function finish(drawing: Drawing): Promise<OpenCanvasAnswer> {
  const { app, saving } = drawing;
  await endChanges(drawing);
  const saver = container.controller(saving);
  // The user can't retry any more, so do it here. The second save also includes pixels that the app missed in the
  // first.
  const saved = (await saver.save()) || (await saver.save());
  saver.end();
  await app.ask('flushRecentBrushColors', {}).catch(() => undefined);
  await app.ask('completeExit', {});
  return { saved, previewPath: container.read(saving).previewPath };
}

/** A shorter wait needs no message. */
const messageDelayMs = 600;

/** Resolves to whether the page may close. */
export async function saveBeforeLeaving(drawing: Drawing): Promise<boolean> {
  const { saving } = drawing;
  for (;;) {
    const timer = setTimeout(() => showLoading('正在保存'), messageDelayMs);
    await endChanges(drawing);
    const isSaved = await container.controller(saving).save();
    clearTimeout(timer);
    hideLoading();
    if (isSaved) return true;
    const problem = container.read(saving).problem ?? '保存未完成，请重试';
    const answer = await showConfirmDialog({
      title: '作品还没有保存',
      content: `${problem}。也可以返回画布，先在设置里把作品导出`,
      closeText: '返回画布',
      confirmText: '重试',
      cancelText: '不保存离开',
      opensByItself: true,
    });
    if (answer !== true) return answer === false;
  }
}

/**
 * An open transform stays open, since most people soon return; until it ends, saves contain the old pixels. The pixels
 * come before the preview, since the page may soon be frozen.
 */
async function saveHidden(drawing: Drawing): Promise<void> {
  await endStroke(drawing);
  await container.controller(drawing.toolbox).whenIdle();
  const saver = container.controller(drawing.saving);
  await saver.save('requestFlushFast');
  await saver.save();
}

/** Saves when the page is hidden, since it may never return. Closing the tab before everything is saved asks first. */
export function useSavingWhenHidden(drawing: Drawing): void {
  useEffect(() => {
    const { app, brushes, saving, toolbox } = drawing;
    const save = () => {
      if (document.visibilityState !== 'hidden') return;
      container.controller(brushes).rememberColor();
      app.ask('flushForLifecycle', {}).catch(() => undefined);
      void saveHidden(drawing);
    };
    const confirmClosing = (event: Event) => {
      const isChanging =
        container.controller(transformOf(drawing)).isChanged || container.controller(toolbox).isBusy;
      if (isChanging || !container.controller(saving).isSaved) event.preventDefault();
    };
    document.addEventListener('visibilitychange', save);
    addEventListener('beforeunload', confirmClosing);
    return () => {
      document.removeEventListener('visibilitychange', save);
      removeEventListener('beforeunload', confirmClosing);
    };
  }, [drawing]);
}
