import { app, HostError, missingHandler } from '../core/host/channel.ts';
import { AppLogger, logTaggedError } from '../core/log.ts';
import { isEngineReleasedError } from './legacy.ts';

/** What the view tells the app. */
export type CanvasViewNotices = {
  /** Document and surface have found each other. */
  onRenderTargetLayerBinded: (state: { readonly requiresPrepare: boolean }) => void | Promise<void>;
  /** What the document is shown on has come, has another size, or has gone. */
  onSurfaceLifecycle: (change: { readonly stage: 'created' | 'changed' | 'restarted' | 'destroyed' }) => void;
  /** A new picture is on the screen. */
  onCanvasPresent: () => void;
};

type ViewMethods = {
  setDrawingEnabled: (change: { readonly enabled: boolean; readonly seq: number }) => void;
  syncVeskViewportTransform: (view: ViewportTransform) => void;
  syncAiPanelState: (panel: SidePanelState) => void;
};

interface SidePanelState {
  readonly expanded: boolean;
  /** What it takes of the view, with the gap beside it. */
  readonly canvasLayoutLeftReserveLogical: number;
  readonly reason: string;
}

export interface ViewportTransform {
  readonly scale: number;
  readonly offsetX: number;
  readonly offsetY: number;
  /** In radians. */
  readonly rotation: number;
  readonly reason: string;
}

const name = 'canvas_transform';
const channel = app.channel<ViewMethods>(name);
const handlers = new Set<Partial<CanvasViewNotices>>();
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
  addHandler(handler: Partial<CanvasViewNotices>): () => void {
    handlers.add(handler);
    app.answerAll(name, dispatch);
    return () => handlers.delete(handler);
  },

  /** Calls may overtake each other on their way, so they are numbered. */
  setDrawingEnabled(enabled: boolean): Promise<void> {
    drawingSwitches += 1;
    return unlessReleased(channel.call('setDrawingEnabled', { enabled, seq: drawingSwitches }));
  },

  /** Nobody waits for it, and not every host makes room for panels. */
  syncAiPanelState(panel: SidePanelState): void {
    unlessReleased(channel.call('syncAiPanelState', panel)).catch((error: unknown) => {
      if (error instanceof HostError && error.code === missingHandler) return;
      AppLogger.warning(`[画布][CanvasPage._onAiPanelStateChanged] syncAiPanelState 失败: ${String(error)}`);
    });
  },

  async syncVeskViewportTransform(view: ViewportTransform): Promise<void> {
    await channel.call('syncVeskViewportTransform', view);
  },
};
