import { completeBrush, readBrush, sizeRangeOf } from '../../brush/model/brush.ts';
import { drawModes, type BrushTool } from '../../brush/model/tool.ts';
import type { InitialSnapshot } from '../../core/host/drawingPage.ts';
import type { BrushCatalog, BrushCatalogAction, BrushPayload } from '../../core/host/drawingPage/brushes.ts';
import { colorFromRgb, rgbFromColor, type Argb } from '../../core/color.ts';
import { AppLogger } from '../../core/log.ts';
import { Controller } from '../../core/state.ts';
import { showOverlayNotice, showOverlayToast } from '../../ui/notices.tsx';
import { Refusal, submit } from '../../ui/submit.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import type { DeskApp } from './app.ts';

interface BrushInHand {
  readonly properties: BrushPayload['properties'];
  readonly catalog: BrushCatalog | undefined;
  /** There is no catalogue, and none on its way. */
  readonly hasFailed?: boolean;
}

interface Brushes {
  readonly tool: BrushTool;
  readonly brush: BrushInHand;
  readonly eraser: BrushInHand;
  readonly color: Argb;
  /** The newest one first. */
  readonly recentColors: readonly Argb[];
}

/** A colour is remembered once it has come to rest, in milliseconds. */
const colorRest = 400;
const mostRecentColors = 18;

/** What the person draws with. It goes to the engine at once, and to the app to be remembered. */
export class BrushController extends Controller<Brushes> {
  readonly #engine: DrawingEngine;
  readonly #app: DeskApp;
  readonly #snapshot: InitialSnapshot;
  #lastChoice = 0;
  #newColor: Argb | undefined;
  #colorTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(engine: DrawingEngine, app: DeskApp, snapshot: InitialSnapshot) {
    super();
    this.#engine = engine;
    this.#app = app;
    this.#snapshot = snapshot;
  }

  override build(): Brushes {
    const { initialBrush, initialEraserBrush } = this.#snapshot;
    const color = (initialBrush?.color ?? [18, 18, 18]).slice(0, 3) as [number, number, number];
    const first: Brushes = {
      tool: 'brush',
      brush: { properties: initialBrush?.properties ?? {}, catalog: undefined },
      eraser: { properties: initialEraserBrush?.properties ?? {}, catalog: undefined },
      color: colorFromRgb(color),
      recentColors: [],
    };
    this.#hand(first, true);
    this.#try(this.#engine.tools.brush.setColor(color), '颜色未能交给引擎');
    const hear = async ({ brushId }: { readonly brushId?: string }) => {
      await this.#loadCatalogs();
      if (brushId !== undefined && this.ref.isCurrent) this.chooseBrush(brushId);
    };
    this.ref.onDispose(this.#app.onNotice('brushCatalogInvalidated', (notice) => void hear(notice)));
    // Another tab may have changed them meanwhile.
    const lookAgain = () => void (document.visibilityState === 'visible' && this.#loadCatalogs());
    document.addEventListener('visibilitychange', lookAgain);
    this.ref.onDispose(() => document.removeEventListener('visibilitychange', lookAgain));
    this.#try(this.#loadColors(), '最近颜色读取失败');
    void this.#loadCatalogs();
    return first;
  }

  async #loadColors(): Promise<void> {
    const { ref } = this;
    const answer = await this.#app.ask('loadRecentBrushColors', {});
    if (answer.ok && ref.isCurrent) this.state = { ...this.state, recentColors: answer.colors };
  }

  async #loadCatalogs(): Promise<void> {
    const { ref } = this;
    for (const tool of ['brush', 'eraser'] as const) {
      const request = this.#app.ask('loadBrushCatalog', { drawMode: drawModes[tool] });
      const catalog = await request.catch((error: unknown) => {
        AppLogger.error('[画布][BrushController] 笔刷目录读取失败', error);
      });
      if (!ref.isCurrent) return;
      if (catalog?.ok) {
        // What the person has chosen meanwhile may not be stored yet.
        const chosen = this.state[tool].catalog?.selectedBrushId;
        const isThere = catalog.groups.some(({ brushes }) =>
          brushes.some(({ brushId }) => brushId === chosen),
        );
        const selectedBrushId = isThere ? chosen! : catalog.selectedBrushId;
        this.#change(tool, { catalog: { ...catalog, selectedBrushId }, hasFailed: false });
        // Nobody goes on with a brush that was deleted.
        if (chosen && !isThere && selectedBrushId) this.chooseBrush(selectedBrushId, tool);
      } else if (!this.state[tool].catalog) this.#change(tool, { hasFailed: true });
    }
  }

  /** They come with the catalogue, once they are there. */
  drawStrokesFirst(brushIds: readonly string[]): void {
    this.#try(this.#app.ask('drawBrushStrokesFirst', { brushIds }), '笔触预览未能提前');
  }

  retryCatalogs(): void {
    for (const tool of ['brush', 'eraser'] as const) this.#change(tool, { hasFailed: false });
    void this.#loadCatalogs();
  }

  #change(tool: BrushTool, change: Partial<BrushInHand>): void {
    this.state = { ...this.state, [tool]: { ...this.state[tool], ...change } };
  }

  #hand(brushes: Brushes, hasNewImages: boolean): void {
    this.#try(this.#give(brushes, hasNewImages), '笔刷加载失败', true);
  }

  /** Until the engine has the brush, it goes on with the last one. */
  async #give({ tool, ...brushes }: Brushes, hasNewImages: boolean): Promise<void> {
    const { properties } = brushes[tool];
    await this.#engine.tools.brush.choose({ properties, erases: tool === 'eraser', hasNewImages });
  }

  chooseTool(tool: BrushTool): void {
    const event = { eventName: 'canvas_tool_use', properties: { tool } };
    this.#try(this.#app.ask('trackEvent', event), '事件未上报');
    if (tool === this.state.tool) return;
    this.state = { ...this.state, tool };
    this.#hand(this.state, true);
  }

  chooseBrush(brushId: string, tool = this.state.tool): void {
    this.#try(this.#chooseBrush(brushId, tool), '笔刷加载失败', true);
  }

  async #chooseBrush(brushId: string, tool: BrushTool): Promise<void> {
    const { ref } = this;
    const { catalog, properties } = this.state[tool];
    const mark = (selectedBrushId: string | null) => {
      const { catalog: shown } = this.state[tool];
      if (shown) this.#change(tool, { catalog: { ...shown, selectedBrushId } });
    };
    mark(brushId);
    this.#lastChoice += 1;
    const choice = this.#lastChoice;
    const request = this.#app.ask('applySelectedBrush', { brushId, drawMode: drawModes[tool] });
    const answer = await request.catch((error: unknown) => ({ ok: false, error: String(error) }) as const);
    if (!ref.isCurrent || choice !== this.#lastChoice) return;
    try {
      if (!answer.ok) throw new Error(answer.error);
      this.#change(tool, { properties: answer.payload.properties });
      if (tool === this.state.tool) await this.#give(this.state, true);
    } catch (error) {
      if (ref.isCurrent && choice === this.#lastChoice) {
        // The old brush is still in hand, and this one can be tapped again.
        this.#change(tool, { properties });
        mark(catalog?.selectedBrushId ?? null);
        // It may be gone.
        void this.#loadCatalogs();
      }
      throw error;
    }
  }

  /** Brushes have changed, and with a payload also the one that this tool has. */
  show(tool: BrushTool, catalog: BrushCatalog, payload: BrushPayload | undefined): void {
    // What was tapped before is out of date.
    this.#lastChoice += 1;
    this.#change(tool, { catalog, ...(payload && { properties: payload.properties }) });
    if (payload && tool === this.state.tool) this.#hand(this.state, true);
    // The other tool has the same brushes.
    void this.#loadCatalogs();
  }

  /** Carries out an entry of the panel's menu. */
  async act(action: BrushCatalogAction, groupId: string): Promise<void> {
    const { tool } = this.state;
    const brushId = this.state[tool].catalog?.selectedBrushId ?? undefined;
    const request = { action, groupId, drawMode: drawModes[tool], ...(brushId !== undefined && { brushId }) };
    const done = await submit({ problem: '操作失败，请重试' }, async () => {
      const answer = await this.#app.ask('brushCatalogAction', request, { timeout: Infinity });
      if (!answer.ok) throw new Refusal(answer.error);
      return answer;
    });
    if (!done) return;
    this.show(tool, done, done.payload);
    // The system has told where an exported file went.
    if (!done.cancelled && !action.startsWith('export')) showOverlayNotice(done.message);
  }

  /** Size or opacity of the brush in hand, while the finger is on its slider. */
  setValue(value: { readonly currentSize: number } | { readonly opacity: number }): void {
    const { tool } = this.state;
    this.#change(tool, { properties: { ...this.state[tool].properties, ...value } });
  }

  scaleSize(factor: number): void {
    const brush = readBrush(this.state[this.state.tool].properties);
    const [least, most] = sizeRangeOf(brush);
    const { currentSize } = completeBrush(brush);
    this.setValue({ currentSize: Math.min(most, Math.max(least, currentSize * factor)) });
    this.endValue();
  }

  endValue(): void {
    this.#hand(this.state, false);
    const { tool } = this.state;
    const { brushId, currentSize, opacity } = this.state[tool].properties;
    const values = {
      brushId: String(brushId),
      drawMode: drawModes[tool],
      ...(typeof currentSize === 'number' && { currentSize }),
      ...(typeof opacity === 'number' && { opacity }),
    };
    this.#try(this.#app.ask('persistBrushSidebarScalars', values), '笔刷大小未能保存');
  }

  setColor(color: Argb): void {
    this.state = { ...this.state, color };
    this.#try(this.#engine.tools.brush.setColor(rgbFromColor(color)), '颜色未能交给引擎');
    this.#newColor = color;
    clearTimeout(this.#colorTimer);
    this.#colorTimer = setTimeout(() => this.rememberColor(), colorRest);
  }

  /** At once, where the page may soon be gone. */
  rememberColor(): void {
    const argb = this.#newColor;
    clearTimeout(this.#colorTimer);
    this.#newColor = undefined;
    if (argb === undefined) return;
    const others = this.state.recentColors.filter((color) => color !== argb);
    this.state = { ...this.state, recentColors: [argb, ...others].slice(0, mostRecentColors) };
    this.#try(this.#app.ask('persistBrushColor', { argb }), '颜色未能保存');
    this.#try(this.#app.ask('pushRecentBrushColor', { argb }), '最近颜色未能保存');
  }

  #try(work: Promise<unknown>, failure: string, isShown = false): void {
    work.catch((error: unknown) => {
      AppLogger.error(`[画布][BrushController] ${failure}`, error);
      if (isShown) showOverlayToast(failure);
    });
  }
}
