import type { OpenCanvasAnswer, OpenCanvasRequest } from '../../src/core/drawingPage.ts';
import type { ChannelEnd } from '../../src/core/host.ts';
import { AppLogger } from '../../src/core/log.ts';
import { pages } from '../../src/core/navigation.ts';
import { container } from '../../src/core/state.ts';
import { showConfirmDialog } from '../../src/ui/dialogs.tsx';
import { showOverlayToast } from '../../src/ui/notices.tsx';
import type { Engine } from '../engine/index.ts';
import { App } from './app.ts';
import { openDrawing, type Drawing } from './drawing.ts';
import { DrawingPage } from './DrawingPage.tsx';

const motion = { kind: 'fade', in: 200, out: 220 } as const;

/** Opens a canvas to draw on, and answers when the person has left it. */
export async function openDrawingPage(
  host: ChannelEnd,
  engine: Engine,
  request: OpenCanvasRequest,
): Promise<OpenCanvasAnswer> {
  const app = new App(host, request.canvasId);
  const opening = openDrawing(engine, app, request);
  const page = pages.push({ content: <DrawingPage request={request} opening={opening} />, motion });
  let drawing: Drawing;
  try {
    drawing = await opening;
  } catch (error) {
    AppLogger.error(`[画布][openDrawingPage] 打开失败 canvasId=${request.canvasId}`, error);
    showOverlayToast('画布未能打开，作品仍安全保存在设备上');
    page.close();
    return { saved: false };
  }
  const { notice } = drawing.document.snapshot.restoreDocument ?? {};
  if (notice) void showConfirmDialog({ title: '画布已修复', content: notice, showCancel: false });

  // Saving goes on after the page has left the screen.
  const release = container.listen(drawing.saving, () => undefined);
  try {
    await page.result;
    return await finish(drawing);
  } finally {
    release();
    void engine.tools.document.close();
  }
}

/** Usually all is saved by now; but a page can also be taken away, as when the session ends. */
async function finish({ app, saving }: Drawing): Promise<OpenCanvasAnswer> {
  const saved = await container.controller(saving).save();
  await app.ask('flushRecentBrushColors', {}).catch(() => undefined);
  await app.ask('completeExit', {});
  return { saved, previewPath: container.read(saving).previewPath };
}
