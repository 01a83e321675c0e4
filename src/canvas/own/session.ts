import { TrackingService } from '../../core/analytics.ts';
import { drawingPage, type OpenCanvasRequest } from '../../core/host/drawingPage.ts';
import { isPlainName } from '../../core/files.ts';
import type { Entry } from '../../core/pageStack.ts';
import { openDrawing, type Drawing } from '../desk/drawing.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import { runDrawingSession } from '../desk/session.ts';
import { loadDeskTools, type DeskTool } from '../desk/tool.ts';
import { CanvasStorage } from '../documents/canvasList.ts';
import { openCanvasOn } from '../opening/openCanvas.ts';
import { OwnApp } from './app.ts';
import { ChannelEngine } from './engine.ts';

/** What the page shows. */
export interface OwnCanvas {
  readonly request: OpenCanvasRequest;
  readonly engine: DrawingEngine;
  readonly tools: readonly DeskTool[];
  readonly opening: Promise<Drawing>;
}

/**
 * Opens one of the person's canvases on a page of the app. Answers when the page has gone and all is saved, or why the
 * canvas can't be opened.
 */
export async function openOwnCanvas(
  canvasId: string,
  page: Entry,
  show: (canvas: OwnCanvas) => void,
): Promise<string | undefined> {
  // Ids come from the address bar, and become part of paths.
  if (!isPlainName(canvasId)) return '这个地址里没有画布';
  const owner = /^u(\d+)_/.exec(canvasId)?.[1];
  if (owner !== undefined && Number(owner) !== CanvasStorage.currentUserId) {
    return '这张画布属于另一个账号，请切换账号后再打开';
  }
  // That canvas closes first, and would take this page along.
  if (page.stack.entries.some((other) => other !== page && other.page.isStill)) {
    return '还有一张画布开着，请先返回并关闭它';
  }
  TrackingService.track('canvas_open', { canvas_id: canvasId });
  const answer = await openCanvasOn(
    {
      place: 'own',
      async open(request, bridge) {
        // The host's page may have let go of its canvas, but not yet of the engine. Not every host has one.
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
