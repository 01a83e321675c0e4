import { app } from '../channel.ts';

/** Commands for the view that shows the document. After `destroySDKContext` they may fail with `CONTEXT_RELEASED`. */
export type ViewportCalls = {
  /** Calls can overtake each other: ignore those with a smaller `seq` than the last one. */
  setDrawingEnabled: (change: { readonly enabled: boolean; readonly seq: number }) => void;
  /** Sets the document's place on the view. */
  syncVeskViewportTransform: (transform: ViewportTransform) => void;
  /** A panel beside the canvas has opened, closed or changed its width. */
  syncAiPanelState: (panel: SidePanelState) => void;

  /** False ends picking a colour by a long press. */
  setEyedropperSessionActive: (session: { readonly active: boolean }) => void;
  /** The view's place in the window, in logical pixels. */
  syncViewOriginInWindow: (origin: { readonly x: number; readonly y: number }) => true;
};

export type ViewportNotices = {
  /** Both document and view are there. Sent again whenever one of them was replaced. */
  onRenderTargetLayerBinded: (state: { readonly requiresPrepare: boolean }) => void | Promise<void>;
  /** The surface that shows the document was created, resized or lost. Never `changed` during a stroke. */
  onSurfaceLifecycle: (change: {
    readonly stage: 'created' | 'changed' | 'restarted' | 'destroyed';
    readonly oldWidth: number;
    readonly oldHeight: number;
    readonly width: number;
    readonly height: number;
  }) => void;
  /** The screen shows a new picture. */
  onCanvasPresent: () => void;

  // This version of the app doesn't listen to the rest.

  onPlatformViewAttached: () => void;
  onNativeStrokeBegan: () => void;
  onNativeStrokeEnded: () => void;
  /** A second finger has turned the stroke into a gesture. */
  onNativeStrokeCancelled: (end: { readonly reason: string }) => void;
  /** Two fingers have begun to move the document. */
  onNativeTransformBegan: () => void;
  onNativeTransformEnded: () => void;
  onNativeViewportMatrix: (viewport: {
    /** 3 × 3, row by row. Maps document pixels to logical pixels of the view. */
    readonly values: readonly number[];
    readonly pixelScale: number;
  }) => void;
  /** A long press picks a colour. These three report its start, moves and end. */
  onCanvasEyedropperLongPress: (finger: FingerPlace) => void;
  onCanvasEyedropperPointerMove: (finger: FingerPlace) => void;
  onCanvasEyedropperPointerUp: (finger: FingerPlace) => void;
  onStylusHover: (pen: {
    readonly active: boolean;
    /** In logical pixels of the view. */
    readonly x: number;
    readonly y: number;
    /** In radians. */
    readonly azimuthAngle: number;
  }) => void;
};

export const engineViewport = app.channel<ViewportCalls, ViewportNotices>('canvas_transform');

export interface ViewportTransform {
  readonly scale: number;
  /** In logical pixels. */
  readonly offsetX: number;
  readonly offsetY: number;
  /** In radians. */
  readonly rotation: number;
  readonly reason: string;
}

export interface SidePanelState {
  readonly expanded: boolean;
  /** The width that it covers on the left of the view, including the gap beside it, in logical pixels. */
  readonly canvasLayoutLeftReserveLogical: number;
  readonly reason: string;
}

interface FingerPlace {
  readonly pointerId: number | undefined;
  /** In logical pixels of the window. */
  readonly rawX: number;
  readonly rawY: number;
}
