import { completeBrush, readBrush, sizeRangeOf } from '../../brush/model/brush.ts';
import { drawModes, type BrushOrEraser } from '../../brush/model/tool.ts';
import type { InitialSnapshot } from '../../core/host/drawingPage.ts';
import type { BrushCatalog, BrushCatalogAction, BrushPayload } from '../../core/host/drawingPage/brushes.ts';
import { colorFromRgb, rgbFromColor, type Argb } from '../../core/color.ts';
import { AppLogger } from '../../core/log.ts';
import { Controller } from '../../core/state.ts';
import { showOverlayNotice, showOverlayToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import { clamp } from '../../core/pixels/geometry.ts';
import { Problem } from '../../core/problem.ts';
import type { DeskApp } from './app.ts';

interface ToolBrush {
  readonly properties: BrushPayload['properties'];
  readonly catalog: BrushCatalog | undefined;
  /** The catalogue couldn't be loaded. */
  readonly hasFailed?: boolean;
}

interface Brushes {
  readonly tool: BrushOrEraser;
  readonly brush: ToolBrush;
  readonly eraser: ToolBrush;
  readonly color: Argb;
  /** Newest first. */
  readonly recentColors: readonly Argb[];
}

/** A colour becomes a recent one when it hasn't changed for this long. */
const colorRestMs = 400;
const mostRecentColors = 18;

/** The brush, the eraser and the colour. Changes go to the engine at once, and to the app to be stored. */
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
    this.#applyBrush(first, true);
    this.#try(this.#engine.tools.brush.setColor(color), '颜色未能交给引擎');
    const reload = async ({ brushId }: { readonly brushId?: string }) => {
      await this.#loadCatalogs();
      if (brushId !== undefined && this.ref.isCurrent) this.chooseBrush(brushId);
    };
    this.ref.onDispose(this.#app.onNotice('brushCatalogInvalidated', (notice) => void reload(notice)));
    const reloadIfVisible = () => void (document.visibilityState === 'visible' && this.#loadCatalogs());
    document.addEventListener('visibilitychange', reloadIfVisible);
    this.ref.onDispose(() => document.removeEventListener('visibilitychange', reloadIfVisible));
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
        // The user's latest choice may not be stored yet.
        const chosen = this.state[tool].catalog?.selectedBrushId;
        const isThere = catalog.groups.some(({ brushes }) =>
          brushes.some(({ brushId }) => brushId === chosen),
        );
        const selectedBrushId = isThere ? chosen! : catalog.selectedBrushId;
        this.#change(tool, { catalog: { ...catalog, selectedBrushId }, hasFailed: false });
        // The selected brush has been deleted.
        if (chosen && !isThere && selectedBrushId) this.chooseBrush(selectedBrushId, tool);
      } else if (!this.state[tool].catalog) this.#change(tool, { hasFailed: true });
    }
  }

  /** Asks for these previews to be drawn first. They arrive with a new catalogue. */
  drawStrokesFirst(brushIds: readonly string[]): void {
    this.#try(this.#app.ask('drawBrushStrokesFirst', { brushIds }), '笔触预览未能提前');
  }

  retryCatalogs(): void {
    for (const tool of ['brush', 'eraser'] as const) this.#change(tool, { hasFailed: false });
    void this.#loadCatalogs();
  }

  #change(tool: BrushOrEraser, change: Partial<ToolBrush>): void {
    this.state = { ...this.state, [tool]: { ...this.state[tool], ...change } };
  }

  #applyBrush(brushes: Brushes, hasNewImages: boolean): void {
    this.#try(this.#sendBrush(brushes, hasNewImages), '笔刷加载失败', true);
  }

  /** Until this resolves, the engine draws with the last brush. */
  async #sendBrush({ tool, ...brushes }: Brushes, hasNewImages: boolean): Promise<void> {
    const { properties } = brushes[tool];
    await this.#engine.tools.brush.choose({ properties, erases: tool === 'eraser', hasNewImages });
  }

  chooseTool(tool: BrushOrEraser): void {
    const event = { eventName: 'canvas_tool_use', properties: { tool } };
    this.#try(this.#app.ask('trackEvent', event), '事件未上报');
    if (tool === this.state.tool) return;
    this.state = { ...this.state, tool };
    this.#applyBrush(this.state, true);
  }

  chooseBrush(brushId: string, tool = this.state.tool): void {
    this.#try(this.#chooseBrush(brushId, tool), '笔刷加载失败', true);
  }

  async #chooseBrush(brushId: string, tool: BrushOrEraser): Promise<void> {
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
      if (tool === this.state.tool) await this.#sendBrush(this.state, true);
    } catch (error) {
      if (ref.isCurrent && choice === this.#lastChoice) {
        // Go back to the old brush, so that this one can be tapped again.
        this.#change(tool, { properties });
        mark(catalog?.selectedBrushId ?? null);
        // The brush may have been deleted.
        void this.#loadCatalogs();
      }
      throw error;
    }
  }

  /** Shows a changed catalogue. With a payload, the tool's own brush has changed too. */
  show(tool: BrushOrEraser, catalog: BrushCatalog, payload: BrushPayload | undefined): void {
    // Ignore the answer to an earlier tap.
    this.#lastChoice += 1;
    this.#change(tool, { catalog, ...(payload && { properties: payload.properties }) });
    if (payload && tool === this.state.tool) this.#applyBrush(this.state, true);
    // The other tool uses the same brushes.
    void this.#loadCatalogs();
  }

  /** Runs an action from the panel's menu. */
  async act(action: BrushCatalogAction, groupId: string): Promise<void> {
    const { tool } = this.state;
    const brushId = this.state[tool].catalog?.selectedBrushId ?? undefined;
    const request = { action, groupId, drawMode: drawModes[tool], ...(brushId !== undefined && { brushId }) };
    const done = await submit({ problem: '操作失败，请重试' }, async () => {
      const answer = await this.#app.ask('brushCatalogAction', request, { timeout: Infinity });
      if (!answer.ok) throw new Problem(answer.error);
      return answer;
    });
    if (!done) return;
    this.show(tool, done, done.payload);
    // After an export, the system has already said where the file is.
    if (!done.cancelled && !action.startsWith('export')) showOverlayNotice(done.message);
  }

  /** Called while a slider moves: strokes use the new value at once. `endValue` stores it. */
  setValue(value: { readonly currentSize: number } | { readonly opacity: number }): void {
    const { tool } = this.state;
    this.#change(tool, { properties: { ...this.state[tool].properties, ...value } });
    this.#applyBrush(this.state, false);
  }

  scaleSize(factor: number): void {
    const brush = readBrush(this.state[this.state.tool].properties);
    const [least, most] = sizeRangeOf(brush);
    const { currentSize } = completeBrush(brush);
    this.setValue({ currentSize: clamp(currentSize * factor, least, most) });
    this.endValue();
  }

  endValue(): void {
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
    this.#colorTimer = setTimeout(() => this.rememberColor(), colorRestMs);
  }

  /** Call this before the page may close. Otherwise it runs once the colour has settled. */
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
