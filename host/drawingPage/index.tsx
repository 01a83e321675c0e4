import { DrawingPage } from '../../src/canvas/desk/DrawingPage.tsx';
import { openDrawing } from '../../src/canvas/desk/drawing.ts';
import { runDrawingSession } from '../../src/canvas/desk/session.ts';
import type { DeskTool } from '../../src/canvas/desk/tool.ts';
import type { OpenCanvasAnswer, OpenCanvasRequest } from '../../src/core/host/drawingPage.ts';
import type { ChannelEnd } from '../../src/core/host/channel.ts';
import { pages } from '../../src/core/navigation.ts';
import type { Entry } from '../../src/core/pageStack.ts';
import { PageBoundary } from '../../src/ui/PageBoundary.tsx';
import type { Engine } from '../engine/index.ts';
import { App } from './app.ts';

const motion = { kind: 'fade', in: 200, out: 220 } as const;

let open: { readonly page: Entry; readonly ending: Promise<OpenCanvasAnswer> } | undefined;

/** The engine has only one document, so the next canvas waits until the last one is closed. */
let engineIsFree: Promise<unknown> = Promise.resolve();

/** Opens a canvas, and resolves when the user has left it. */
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
  const ending = runDrawingSession(page, request, opening);
  open = { page, ending };
  engineIsFree = Promise.allSettled([opening, ending])
    .then(() => engine.tools.document.close())
    .catch(() => undefined);
  return ending;
}

/** Closes the page, and resolves when everything is saved and the engine is free. */
export async function closeDrawingPage(): Promise<void> {
  open?.page.close();
  await open?.ending;
  await engineIsFree;
}
