import { drawingMemory, type DrawingPageKind } from '../../brush/model/memory.ts';
import { keepUnfinishedBrushes } from '../../brush/store/editing.ts';
import { loadInitialBrush } from '../../brush/store/pageRequests.ts';
import { initialPanelOf, sendPanelUpdates } from '../../ai/pageRequests.ts';
import { CanvasStorage } from '../documents/canvasList.ts';
import { CanvasDocumentRestoreService } from '../documents/restore.ts';
import { saveCheckpoint } from '../documents/save.ts';
import { changeLayers } from '../layers/layerStore.ts';
import { TrackingService } from '../../core/analytics.ts';
import { drawingPage, type SessionRequests, type PageAnswers } from '../../core/host/drawingPage.ts';
import type { BrushPayload, DrawMode } from '../../core/host/drawingPage/brushes.ts';
import type { PageSession } from '../../core/host/drawingPage/session.ts';
import { isPlainName } from '../../core/files.ts';
import { HostError, missingHandler } from '../../core/host/channel.ts';
import { logTaggedError } from '../../core/log.ts';

const tag = '原生AI业务桥';

/** Fields that identify a request. The answer repeats them. */
interface Sender extends Partial<PageSession> {
  readonly requestId?: string;
  readonly protocolVersion?: number;
}

type Handler = (request: never) => Promise<object>;

/**
 * Answers the requests of the drawing page, whether it is the host's or the app's own. It rejects requests from older
 * sessions, and passes the others to the code responsible for them.
 */
export class PageBridge {
  /** Set from when the page starts loading its canvas until it leaves it. */
  #session: PageSession | undefined;
  #stopTelling: () => void = () => undefined;
  readonly #handlers: Readonly<Record<string, Handler>>;

  constructor(answers: Partial<PageAnswers>, pageKind: DrawingPageKind) {
    this.#handlers = { ...answers, ...this.#requests };
    drawingMemory.pageKind = pageKind;
  }

  /** Answers the host's page until the returned function is called. */
  answerHostPage(): () => void {
    const answers = Object.keys(this.#handlers).map((method) => [
      method,
      (request: Sender) => this.answer(method, request),
    ]);
    const stop = drawingPage.answer(Object.fromEntries(answers));
    return () => {
      stop();
      this.end();
    };
  }

  /** Ends the session. Later requests from the page are refused. */
  end(): void {
    this.#stopTelling();
    this.#session = undefined;
  }

  async answer(method: string, request: Sender): Promise<object> {
    const handle = this.#handlers[method];
    try {
      if (!handle) throw new HostError(missingHandler, `Nobody answers ${method}`);
      if (method === 'loadInitialSnapshot' || this.#isCurrent(request)) {
        return withBridgeEnvelope(request, await handle(request as never));
      }
      // A closing page may send this late. It has nothing left to save.
      if (method === 'flushForLifecycle') {
        return withBridgeEnvelope(request, { ok: true, skipped: true, reason: 'stale_session' });
      }
      throw new HostError('STALE_SESSION', '原生画布请求不属于当前会话');
    } catch (error) {
      logTaggedError(tag, 'answer', `桥接请求异常 method=${method}`, error);
      throw error;
    }
  }

  #isCurrent({ canvasId, sessionId }: Sender): boolean {
    const session = this.#session;
    return session !== undefined && session.canvasId === canvasId && session.sessionId === sessionId;
  }

  readonly #requests: SessionRequests = {
    loadInitialSnapshot: async (request) => {
      const { canvasId, sessionId, documentWidth: width, documentHeight: height, checksPixels } = request;
      // The id becomes part of file paths.
      if (!isPlainName(canvasId) || !(width > 0) || !(height > 0)) {
        throw new HostError('INVALID_ARGS', 'loadInitialSnapshot 参数非法');
      }
      if (!sessionId) throw new HostError('INVALID_ARGS', 'loadInitialSnapshot sessionId 为空');
      const session = { canvasId, sessionId };
      this.#session = session;
      await keepUnfinishedBrushes();
      const [restoreDocument, canvas, initialBrush, initialEraserBrush] = await Promise.all([
        CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, { width, height }, checksPixels),
        CanvasStorage.findCanvasById(canvasId).catch(() => undefined),
        firstBrushIfAny(1),
        firstBrushIfAny(2),
      ]);
      if (this.#session !== session) throw new HostError('STALE_SESSION', '旧画布初始化恢复已失效');
      this.#stopTelling();
      this.#stopTelling = sendPanelUpdates(session, { width, height }, canvas?.creationMode);
      return {
        ...initialPanelOf(canvasId),
        canvasReady: true,
        restoreDocument,
        expectedDrawableLayerCount: restoreDocument.layers.length,
        initialBrush,
        initialEraserBrush,
      };
    },

    requestSave: saveCheckpoint,
    requestFlushFast: (request) => saveCheckpoint({ mode: 'fast', ...request }),

    async persistSelectedLayerStackIndex({ canvasId, stackIndexBottomFirst, hiveLayerId }) {
      if (!(stackIndexBottomFirst >= 0)) return { ok: false, error: '参数非法' };
      await changeLayers(canvasId, (stored) => {
        const selectedLayerId = hiveLayerId || stored.layers[Math.trunc(stackIndexBottomFirst)]?.id;
        return selectedLayerId ? { ...stored, selectedLayerId } : stored;
      });
      return { ok: true };
    },

    /** Nothing to do: brushes and colours are stored as they change. */
    flushForLifecycle: async () => ({ ok: true }),

    completeExit: async () => {
      this.end();
      return { ok: true };
    },

    async trackEvent({ canvasId, eventName, properties }) {
      if (!eventName) return { ok: false, error: '缺少事件名' };
      TrackingService.track(eventName, { canvas_id: canvasId, ...properties });
      return { ok: true };
    },
  };
}

function withBridgeEnvelope(request: Sender, answer: object): object {
  const { protocolVersion = 1, sessionId = '', canvasId = '', requestId = '' } = request;
  return { ...answer, protocolVersion, sessionId, canvasId, requestId };
}

/** A missing brush must not keep the canvas from opening. */
async function firstBrushIfAny(drawMode: DrawMode): Promise<BrushPayload | null> {
  try {
    return await loadInitialBrush(drawMode);
  } catch (error) {
    logTaggedError('原生首笔刷载荷', 'buildModeBrushPayload', `首笔刷不可用 drawMode=${drawMode}`, error);
    return null;
  }
}
