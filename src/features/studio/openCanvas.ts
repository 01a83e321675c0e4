import { useEffect } from 'react';
import { CanvasStorage, type CanvasDocumentMeta } from '../../canvas/documents/canvasList.ts';
import { CanvasDocumentRestoreService } from '../../canvas/documents/restore.ts';
import { fetchModePictures } from '../../canvas/newCanvas/CreationModePicker.tsx';
import { studioPageUiProvider } from '../../canvas/newCanvas/pageUi.ts';
import { loadPageAnswers } from '../../core/drawing/pageMessages.ts';
import { AppLogger } from '../../core/log.ts';
import { pages } from '../../core/navigation.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { wait } from '../../core/wait.ts';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { codeLoader } from '../../ui/onDemand.tsx';
import { refreshStudioAfterCanvasActivity } from './state.ts';

/** The id of the element with a canvas's picture, from which the opening animation starts. */
export const canvasPictureId = (canvasId: string) => `canvas-picture-${canvasId}`;

const pictureOf = (canvasId: string) => document.getElementById(canvasPictureId(canvasId));

/** Loaded on demand, because most of the drawing code depends on it. */
const loadLaunch = () => import('../../canvas/opening/nativeLaunch.ts');
const loadLaunchNow = codeLoader(loadLaunch);

/** Called when a finger touches a canvas, so that it opens faster. */
export async function warmUpStudioCanvas(canvasId: string): Promise<void> {
  CanvasDocumentRestoreService.preload(canvasId);
  // If this fails, opening the canvas reports it.
  await loadLaunch().catch(() => undefined);
}

/** Makes the first canvas open faster, even offline, and prepares the sample strokes of the brush panel. */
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

/** The id of the canvas that is open or opening. */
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

/** Opens a canvas, and resolves when the user is back in the studio. Does nothing if another canvas is open. */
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
    // The drawing page may not be on the device yet.
    showOverlayToast(navigator.onLine ? '画布未能打开，请重试' : '网络已断开，联网后即可打开画布');
  } finally {
    open.change(undefined);
  }
}

/** Opens canvases that other parts of the app request, such as new ones. */
export function useRequestedCanvas(scroller: Element | null): void {
  const canvasId = useSelected(studioPageUiProvider, (state) => state.pendingOpenCanvasId);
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
      // The user may have opened something else meanwhile.
      if (!page?.isCovered) await openStudioCanvas(canvas);
    } else AppLogger.warning(`[作品库][openRequestedCanvas] 待打开作品不在列表 canvasId=${canvasId}`);
  } catch (error) {
    AppLogger.error(`[作品库][openRequestedCanvas] 打开失败 canvasId=${canvasId}`, error);
  } finally {
    container.controller(studioPageUiProvider).clearPendingCanvasOpen();
  }
}

/** Scrolls to a canvas. A new one takes a few frames to appear. */
async function reveal(canvasId: string, scroller: Element): Promise<void> {
  // The latest canvas is always first.
  scroller.scrollTo({ top: 0, behavior: 'smooth' });
  for (let frame = 0; frame < 12 && !pictureOf(canvasId); frame += 1) {
    await new Promise(requestAnimationFrame);
  }
  // Time to scroll, and to look at it.
  await wait(450);
}
