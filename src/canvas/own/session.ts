import { TrackingService } from '../../core/analytics.ts';
import { drawingPage, type OpenCanvasRequest } from '../../core/host/drawingPage.ts';
import { isPlainName } from '../../core/files.ts';
import type { Entry } from '../../core/pageStack.ts';
import { openDrawing, type Drawing } from '../desk/drawing.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import { runDrawingSession } from '../desk/session.ts';
import { loadDeskTools, type DeskTool } from '../desk/tool.ts';
import { CanvasStorage, ownerOf } from '../documents/canvasList.ts';
import { openCanvasOn } from '../opening/openCanvas.ts';
import { OwnApp } from './app.ts';
import { ChannelEngine } from './engine.ts';

export interface OwnCanvas {
  readonly request: OpenCanvasRequest;
  readonly engine: DrawingEngine;
  readonly tools: readonly DeskTool[];
  readonly opening: Promise<Drawing>;
}

/**
 * Opens a canvas on the app's own drawing page. Resolves when the page has closed and everything is saved. If the
 * canvas can't be opened, resolves to the reason.
 */
export async function openOwnCanvas(
  canvasId: string,
  page: Entry,
  show: (canvas: OwnCanvas) => void,
): Promise<string | undefined> {
  // The id comes from the address bar and becomes part of file paths.
  if (!isPlainName(canvasId)) return '这个地址里没有画布';
  const owner = ownerOf(canvasId);
  if (owner !== undefined && owner !== CanvasStorage.currentUserId) {
    return '这张画布属于另一个账号，请切换账号后再打开';
  }
  // Opening this canvas would close that one, and with it all pages above, including this one.
  if (page.stack.entries.some((other) => other !== page && other.page.isStill)) {
    return '还有一张画布开着，请先返回并关闭它';
  }
  TrackingService.track('canvas_open', { canvas_id: canvasId });
  const answer = await openCanvasOn(
    {
      pageKind: 'own',
      async open(request, bridge) {
        // The host's page may not have released the engine yet. Not every host has such a page.
        await drawingPage.call('closeNativeNewCanvas').catch(() => undefined);
        const tools = await loadDeskTools();
        const engine = new ChannelEngine({ width: request.documentWidth, height: request.documentHeight });
        const app = new OwnApp(bridge, canvasId);
        const opening = openDrawing(engine, app, request);
        try {
          show({ request, engine, tools, opening });
          return await runDrawingSession(page, request, opening);
        } finally {
          await engine.close(opening);
          app.stop();
        }
      },
      async close() {
        page.close();
      },
    },
    canvasId,
  );
  return 'problem' in answer ? answer.problem : undefined;
}
