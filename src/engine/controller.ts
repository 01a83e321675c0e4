import type { Rgb } from '../core/color.ts';
import { AppEvent, AppEventBus } from '../core/events.ts';
import { asJsonMap, parseIntLenient, toByteList, type JsonMap } from '../core/json.ts';
import { HostError, type CallOptions } from '../core/host/channel.ts';
import type { EngineErrorCode } from '../core/host/engine/errors.ts';
import type { EngineNotice } from '../core/host/engine/notices.ts';
import type { BrushSettings, PluginCalls } from '../core/host/engine/plugin.ts';
import { logTaggedError, logTaggedInfo, logTaggedWarning } from '../core/log.ts';
import {
  parseLayerPixelReadout,
  parseLayerStackSnapshot,
  type LayerPixelReadout,
  type LayerStackSnapshot,
} from './layerReplies.ts';
import { EnginePluginChannels } from './plugin.ts';

const tag = '画布控制器';

/** Pictures of many large layers take a while on a slow phone. */
const timeoutMs = 120_000;

const warmupCodes: readonly EngineErrorCode[] = ['SDK_NOT_READY', 'LAYER_BOOTSTRAP_IN_PROGRESS'];

type Method = keyof PluginCalls;
type Argument<M extends Method> = Parameters<PluginCalls[M]>[0];
type Invoke<M extends Method> = (
  method: M,
  argument: Argument<M> | undefined,
  options: CallOptions,
) => Promise<unknown>;

function isEngineWarmupError(error: unknown): error is HostError {
  return error instanceof HostError && (warmupCodes as readonly string[]).includes(error.code);
}

/**
 * Commands and notices of one view of the engine. Call `attach` with its id when it is shown. Commands wait until the
 * view can draw, and run one after the other. Reads wait for earlier commands, but block nothing.
 */
export class NativeCanvasController {
  readonly notices = new AppEvent<EngineNotice>('NativeCanvasController');
  #viewId: number | undefined;
  #isRenderReady = false;
  #isDisposed = false;
  #readyWait: Promise<void> | undefined;
  readonly #pauses = new Set<() => void>();
  #lastCommand: Promise<unknown> = Promise.resolve();
  /** Whether taps close panels, and whether the view has been told. */
  #catchesTaps = { isWanted: false, isSet: false };
  readonly #stopListening = AppEventBus.listen(EnginePluginChannels.notices, (notice) => this.#hear(notice));

  attach(viewId: number): void {
    if (viewId === this.#viewId) return;
    if (this.#viewId !== undefined) this.#loseView();
    this.#viewId = viewId;
    this.#catchesTaps.isSet = false;
    this.#endPauses();
    this.#syncTapCatching().catch(() => undefined);
  }

  /** Simultaneous callers share the time-out of the first one. */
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
    this.notices.listeners.clear();
    this.#endPauses();
  }

  /** PNG. */
  async getWorkImage(width: number, height: number): Promise<Uint8Array | undefined> {
    return toByteList(await this.#read('getWorkImage', { width, height }));
  }

  async getLayerStackSnapshot(): Promise<LayerStackSnapshot> {
    return parseLayerStackSnapshot(await this.#read('getLayerStackSnapshot'));
  }

  /** Undefined for an empty layer. */
  async getImageOnLayer(layerId: number): Promise<LayerPixelReadout | undefined> {
    return parseLayerPixelReadout(await this.#read('getImageOnLayer', { layerId }));
  }

  async getPlaybackFrameCount(): Promise<number> {
    return parseIntLenient(await this.#read('getCompositionPlaybackFrameCount')) ?? 0;
  }

  setPlaybackEnabled(enabled: boolean): Promise<void> {
    return this.#change('setCompositionPlaybackEnabled', { enabled });
  }

  setPlaybackFolder(path: string): Promise<void> {
    return this.#change('setCompositionPlaybackArchiveDirectory', { path });
  }

  deleteLayers(layerIds: readonly number[]): Promise<void> {
    return this.#change('deleteLayers', { layerIds });
  }

  setLayerName(layerId: number, name: string, addHistory = true): Promise<void> {
    return this.#change('setLayerName', { layerId, name, addHistory });
  }

  /** Resolves to the id of the merged layer. */
  mergeLayerDown(srcLayerId: number, targetLayerId: number): Promise<number> {
    return this.#changeForLayer('mergeLayerDown', { srcLayerId, targetLayerId });
  }

  /** Adds a layer with a PNG of the document's size, above another one or on top. Resolves to its id. */
  createLayerWithImage(image: Uint8Array, width: number, height: number, uponLayerId = -1): Promise<number> {
    const layer = { image, width, height, uponLayerId, openTransform: false } as const;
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

  /** Draws the view again. */
  async requestDisplayRefresh(): Promise<void> {
    await EnginePluginChannels.invoke('requestDisplayRefresh');
  }

  /** While enabled, a tap on the canvas sends the notice `canvasTapped` and draws nothing. */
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

  #hear(notice: EngineNotice): void {
    if (this.#viewId === undefined || (notice.viewId ?? this.#viewId) !== this.#viewId) return;
    switch (notice.type) {
      case 'drawReady':
        this.#markRenderReady();
        this.#endPauses();
        break;
      case 'renderInvalidated':
      case 'destroyed':
        this.#loseView();
    }
    AppEventBus.fire(this.notices, notice);
  }

  #markRenderReady(): void {
    if (!this.#isRenderReady) logTaggedInfo(tag, '_markRenderReady', `drawReady viewId=${this.#viewId}`);
    this.#isRenderReady = true;
  }

  #loseView(): void {
    this.#isRenderReady = false;
    // Later callers get the full time-out again.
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
      // No notice tells when the layers have loaded.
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

  /** Ends early when the view is attached, gets ready or is disposed of. */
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

  async #change<M extends Method>(method: M, argument: Argument<M>): Promise<void> {
    await this.#enqueue(method, argument);
  }

  async #changeForLayer<M extends Method>(method: M, argument: Argument<M>): Promise<number> {
    const id = await this.#enqueue(method, argument);
    if (typeof id === 'number' && id > 0) return id;
    throw new HostError('INVALID_LAYER_ID', `${method} 未返回有效图层 id`);
  }

  #enqueue<M extends Method>(method: M, argument: Argument<M>): Promise<unknown> {
    const command = this.#read(method, argument);
    this.#lastCommand = command.catch(() => undefined);
    return command;
  }

  async #read<M extends Method>(method: M, argument?: Argument<M>): Promise<unknown> {
    const invoke = () => (EnginePluginChannels.invoke as Invoke<M>)(method, argument, { timeout: timeoutMs });
    this.#ensureAttached();
    const [ready] = await Promise.allSettled([this.waitUntilReady(), this.#lastCommand]);
    if (ready.status === 'rejected') throw ready.reason;
    this.#ensureAttached();
    try {
      return await invoke();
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
      return await invoke();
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
