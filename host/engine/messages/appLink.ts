import type { Size } from '../../../src/core/pixels/geometry.ts';
import type { CanvasView, Hover } from '../canvasView.ts';
import type { EngineEvent, ViewportMatrix } from '../../../src/core/drawing/engine.ts';
import { legacyEngine, type LegacyNotice } from '../../../src/core/host/engine/legacy.ts';
import {
  engineNotices,
  type EngineNotice,
  type EngineNoticeData,
} from '../../../src/core/host/engine/notices.ts';
import { engineViewport, type ViewportNotices } from '../../../src/core/host/engine/viewport.ts';
import type { PictureTools } from '../pictures.ts';
import type { Remote, RemoteTools } from '../remote.ts';
import type { EngineTools } from '../worker.ts';

export type MessageHandler = (method: string, argument: unknown) => void;

interface LinkedEngine {
  readonly tools: Remote<EngineTools>;
  readonly pictures: Remote<PictureTools>;
  readonly tell: RemoteTools<EngineTools>['tell'];
  readonly view: CanvasView | undefined;
  onEvent(listener: (event: EngineEvent) => void): () => void;
}

/** A notice before it is addressed and stamped. */
type Notice = {
  readonly [Type in keyof EngineNoticeData]: { readonly type: Type; readonly data: EngineNoticeData[Type] };
}[keyof EngineNoticeData];

/**
 * The engine's end of its channels to the app. It keeps a copy of the state that the diagnostics report, since they
 * must answer at once, whatever the engine is doing.
 */
export class AppLink {
  readonly engine: LinkedEngine;
  document: Size | undefined;
  /** Stored layers are still loading. */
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

  listen(channel: string, handler: MessageHandler): void {
    const handlers = this.#handlers.get(channel) ?? new Set();
    this.#handlers.set(channel, handlers.add(handler));
  }

  #send(channel: string, method: string, argument?: unknown): void {
    for (const handler of this.#handlers.get(channel) ?? []) handler(method, argument);
  }

  notify({ type, data }: Notice): void {
    const { viewId } = this;
    const notice = { type, ...(viewId && { viewId }), timestamp: Date.now(), data } as EngineNotice;
    this.#send(engineNotices.name, 'event', notice);
  }

  /** The results of commands. Callers match them by their order. */
  sendResult(result: LegacyNotice): void {
    this.#send(legacyEngine.name, 'onZenvaEvent', result);
  }

  #notifyViewport<M extends keyof ViewportNotices>(method: M, ...rest: Parameters<ViewportNotices[M]>): void {
    this.#send(engineViewport.name, method, rest[0]);
  }

  forgetDocument(): void {
    this.document = undefined;
    this.isLoading = this.hasFailed = this.isPrepared = false;
    this.activeId = 0;
  }

  get isBound(): boolean {
    return this.viewId !== undefined && this.document !== undefined;
  }

  /** Reports that document and view are both there. */
  bind(): void {
    if (!this.isBound) return;
    this.notify({ type: 'renderTargetBound', data: {} });
    this.#notifyViewport('onRenderTargetLayerBinded', { requiresPrepare: !this.isPrepared });
    this.notify({ type: 'renderReady', data: {} });
    this.notify({ type: 'drawReady', data: {} });
  }

  viewAttached(viewId: number): void {
    this.viewId = viewId;
    // The last view may have had open panels.
    this.engine.tell('view', 'holdTaps', false);
    this.notify({ type: 'nativeViewCreated', data: {} });
    this.#notifyViewport('onPlatformViewAttached');
    this.#tellSurface('created');
    this.bind();
  }

  viewRestarted(): void {
    this.#tellSurface('restarted');
    this.bind();
  }

  viewDetached(): void {
    this.#tellSurface('destroyed');
    this.notify({ type: 'destroyed', data: {} });
    this.viewId = undefined;
  }

  /** Reports a new size, but not during a stroke, because the app would lose track of the pen. */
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
    this.#notifyViewport('onSurfaceLifecycle', { stage, oldWidth, oldHeight, width, height });
  }

  penHovered({ isActive, x, y, azimuth }: Hover): void {
    this.#notifyViewport('onStylusHover', { active: isActive, x, y, azimuthAngle: azimuth });
  }

  #hear(event: EngineEvent): void {
    switch (event.type) {
      case 'presented':
        this.#notifyViewport('onCanvasPresent');
        return;
      case 'twoFingerTap':
      case 'threeFingerTap':
      case 'fingerIgnored':
        // The app recognises these gestures itself.
        return;
      case 'documentLost':
        this.forgetDocument();
        this.notify({ type: 'error', data: { code: 'DOCUMENT_RESTORE_FAILED' } });
        return;
      case 'viewportMatrixChanged':
        this.#viewMoved(event.data);
        return;
      case 'layerSelected':
        this.activeId = event.data.layerId;
        break;
      case 'strokeStarted':
      case 'strokeEnded':
        if (event.data.source) break;
        this.#isDrawing = event.type === 'strokeStarted';
        this.#notifyViewport(this.#isDrawing ? 'onNativeStrokeBegan' : 'onNativeStrokeEnded');
        this.surfaceChanged();
        break;
      case 'strokeCancelled':
        this.#isDrawing = false;
        this.#notifyViewport('onNativeStrokeCancelled', { reason: 'gesture' });
        this.surfaceChanged();
        break;
      case 'renderInvalidated':
        // The engine's worker has crashed, and the current stroke is lost.
        if (this.#isDrawing) this.#hear({ type: 'strokeCancelled', data: { layerId: this.activeId } });
        break;
      case 'transformStateChanged':
        this.#notifyViewport(
          event.data.nativeTwoFingerActive ? 'onNativeTransformBegan' : 'onNativeTransformEnded',
        );
        break;
      case 'eyedropperGestureChanged': {
        const { left = 0, top = 0 } = this.engine.view?.origin ?? {};
        const place = {
          pointerId: event.data.pointerId,
          rawX: event.data.x + left,
          rawY: event.data.y + top,
        };
        this.#notifyViewport(eyedropperNotices[event.data.phase], place);
      }
    }
    // While stored layers load, changes of layers aren't news.
    if (!this.isLoading) this.notify(event);
  }

  #viewMoved({ matrix, pixelScale, viewWidth, viewHeight }: ViewportMatrix): void {
    const values = [0, 4, 12, 1, 5, 13].map((place) => matrix[place]!);
    this.#notifyViewport('onNativeViewportMatrix', { values: [...values, 0, 0, 1], pixelScale });
    const sizes = { renderBoundWidth: viewWidth, renderBoundHeight: viewHeight, viewWidth, viewHeight };
    this.notify({ type: 'viewportMatrixChanged', data: { matrix, pixelScale, ...sizes } });
  }
}

const eyedropperNotices = {
  start: 'onCanvasEyedropperLongPress',
  update: 'onCanvasEyedropperPointerMove',
  end: 'onCanvasEyedropperPointerUp',
  cancel: 'onCanvasEyedropperPointerUp',
} as const;
