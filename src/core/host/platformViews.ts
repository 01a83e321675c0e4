import { app } from './channel.ts';

/** Views that the host draws itself inside an element of the page. The drawing engine's is the only one so far. */
export type PlatformViewMethods = {
  /** Answers the view's id. A new view replaces the last one. Fails with `UNKNOWN_VIEW` for other types. */
  create: (view: {
    readonly type: 'CanvasView';
    readonly element: HTMLElement;
    /** A host that measures the element itself can do without these. */
    readonly creationParams: Partial<CanvasViewParams>;
  }) => Promise<number>;
  dispose: (viewId: number) => void;
};

export const platformViews = app.channel<PlatformViewMethods>('platform_views');

/** Sizes are in logical pixels, except for the two with "Pixel" in their name. */
interface CanvasViewParams {
  readonly width: number;
  readonly height: number;
  readonly visibleSlotWidth: number;
  readonly visibleSlotHeight: number;
  readonly documentWidth: number;
  readonly documentHeight: number;
  readonly documentPixelWidth: number;
  readonly documentPixelHeight: number;
  /** The view takes pointer input itself. */
  readonly useNativeTouchInput: true;
  /** The width that panels cover on the left. The document is centred in the rest. */
  readonly canvasLayoutLeftReserveLogical: number;
  readonly veskEmbedMode: 'expensiveHybrid';
  readonly forceSurfaceViewHost: true;
}
