import { openDrawing, type Drawing } from '../../src/canvas/desk/drawing.ts';
import type { DeskTool } from '../../src/canvas/desk/tool.ts';
import type { OpenCanvasAnswer, OpenCanvasRequest } from '../../src/core/drawingPage.ts';
import type { ChannelEnd } from '../../src/core/host.ts';
import { AppLogger } from '../../src/core/log.ts';
import { pages } from '../../src/core/navigation.ts';
import type { Entry } from '../../src/core/pageStack.ts';
import { container } from '../../src/core/state.ts';
import { showConfirmDialog } from '../../src/ui/dialogs.tsx';
import { showOverlayToast } from '../../src/ui/notices.tsx';
import { PageBoundary } from '../../src/ui/PageBoundary.tsx';
import type { Engine } from '../engine/index.ts';
import { App } from './app.ts';
import { DrawingPage } from './DrawingPage.tsx';

const motion = { kind: 'fade', in: 200, out: 220 } as const;

let open: { readonly page: Entry; readonly ending: Promise<OpenCanvasAnswer> } | undefined;

/** The engine has one document: the next canvas waits until the last one has left it. */
let engineIsFree: Promise<unknown> = Promise.resolve();

/** Opens a canvas to draw on, and answers when the person has left it. */
export async function openDrawingPage(
  host: ChannelEnd,
  engine: Engine,
  tools: readonly DeskTool[],
  request: OpenCanvasRequest,
): Promise<OpenCanvasAnswer> {
  const app = new App(host, request.canvasId);
  const opening = engineIsFree.then(() => openDrawing(engine, app, request));
  const content = (
    <PageBoundary>
      <DrawingPage engine={engine} tools={tools} request={request} opening={opening} />
    </PageBoundary>
  );
  const page = pages.push({ content, motion, isStill: true });
  const ending = draw(request, opening, page);
  open = { page, ending };
  engineIsFree = Promise.allSettled([opening, ending])
    .then(() => engine.tools.document.close())
    .catch(() => undefined);
  return ending;
}

/** Takes the page away, and answers when all is saved. */
export async function closeDrawingPage(): Promise<void> {
  open?.page.close();
  await open?.ending;
}

async function draw(
  request: OpenCanvasRequest,
  opening: Promise<Drawing>,
  page: Entry,
): Promise<OpenCanvasAnswer> {
  opening.then(tellOfRepairs, () => undefined);
  let drawing: Drawing | undefined;
  try {
    drawing = await Promise.race([opening, page.result.then(() => undefined)]);
  } catch (error) {
    AppLogger.error(`[画布][openDrawingPage] 打开失败 canvasId=${request.canvasId}`, error);
    showOverlayToast('画布未能打开，原作品没有改动');
    page.close();
    return { saved: false };
  }
  // Who goes back before the canvas is there has drawn nothing.
  if (!drawing) return { saved: false };

  // Saving goes on after the page has left the screen.
  const release = container.listen(drawing.saving, () => undefined);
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
    release();
  }
}

function tellOfRepairs({ document }: Drawing): void {
  const { notice } = document.snapshot.restoreDocument ?? {};
  if (notice) void showConfirmDialog({ title: '画布已修复', content: notice, showCancel: false });
}

/** Usually all is saved by now; but a page can also be taken away, as when the session ends. */
async function finish({ app, engine, saving }: Drawing): Promise<OpenCanvasAnswer> {
  // A stroke may be on its way, or its end still unheard.
  await engine.tools.view.stop().catch(() => undefined);
  const save = () => container.controller(saving).save();
  // Nobody is there to try again. The second save also brings the pixels that the app has missed in the first.
  const saved = (await save()) || (await save());
  await app.ask('flushRecentBrushColors', {}).catch(() => undefined);
  await app.ask('completeExit', {});
  return { saved, previewPath: container.read(saving).previewPath };
}
