import type { SaveCanvasRequest } from '../../core/host/drawingPage.ts';
import { isStoreFull, openTemporaryFolder } from '../../core/files.ts';
import { HostError } from '../../core/host/channel.ts';
import { AppLogger } from '../../core/log.ts';
import { Controller } from '../../core/state.ts';

import type { Checkpoint, DrawingEngine } from '../../core/drawing/engine.ts';
import type { DeskApp } from './app.ts';
import type { OpenDocument } from './openDocument.ts';

/** All is saved, with what lists show of it, this long after the last change, in milliseconds, … */
const calm = 2000;
/** … and whatever follows, this long after the first one. */
const longest = 10_000;

/**
 * The pixels themselves are safe much sooner, for a tab can end at any moment. Between two such saves the device rests
 * for some times as long as the last one took, within these limits, in milliseconds.
 */
const rest = { times: 2, least: 500, most: 1500 };

interface Saving {
  /** What the person has to hear: the work is not safe. */
  readonly problem: string | undefined;
  /** Of the last save. */
  readonly previewPath: string | undefined;
}

type SaveMethod =
  | 'requestSave'
  /** Only what is drawn, which no stroke has to wait for. */
  | 'requestFlushFast';

/** Has the app save the drawing. What a save that fails was to bring comes with the next one. */
export class SaveController extends Controller<Saving> {
  readonly #engine: DrawingEngine;
  readonly #app: DeskApp;
  readonly #document: OpenDocument;
  /** The versions of the layers whose pixels the app has. */
  #saved: ReadonlyMap<number, number>;
  /** Counts them; the device has what they made up to one, and lists show it up to another. */
  #changes = 0;
  #safeChanges = 0;
  #shownChanges = 0;
  /** Since the last save of all. */
  #firstChange: number | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #fastTimer: ReturnType<typeof setTimeout> | undefined;
  #restUntil = performance.now() + rest.least;
  #running: Promise<boolean> | undefined;
  #isOver = false;

  constructor(engine: DrawingEngine, app: DeskApp, document: OpenDocument) {
    super();
    this.#engine = engine;
    this.#app = app;
    this.#document = document;
    this.#saved = document.versions;
  }

  override build(): Saving {
    this.ref.onDispose(
      this.#engine.onEvent(({ type }) => {
        if (type === 'undoRedoChanged' || type === 'layerSelected') this.#change();
      }),
    );
    this.ref.onDispose(() => this.end());
    if (this.#document.isNew) this.#change();
    return { problem: undefined, previewPath: undefined };
  }

  /** To be called when the canvas is left: the engine goes on with another while this page still leaves the screen. */
  end(): void {
    this.#isOver = true;
    clearTimeout(this.#timer);
    clearTimeout(this.#fastTimer);
  }

  #change(): void {
    if (this.#isOver) return;
    const now = performance.now();
    this.#changes += 1;
    this.#firstChange ??= now;
    this.#plan(Math.min(calm, this.#firstChange + longest - now));
    if (!this.#running) this.#saveSoon();
  }

  /** At once, where the device has rested: later, the next stroke would be on its way, and the save wait for it. */
  #saveSoon(): void {
    if (this.#isOver) return;
    this.#fastTimer ??= setTimeout(() => {
      this.#fastTimer = undefined;
      void this.save('requestFlushFast');
    }, this.#restUntil - performance.now());
  }

  #plan(delay: number): void {
    clearTimeout(this.#timer);
    if (!this.#isOver) this.#timer = setTimeout(() => void this.save(), delay);
  }

  get isSafe(): boolean {
    return this.#safeChanges === this.#changes;
  }

  /** Answers whether everything is safe. One save runs at a time; changes that come during one wait for the next. */
  async save(method: SaveMethod = 'requestSave'): Promise<boolean> {
    while (this.#running) await this.#running;
    const done = method === 'requestSave' ? this.#shownChanges : this.#safeChanges;
    if (done === this.#changes) return true;
    const start = performance.now();
    this.#running = this.#run(method);
    try {
      return await this.#running;
    } finally {
      this.#running = undefined;
      const now = performance.now();
      // A save of all takes long, but comes only when nobody has drawn for a while.
      const time = method === 'requestSave' ? 0 : now - start;
      this.#restUntil = now + Math.min(rest.most, Math.max(rest.least, rest.times * time));
      if (!this.isSafe && this.state.problem === undefined) this.#saveSoon();
    }
  }

  async #run(method: SaveMethod): Promise<boolean> {
    const isWhole = method === 'requestSave';
    const changes = this.#changes;
    const firstChange = this.#firstChange;
    if (isWhole) {
      clearTimeout(this.#timer);
      clearTimeout(this.#fastTimer);
      this.#fastTimer = undefined;
      this.#firstChange = undefined;
    }
    try {
      const folder = await openTemporaryFolder();
      try {
        const checkpoint = await this.#engine.tools.document.save(this.#saved, folder.path, isWhole);
        const answer = await this.#app.ask(method, this.#requestOf(checkpoint));
        if (answer.saved) {
          // Without those that are gone: when they come back, the app has forgotten them.
          this.#saved = new Map(checkpoint.layers.map(({ layer, version }) => [layer.id, version]));
          this.#safeChanges = changes;
          if (isWhole) this.#shownChanges = changes;
          this.state = { problem: undefined, previewPath: answer.previewPath ?? this.state.previewPath };
          return true;
        }
        const missing = new Set(answer.missingLayers);
        this.#saved = new Map([...this.#saved].filter(([id]) => !missing.has(id)));
        this.state = { ...this.state, problem: answer.error };
      } finally {
        await folder.release();
      }
    } catch (error) {
      const code = error instanceof HostError ? error.code : '';
      if (code !== 'STROKE_IN_PROGRESS') {
        AppLogger.error('[画布][SaveController] 保存失败', error);
        const isFull = code === 'STORAGE_FULL' || isStoreFull(error);
        const problem = isFull ? '存储空间不足，请清理空间后重试' : '保存过程异常，请稍后重试';
        this.state = { ...this.state, problem };
      }
    }
    this.#firstChange = firstChange;
    this.#plan(this.state.problem === undefined ? calm : longest);
    return false;
  }

  #requestOf({ layers, ground, activeId, saved, previewPath }: Checkpoint): SaveCanvasRequest {
    const { width, height, stableIds, aiLayers } = this.#document;
    const [r, g, b] = ground.color.map((value) => value / 255) as [number, number, number];
    return {
      dirtyLayers: saved,
      layerStack: layers.toReversed().map(({ layer, bounds }) => {
        const stableLayerId = stableIds.get(layer.id);
        return {
          layerId: layer.id,
          ...(stableLayerId !== undefined && { stableLayerId }),
          isLayerGroup: false,
          name: layer.name,
          alpha: layer.opacity,
          imageOffsetX: bounds?.left ?? 0,
          imageOffsetY: bounds ? height - bounds.top - bounds.height : 0,
          imageWidth: bounds?.width ?? 0,
          imageHeight: bounds?.height ?? 0,
          isHidden: layer.isHidden,
          isLocked: layer.isLocked,
          isAlphaLocked: layer.isAlphaLocked,
          clipMask: layer.isClipped,
          isAiGenerated: aiLayers.has(layer.id),
          blendType: layer.blend,
        };
      }),
      background: { r, g, b, isHidden: ground.isHidden },
      ...(previewPath === undefined ? { isInterim: true } : { previewImagePath: previewPath }),
      documentWidth: width,
      documentHeight: height,
      selectedLayerId: activeId,
    };
  }
}
