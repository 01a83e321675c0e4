import { app } from '../core/host.ts';
import { logTaggedError } from '../core/log.ts';
import { isEngineReleasedError } from './legacy.ts';

/** What the view tells the app. Places are in logical pixels. */
export type CanvasViewNotices = {
  onPlatformViewAttached: () => void;
  onSurfaceLifecycle: (change: {
    readonly stage: 'created' | 'changed' | 'restarted' | 'destroyed';
    readonly oldWidth: number;
    readonly oldHeight: number;
    readonly width: number;
    readonly height: number;
  }) => void;
  /** Document and surface have found each other. */
  onRenderTargetLayerBinded: (state: { readonly requiresPrepare: boolean }) => void;
  /** A new picture is on the screen. */
  onCanvasPresent: () => void;
  onNativeStrokeBegan: () => void;
  onNativeStrokeEnded: () => void;
  onNativeStrokeCancelled: (cause?: { readonly reason?: string }) => void;
  onNativeTransformBegan: (cause?: { readonly reason?: string }) => void;
  onNativeTransformEnded: (cause?: { readonly reason?: string }) => void;
  /** Nine numbers, row by row, from document pixels to device pixels of the view; `pixelScale` make a logical one. */
  onNativeViewportMatrix: (view: { readonly values: readonly number[]; readonly pixelScale: number }) => void;
  onCanvasEyedropperLongPress: (finger: EyedropperFinger) => void;
  onCanvasEyedropperPointerMove: (finger: EyedropperFinger) => void;
  onCanvasEyedropperPointerUp: (finger: EyedropperFinger) => void;
  onStylusHover: (pen: {
    readonly active: boolean;
    readonly x: number;
    readonly y: number;
    readonly rollAngle?: number;
    readonly azimuthAngle?: number;
  }) => void;
};

/** In the window. */
export interface EyedropperFinger {
  readonly pointerId?: number;
  readonly rawX: number;
  readonly rawY: number;
}

type ViewMethods = {
  setDrawingEnabled: (change: { readonly enabled: boolean; readonly seq: number }) => void;
  setEyedropperSessionActive: (session: { readonly active: false }) => void;
  syncAiPanelState: (panel: {
    readonly expanded: boolean;
    readonly canvasLayoutLeftReserveLogical: number;
    readonly reason: string;
  }) => void;
  syncVeskViewportTransform: (view: ViewportTransform) => void;
  syncViewOriginInWindow: (origin: { readonly x: number; readonly y: number }) => boolean;
};

export interface ViewportTransform {
  readonly scale: number;
  readonly offsetX: number;
  readonly offsetY: number;
  /** In radians. */
  readonly rotation: number;
  readonly reason: string;
  /** Kept free at the left; the view keeps what it has when this is missing. */
  readonly canvasLayoutLeftReserveLogical?: number;
}

/** Around the AI panel. */
const panelMargins = 20 + 10;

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

  endEyedropperSession(): Promise<void> {
    return unlessReleased(channel.call('setEyedropperSessionActive', { active: false }));
  },

  /** The open panel covers the left of the canvas, so the document moves aside. */
  syncAiPanelState(expanded: boolean, panelWidth: number, reason: string): Promise<void> {
    const canvasLayoutLeftReserveLogical = expanded ? panelWidth + panelMargins : 0;
    return unlessReleased(
      channel.call('syncAiPanelState', { expanded, canvasLayoutLeftReserveLogical, reason }),
    );
  },

  async syncVeskViewportTransform(view: ViewportTransform): Promise<void> {
    await channel.call('syncVeskViewportTransform', view);
  },

  async syncViewOriginInWindow(x: number, y: number): Promise<void> {
    await channel.call('syncViewOriginInWindow', { x, y });
  },
};
