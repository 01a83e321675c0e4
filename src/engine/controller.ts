import { AppEvent, AppEventBus } from '../core/events.ts';
import { asJsonMap, parseIntLenient, toByteList, type JsonMap } from '../core/json.ts';
import { HostError } from '../core/host/channel.ts';
import { logTaggedError, logTaggedInfo, logTaggedWarning } from '../core/log.ts';
import type { EngineEvent } from './events.ts';
import {
  parseLayerPixelReadout,
  parseLayerStackSnapshot,
  type LayerPixelReadout,
  type LayerStackSnapshot,
} from './layerReplies.ts';
import type { Rgb } from './legacy.ts';
import { EnginePluginChannels, type BrushSettings } from './plugin.ts';

const tag = '画布控制器';

/** Pictures of many large layers take their time on a slow phone; in milliseconds. */
const patience = 120_000;

/** Codes of an engine that is still being set up. */
const warmupCodes = ['SDK_NOT_READY', 'LAYER_BOOTSTRAP_IN_PROGRESS'];

function isEngineWarmupError(error: unknown): error is HostError {
  return error instanceof HostError && warmupCodes.includes(error.code);
}

/**
 * Speaks for one view of the engine. Who shows the view calls `attach` with its id; until then, and whenever the
 * view can't draw, commands wait. They are made one after the other; reading waits for those before it, but holds
 * nothing up.
 */
export class NativeCanvasController {
  /** What the engine tells of this view. */
  readonly events = new AppEvent<EngineEvent>('NativeCanvasController');
  #viewId: number | undefined;
  #isRenderReady = false;
  #isDisposed = false;
  #readyWait: Promise<void> | undefined;
  readonly #pauses = new Set<() => void>();
  #lastCommand: Promise<unknown> = Promise.resolve();
  /** Whether taps on the canvas shall close panels, and whether the view has been told so. */
  #catchesTaps = { isWanted: false, isSet: false };
  readonly #stopListening = AppEventBus.listen(EnginePluginChannels.events, (event) =>
    this.#handleEvent(event),
  );

  attach(viewId: number): void {
    if (viewId === this.#viewId) return;
    if (this.#viewId !== undefined) this.#loseView();
    this.#viewId = viewId;
    this.#catchesTaps.isSet = false;
    this.#endPauses();
    this.#syncTapCatching().catch(() => undefined);
  }

  /** All who wait at the same time share one wait, with the time-out of the first. */
  waitUntilReady(timeout = 30_000): Promise<void> {
    if (this.#readyWait) return this.#readyWait;
    const wait = this.#becomeReady(timeout).finally(() => {
      if (this.#readyWait === wait) this.#readyWait = undefined;
    });
    this.#readyWait = wait;
    return wait;
  }

  dispose(): void {
    logTaggedInfo(tag, 'dispose', `释放控制器 viewId=${this.#viewId}`);
    this.#isDisposed = true;
    this.#stopListening();
    this.events.listeners.clear();
    this.#endPauses();
  }

  /** The whole picture as PNG. */
  async getWorkImage(width: number, height: number): Promise<Uint8Array | undefined> {
    return toByteList(await this.#read('getWorkImage', { width, height }));
  }

  async getLayerStackSnapshot(): Promise<LayerStackSnapshot> {
    return parseLayerStackSnapshot(await this.#read('getLayerStackSnapshot'));
  }

  /** Nothing for an empty layer. */
  async getImageOnLayer(layerId: number): Promise<LayerPixelReadout | undefined> {
    return parseLayerPixelReadout(await this.#read('getImageOnLayer', { layerId }));
  }

  async getCompositionPlaybackFrameCount(): Promise<number> {
    return parseIntLenient(await this.#read('getCompositionPlaybackFrameCount')) ?? 0;
  }

  setCompositionPlaybackEnabled(enabled: boolean): Promise<void> {
    return this.#change('setCompositionPlaybackEnabled', { enabled });
  }

  setCompositionPlaybackArchiveDirectory(path: string): Promise<void> {
    return this.#change('setCompositionPlaybackArchiveDirectory', { path });
  }

  deleteLayers(layerIds: readonly number[]): Promise<void> {
    return this.#change('deleteLayers', { layerIds });
  }

  setLayerName(layerId: number, name: string, addHistory = true): Promise<void> {
    return this.#change('setLayerName', { layerId, name, addHistory });
  }

  /** Answers the id of the layer that is left. */
  mergeLayerDown(srcLayerId: number, targetLayerId: number): Promise<number> {
    return this.#changeForLayer('mergeLayerDown', { srcLayerId, targetLayerId });
  }

  /** Makes a layer of a PNG of the document's size, above another one or on top, and answers its id. */
  createLayerWithImage(image: Uint8Array, width: number, height: number, uponLayerId = -1): Promise<number> {
    const layer = { image, width, height, uponLayerId, openTransform: false };
    return this.#changeForLayer('createLayerWithImage', layer);
  }

  async setBrushColor(color: Rgb): Promise<void> {
    await this.waitUntilReady();
    await EnginePluginChannels.invoke('setBrushColor', color);
  }

  async applyBrush(brush: BrushSettings): Promise<void> {
    if (Object.keys(brush.properties).length === 0) throw new Error('笔刷描述为空，无法下发到原生 SDK');
    await this.waitUntilReady();
    await EnginePluginChannels.invoke('applyBrush', brush);
  }

  /** Has the view shown again; nothing is built anew. */
  async requestDisplayRefresh(): Promise<void> {
    await EnginePluginChannels.invoke('requestDisplayRefresh');
  }

  /** While enabled, a tap on the canvas comes as the event `canvasTapped` and draws nothing. */
  async setPanelDismissGestureEnabled(enabled: boolean): Promise<void> {
    this.#catchesTaps.isWanted = enabled;
    await this.#syncTapCatching();
  }

  async #syncTapCatching(): Promise<void> {
    const { isWanted: enabled, isSet } = this.#catchesTaps;
    if (this.#viewId === undefined || this.#isDisposed || enabled === isSet) return;
    this.#catchesTaps.isSet = enabled;
    try {
      await EnginePluginChannels.invoke('setPanelDismissGestureEnabled', { viewId: this.#viewId, enabled });
    } catch (error) {
      this.#catchesTaps.isSet = isSet;
      throw error;
    }
  }

  #handleEvent(event: EngineEvent): void {
    if (this.#viewId === undefined || (event.viewId ?? this.#viewId) !== this.#viewId) return;
    switch (event.type) {
      case 'drawReady':
        this.#markRenderReady();
        this.#endPauses();
        break;
      case 'renderInvalidated':
      case 'destroyed':
        this.#loseView();
    }
    AppEventBus.fire(this.events, event);
  }

  #markRenderReady(): void {
    if (!this.#isRenderReady) logTaggedInfo(tag, '_markRenderReady', `drawReady viewId=${this.#viewId}`);
    this.#isRenderReady = true;
  }

  #loseView(): void {
    this.#isRenderReady = false;
    // Who asks from now on has the whole time again.
    this.#readyWait = undefined;
  }

  async #becomeReady(timeout: number): Promise<void> {
    const deadline = performance.now() + timeout;
    for (;;) {
      const canAsk = this.#viewId !== undefined && !this.#isDisposed;
      const diagnostics = canAsk ? asJsonMap(await EnginePluginChannels.readDiagnostics()) : undefined;
      if (this.#isDisposed) throw new Error('画布控制器已释放');
      const state = this.#viewState(diagnostics);
      if (state === 'ready') {
        this.#markRenderReady();
        return;
      }
      const left = deadline - performance.now();
      if (left <= 0 || (state === 'failed' && this.#isRenderReady)) {
        throw new DOMException(this.#lateMessage(diagnostics), 'TimeoutError');
      }
      // The end of the set-up comes without an event.
      await this.#pause(Math.min(left, this.#isRenderReady ? 50 : 250));
    }
  }

  #viewState(diagnostics: JsonMap | undefined): 'ready' | 'failed' | 'waiting' {
    if (!diagnostics || (diagnostics.activeViewId ?? this.#viewId) !== this.#viewId) return 'waiting';
    if (diagnostics.documentRestoreFailed === true) return 'failed';
    return diagnostics.drawReady === true && diagnostics.layerBootstrapInProgress !== true
      ? 'ready'
      : 'waiting';
  }

  #lateMessage(diagnostics: JsonMap | undefined): string {
    if (this.#viewId === undefined) return '画布 PlatformView 未挂载，无法进入 ready';
    const reason = this.#isRenderReady ? '：drawReady 已到但图层 bootstrap 未结束' : '';
    return `画布 waitUntilReady 超时${reason} viewId=${this.#viewId} diagnostics=${JSON.stringify(diagnostics ?? null)}`;
  }

  /** Ends early when the view is attached, gets ready or is given up. */
  #pause(limit: number): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer);
        this.#pauses.delete(end);
        resolve();
      };
      const timer = setTimeout(end, limit);
      this.#pauses.add(end);
    });
  }

  #endPauses(): void {
    for (const end of this.#pauses) end();
  }

  async #change(method: string, argument: unknown): Promise<void> {
    await this.#enqueueEngineCall(method, argument);
  }

  async #changeForLayer(method: string, argument: unknown): Promise<number> {
    const id = await this.#enqueueEngineCall(method, argument);
    if (typeof id === 'number' && id > 0) return id;
    throw new HostError('INVALID_LAYER_ID', `${method} 未返回有效图层 id`);
  }

  #enqueueEngineCall(method: string, argument: unknown): Promise<unknown> {
    const command = this.#read(method, argument);
    this.#lastCommand = command.catch(() => undefined);
    return command;
  }

  async #read(method: string, argument?: unknown): Promise<unknown> {
    this.#ensureAttached();
    const [ready] = await Promise.allSettled([this.waitUntilReady(), this.#lastCommand]);
    if (ready.status === 'rejected') throw ready.reason;
    this.#ensureAttached();
    try {
      return await EnginePluginChannels.invoke(method, argument, { timeout: patience });
    } catch (error) {
      if (!(error instanceof HostError)) logTaggedError(tag, method, `图层命令失败 error=${String(error)}`);
      if (!isEngineWarmupError(error)) throw error;
      logTaggedWarning(tag, method, `可重试错误 code=${error.code}，等待 bootstrap 后重试`);
    }
    await this.waitUntilReady(8000).catch(() => {
      const message = `等待 bootstrap 超时，仍尝试重试命令 viewId=${this.#viewId}`;
      logTaggedWarning(tag, '_waitUntilLayerBootstrapIdle', message);
    });
    this.#ensureAttached();
    try {
      return await EnginePluginChannels.invoke(method, argument, { timeout: patience });
    } catch (error) {
      logTaggedError(
        tag,
        method,
        `重试仍失败 code=${error instanceof HostError ? error.code : String(error)}`,
      );
      throw error;
    }
  }

  #ensureAttached(): void {
    const fail = (line: string, message: string): never => {
      logTaggedError(tag, '_ensureAttached', line);
      throw new Error(message);
    };
    const viewId = this.#viewId;
    if (viewId === undefined) fail('失败：PlatformView 未挂载', '画布 PlatformView 未挂载，无法执行命令');
    if (this.#isDisposed) {
      fail(`失败：控制器已释放 viewId=${viewId}`, `画布控制器已释放，无法执行命令 viewId=${viewId}`);
    }
  }
}
