import type { Size } from '../../../src/core/pixels/geometry.ts';
import type { CanvasView, Hover } from '../canvasView.ts';
import type { EngineEvent, ViewportMatrix } from '../../../src/core/drawing/engine.ts';
import type { PictureTools } from '../pictures.ts';
import type { Remote, RemoteTools } from '../remote.ts';
import type { EngineTools } from '../worker.ts';

const eventChannel = 'new_zenva_plugin/events';
export const canvasChannel = 'art.zenva.canvas/pelnix';
export const viewChannel = 'canvas_transform';

export type MessageHandler = (method: string, argument: unknown) => void;

interface LinkedEngine {
  readonly tools: Remote<EngineTools>;
  readonly pictures: Remote<PictureTools>;
  readonly tell: RemoteTools<EngineTools>['tell'];
  readonly view: CanvasView | undefined;
  onEvent(listener: (event: EngineEvent) => void): () => void;
}

/**
 * Speaks with the app in the messages that it has for its own canvas page. It keeps what the diagnostics tell, for
 * they must answer at once, whatever the engine is doing.
 */
export class AppLink {
  readonly engine: LinkedEngine;
  document: Size | undefined;
  /** Stored layers are being put in place. */
  isLoading = false;
  hasFailed = false;
  isPrepared = false;
  hasBrush = false;
  activeId = 0;
  viewId: number | undefined;
  #surface = { width: 0, height: 0 };
  #isDrawing = false;
  readonly #handlers = new Map<string, Set<MessageHandler>>();

  constructor(engine: LinkedEngine) {
    this.engine = engine;
    engine.onEvent((event) => this.#hear(event));
  }

  listen(channel: string, handler: MessageHandler): () => void {
    const handlers = this.#handlers.get(channel) ?? new Set();
    this.#handlers.set(channel, handlers.add(handler));
    return () => handlers.delete(handler);
  }

  #send(channel: string, method: string, argument?: unknown): void {
    for (const handler of this.#handlers.get(channel) ?? []) handler(method, argument);
  }

  sendEvent(type: string, data: object = {}): void {
    const { viewId } = this;
    this.#send(eventChannel, 'event', { type, ...(viewId && { viewId }), timestamp: Date.now(), data });
  }

  /** Some callers wait for a layer that they asked for; notices go out in the order of the calls. */
  notifyLayer(layerId: number): void {
    this.#send(canvasChannel, 'onZenvaEvent', { action: 1, result: [layerId] });
  }

  /** Where the layers lie that are about to be transformed. */
  notifyWarp(bounds: readonly number[]): void {
    this.#send(canvasChannel, 'onZenvaEvent', { action: 2, result: bounds });
  }

  forgetDocument(): void {
    this.document = undefined;
    this.isLoading = this.hasFailed = this.isPrepared = false;
    this.activeId = 0;
  }

  get isBound(): boolean {
    return this.viewId !== undefined && this.document !== undefined;
  }

  /** Document and view are both there. */
  bind(): void {
    if (!this.isBound) return;
    this.sendEvent('renderTargetBound');
    this.#send(viewChannel, 'onRenderTargetLayerBinded', { requiresPrepare: !this.isPrepared });
    this.sendEvent('renderReady');
    this.sendEvent('drawReady');
  }

  viewAttached(viewId: number): void {
    this.viewId = viewId;
    // That was for the panels over the last view.
    this.engine.tell('view', 'holdTaps', false);
    this.sendEvent('nativeViewCreated');
    this.#send(viewChannel, 'onPlatformViewAttached');
    this.#tellSurface('created');
    this.bind();
  }

  viewRestarted(): void {
    this.#tellSurface('restarted');
    this.bind();
  }

  viewDetached(): void {
    this.#tellSurface('destroyed');
    this.sendEvent('destroyed');
    this.viewId = undefined;
  }

  /** Has a new size, perhaps. During a stroke the app must not hear of it: it would forget the pen that it follows. */
  surfaceChanged(): void {
    const { width, height } = this.#surface;
    const frame = this.engine.view?.frame;
    if (!frame || this.#isDrawing || (frame.width === width && frame.height === height)) return;
    this.#tellSurface('changed');
  }

  #tellSurface(stage: 'created' | 'changed' | 'restarted' | 'destroyed'): void {
    const { width: oldWidth, height: oldHeight } = this.#surface;
    const { width = 0, height = 0 } = this.engine.view?.frame ?? {};
    this.#surface = { width, height };
    this.#send(viewChannel, 'onSurfaceLifecycle', { stage, oldWidth, oldHeight, width, height });
  }

  penHovered({ isActive, x, y, azimuth }: Hover): void {
    this.#send(viewChannel, 'onStylusHover', { active: isActive, x, y, azimuthAngle: azimuth });
  }

  #hear({ type, data }: EngineEvent): void {
    switch (type) {
      case 'presented':
        this.#send(viewChannel, 'onCanvasPresent');
        return;
      case 'twoFingerTap':
      case 'threeFingerTap':
        // The app watches the same fingers itself.
        return;
      case 'documentLost':
        this.forgetDocument();
        this.sendEvent('error', { code: 'DOCUMENT_RESTORE_FAILED' });
        return;
      case 'viewportMatrixChanged':
        this.#viewMoved(data);
        return;
      case 'layerSelected':
        this.activeId = data.layerId;
        break;
      case 'strokeStarted':
      case 'strokeEnded':
        if (data.source) break;
        this.#isDrawing = type === 'strokeStarted';
        this.#send(viewChannel, this.#isDrawing ? 'onNativeStrokeBegan' : 'onNativeStrokeEnded');
        this.surfaceChanged();
        break;
      case 'strokeCancelled':
        this.#isDrawing = false;
        this.#send(viewChannel, 'onNativeStrokeCancelled', { reason: 'gesture' });
        this.surfaceChanged();
        break;
      case 'renderInvalidated':
        // A stroke that was under way has gone with the engine's worker.
        if (this.#isDrawing) this.#hear({ type: 'strokeCancelled', data: { layerId: this.activeId } });
        break;
      case 'transformStateChanged':
        this.#send(
          viewChannel,
          data.nativeTwoFingerActive ? 'onNativeTransformBegan' : 'onNativeTransformEnded',
        );
        break;
      case 'eyedropperGestureChanged': {
        const { left = 0, top = 0 } = this.engine.view?.origin ?? {};
        const place = { pointerId: data.pointerId, rawX: data.x + left, rawY: data.y + top };
        this.#send(viewChannel, eyedropperNotices[data.phase], place);
      }
    }
    // How stored layers are put in place is of no interest.
    if (!this.isLoading) this.sendEvent(type, data);
  }

  #viewMoved({ matrix, pixelScale, viewWidth, viewHeight }: ViewportMatrix): void {
    const [a, b, , , c, d, , , , , , , e, f] = matrix;
    this.#send(viewChannel, 'onNativeViewportMatrix', { values: [a, c, e, b, d, f, 0, 0, 1], pixelScale });
    const sizes = { renderBoundWidth: viewWidth, renderBoundHeight: viewHeight, viewWidth, viewHeight };
    this.sendEvent('viewportMatrixChanged', { matrix, pixelScale, ...sizes });
  }
}

const eyedropperNotices = {
  start: 'onCanvasEyedropperLongPress',
  update: 'onCanvasEyedropperPointerMove',
  end: 'onCanvasEyedropperPointerUp',
  cancel: 'onCanvasEyedropperPointerUp',
} as const;
