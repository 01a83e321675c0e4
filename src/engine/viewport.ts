import { app, HostError, missingHandler } from '../core/host/channel.ts';
import {
  engineViewport,
  type SidePanelState,
  type ViewportNotices,
  type ViewportTransform,
} from '../core/host/engine/viewport.ts';
import { AppLogger, logTaggedError } from '../core/log.ts';
import { isEngineReleasedError } from './legacy.ts';

const handlers = new Set<Partial<ViewportNotices>>();
let drawingSwitches = 0;

/** Everybody hears of it, also when somebody fails; the view is told of the first failure. */
async function dispatch(method: string, argument: unknown): Promise<void> {
  const outcomes = await Promise.allSettled(
    [...handlers].map(async (handler) =>
      (handler as Record<string, ((argument: unknown) => unknown) | undefined>)[method]?.(argument),
    ),
  );
  const failures = outcomes.filter((outcome) => outcome.status === 'rejected');
  for (const { reason } of failures) {
    logTaggedError('画布视图', 'CanvasTransformChannel.dispatch', `${method} 处理失败`, reason);
  }
  if (failures[0]) throw failures[0].reason;
}

async function unlessReleased(call: Promise<unknown>): Promise<void> {
  try {
    await call;
  } catch (error) {
    if (!isEngineReleasedError(error)) throw error;
  }
}

/** The way to the canvas view itself, which shows the document and takes the strokes. */
export const CanvasTransformChannel = {
  /** Until the returned function is called. */
  addHandler(handler: Partial<ViewportNotices>): () => void {
    handlers.add(handler);
    app.answerAll(engineViewport.name, dispatch);
    return () => handlers.delete(handler);
  },

  /** Calls may overtake each other on their way, so they are numbered. */
  setDrawingEnabled(enabled: boolean): Promise<void> {
    drawingSwitches += 1;
    return unlessReleased(engineViewport.call('setDrawingEnabled', { enabled, seq: drawingSwitches }));
  },

  /** Nobody waits for it, and not every host makes room for panels. */
  syncAiPanelState(panel: SidePanelState): void {
    unlessReleased(engineViewport.call('syncAiPanelState', panel)).catch((error: unknown) => {
      if (error instanceof HostError && error.code === missingHandler) return;
      AppLogger.warning(`[画布][CanvasPage._onAiPanelStateChanged] syncAiPanelState 失败: ${String(error)}`);
    });
  },

  async syncVeskViewportTransform(view: ViewportTransform): Promise<void> {
    await engineViewport.call('syncVeskViewportTransform', view);
  },
};
