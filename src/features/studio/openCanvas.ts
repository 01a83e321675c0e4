import { useEffect } from 'react';
import { CanvasStorage, type CanvasDocumentMeta } from '../../canvas/documents/canvasList.ts';
import { CanvasDocumentRestoreService } from '../../canvas/documents/restore.ts';
import { fetchModePictures } from '../../canvas/newCanvas/CreationModePicker.tsx';
import { compositionPageUiProvider } from '../../canvas/newCanvas/pageUi.ts';
import { loadPageAnswers } from '../../core/drawing/pageMessages.ts';
import { AppLogger } from '../../core/log.ts';
import { pages } from '../../core/navigation.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { wait } from '../../core/wait.ts';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { codeLoader } from '../../ui/onDemand.tsx';
import { refreshStudioAfterCanvasActivity } from './state.ts';

/** The id of the element that shows a canvas in the studio: the drawing page grows out of it. */
export const canvasPictureId = (canvasId: string) => `canvas-picture-${canvasId}`;

const pictureOf = (canvasId: string) => document.getElementById(canvasPictureId(canvasId));

/** Most of the code for drawing is only needed once somebody draws. */
const loadLaunch = () => import('../../canvas/opening/nativeLaunch.ts');
const loadLaunchNow = codeLoader(loadLaunch);

/** For when a finger comes down on a canvas: what opening it takes is there sooner. */
export async function warmUpStudioCanvas(canvasId: string): Promise<void> {
  CanvasDocumentRestoreService.preload(canvasId);
  // Without it, opening the canvas says so.
  await loadLaunch().catch(() => undefined);
}

/**
 * Once the studio has come to rest. The first canvas opens sooner then, also where the line is gone by that time, and
 * the panel of brushes has their strokes to show.
 */
export async function warmUpDrawing(): Promise<void> {
  fetchModePictures();
  try {
    const code = Promise.all([import('../../brush/store/pageRequests.ts'), loadLaunch(), loadPageAnswers()]);
    const [{ warmUpBrushCatalog }] = await code;
    await warmUpBrushCatalog();
  } catch (error) {
    AppLogger.warning(`[作品库][warmUpDrawing] 绘画预热失败 ${String(error)}`);
  }
}

/** The canvas that is open, or on its way. */
class OpenCanvas extends Controller<string | undefined> {
  override build(): string | undefined {
    return undefined;
  }

  change(canvasId: string | undefined): void {
    this.state = canvasId;
  }
}

export const openStudioCanvasProvider = controllerProvider(
  'openStudioCanvasProvider',
  () => new OpenCanvas(),
);

/**
 * Opens a canvas to draw on it; answers when the person is back in the studio. One is open at a time. What can't be
 * opened stays in its place, and the person hears why.
 */
export async function openStudioCanvas({ id, width, height }: CanvasDocumentMeta): Promise<void> {
  const place = '[作品库][openStudioCanvas]';
  const open = container.controller(openStudioCanvasProvider);
  const openId = container.read(openStudioCanvasProvider);
  if (openId !== undefined) {
    AppLogger.info(
      openId === id
        ? `${place} 同一画布打开中，忽略重复触发 canvasId=${id}`
        : `${place} 已有画布打开中，忽略新的打开请求 current=${openId} next=${id}`,
    );
    return;
  }
  open.change(id);
  try {
    const { openNativeCanvas } = await loadLaunchNow();
    const answer = await openNativeCanvas(id, { width, height }, pictureOf(id));
    if (!('problem' in answer)) await refreshStudioAfterCanvasActivity(id);
  } catch (error) {
    AppLogger.error(`${place} 打开原生画布失败 canvasId=${id}`, error);
    showOverlayToast('打开原生画布失败，请重试');
  } finally {
    open.change(undefined);
  }
}

/** Has the studio open what others ask it to, such as a new canvas. */
export function useRequestedCanvas(scroller: Element | null): void {
  const canvasId = useSelected(compositionPageUiProvider, (state) => state.pendingOpenCanvasId);
  useEffect(() => {
    if (canvasId !== undefined && scroller) void openRequestedCanvas(canvasId, scroller);
  }, [canvasId, scroller]);
}

async function openRequestedCanvas(canvasId: string, scroller: Element): Promise<void> {
  const page = pages.top;
  try {
    const canvas = await CanvasStorage.findCanvasById(canvasId);
    if (canvas) {
      await reveal(canvasId, scroller);
      // By now, the person may be at something else.
      if (!page?.isCovered) await openStudioCanvas(canvas);
    } else AppLogger.warning(`[作品库][openRequestedCanvas] 待打开作品不在列表 canvasId=${canvasId}`);
  } catch (error) {
    AppLogger.error(`[作品库][openRequestedCanvas] 打开失败 canvasId=${canvasId}`, error);
  } finally {
    container.controller(compositionPageUiProvider).clearPendingCanvasOpen();
  }
}

/** A new canvas appears in the studio a few frames later. */
async function reveal(canvasId: string, scroller: Element): Promise<void> {
  // What somebody has just been at stands first.
  scroller.scrollTo({ top: 0, behavior: 'smooth' });
  for (let frame = 0; frame < 12 && !pictureOf(canvasId); frame += 1) {
    await new Promise(requestAnimationFrame);
  }
  // Long enough for the way there, and for a look at it.
  await wait(450);
}
