import { app, HostError, missingHandler } from '../core/host/channel.ts';
import {
  engineViewport,
  type SidePanelState,
  type ViewportNotices,
  type ViewportTransform,
} from '../core/host/engine/viewport.ts';
import { AppLogger, logTaggedError } from '../core/log.ts';
import type { Point } from '../core/pixels/geometry.ts';
import { isEngineReleasedError } from './legacy.ts';

const handlers = new Set<Partial<ViewportNotices>>();
let drawingSwitches = 0;

/** Calls all handlers, even if some fail, and then throws the first error for the host. */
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

/** Some hosts don't support these calls. */
function logFailure(method: string, call: Promise<unknown>): void {
  unlessReleased(call).catch((error: unknown) => {
    if (error instanceof HostError && error.code === missingHandler) return;
    AppLogger.warning(`[画布][CanvasTransformChannel] ${method} 失败: ${String(error)}`);
  });
}

export const CanvasTransformChannel = {
  /** Returns a function to stop. */
  addHandler(handler: Partial<ViewportNotices>): () => void {
    handlers.add(handler);
    app.answerAll(engineViewport.name, dispatch);
    return () => handlers.delete(handler);
  },

  /** Calls are numbered because they can overtake each other. */
  setDrawingEnabled(enabled: boolean): Promise<void> {
    drawingSwitches += 1;
    return unlessReleased(engineViewport.call('setDrawingEnabled', { enabled, seq: drawingSwitches }));
  },

  syncAiPanelState(panel: SidePanelState): void {
    logFailure('syncAiPanelState', engineViewport.call('syncAiPanelState', panel));
  },

  syncViewOriginInWindow(origin: Point): void {
    logFailure('syncViewOriginInWindow', engineViewport.call('syncViewOriginInWindow', origin));
  },

  /** Without this, some engines wait for the end of a long press and don't draw. */
  endEyedropperSession(): void {
    const call = engineViewport.call('setEyedropperSessionActive', { active: false });
    logFailure('setEyedropperSessionActive', call);
  },

  async syncVeskViewportTransform(view: ViewportTransform): Promise<void> {
    await engineViewport.call('syncVeskViewportTransform', view);
  },
};
