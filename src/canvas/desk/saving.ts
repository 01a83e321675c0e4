import type { SaveCanvasRequest } from '../../core/host/drawingPage.ts';
import { openTemporaryFolder, writePassingFile } from '../../core/files.ts';
import { HostError } from '../../core/host/channel.ts';
import { AppLogger } from '../../core/log.ts';
import { Controller } from '../../core/state.ts';
import type { Checkpoint, DrawingEngine } from '../../core/drawing/engine.ts';
import { clamp } from '../../core/pixels/geometry.ts';
import type { DeskApp } from './app.ts';
import type { OpenDocument } from './openDocument.ts';

/** A full save, with the preview, comes this long after the last change, … */
const fullSaveDelayMs = 2000;
/** … but no later than this after the first one. */
const longestDelayMs = 10_000;

/**
 * A tab can close at any moment, so a fast save stores the pixels right after each stroke. The pause after it is twice
 * as long as the save took, within these limits.
 */
const pause = { factor: 2, leastMs: 500, mostMs: 1500 };

interface Saving {
  /** Tells the user why the drawing isn't saved. */
  readonly problem: string | undefined;
  /** From the last full save. */
  readonly previewPath: string | undefined;
}

type SaveMethod =
  | 'requestSave'
  /** A fast save. No stroke has to wait for it. */
  | 'requestFlushFast';

/** Saves the drawing through the app. If a save fails, the next one includes its changes. */
export class SaveController extends Controller<Saving> {
  readonly #engine: DrawingEngine;
  readonly #app: DeskApp;
  readonly #document: OpenDocument;
  /** The layer versions whose pixels the app has stored. */
  #savedVersions: ReadonlyMap<number, number>;
  #changeCount = 0;
  /** `#changeCount` at the last save of any kind. */
  #savedCount = 0;
  /** `#changeCount` at the last full save. */
  #fullySavedCount = 0;
  /** When the first change since the last full save was made. */
  #firstChange: number | undefined;
  #fullTimer: ReturnType<typeof setTimeout> | undefined;
  #fastTimer: ReturnType<typeof setTimeout> | undefined;
  #pauseEnd = performance.now() + pause.leastMs;
  #running: Promise<boolean> | undefined;
  #hasEnded = false;

  constructor(engine: DrawingEngine, app: DeskApp, document: OpenDocument) {
    super();
    this.#engine = engine;
    this.#app = app;
    this.#document = document;
    this.#savedVersions = document.versions;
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

  /** Call this when the canvas is left. The engine may get another canvas while this page is still closing. */
  end(): void {
    this.#hasEnded = true;
    clearTimeout(this.#fullTimer);
    clearTimeout(this.#fastTimer);
  }

  #change(): void {
    if (this.#hasEnded) return;
    const now = performance.now();
    this.#changeCount += 1;
    this.#firstChange ??= now;
    this.#scheduleFullSave(Math.min(fullSaveDelayMs, this.#firstChange + longestDelayMs - now));
    if (!this.#running) this.#scheduleFastSave();
  }

  /** Saves at once if the pause is over. Later, the save might have to wait for the next stroke. */
  #scheduleFastSave(): void {
    if (this.#hasEnded) return;
    this.#fastTimer ??= setTimeout(() => {
      this.#fastTimer = undefined;
      void this.save('requestFlushFast');
    }, this.#pauseEnd - performance.now());
  }

  #scheduleFullSave(delay: number): void {
    clearTimeout(this.#fullTimer);
    if (!this.#hasEnded) this.#fullTimer = setTimeout(() => void this.save(), delay);
  }

  get isSaved(): boolean {
    return this.#savedCount === this.#changeCount;
  }

  /** Resolves to whether everything is saved. One save runs at a time, and changes during it wait for the next one. */
  async save(method: SaveMethod = 'requestSave'): Promise<boolean> {
    while (this.#running) await this.#running;
    const savedCount = method === 'requestSave' ? this.#fullySavedCount : this.#savedCount;
    if (savedCount === this.#changeCount) return true;
    const start = performance.now();
    this.#running = this.#run(method);
    try {
      return await this.#running;
    } finally {
      this.#running = undefined;
      const now = performance.now();
      // No pause after a full save: strokes drawn during it have waited long enough.
      const isFull = method === 'requestSave';
      this.#pauseEnd = now + (isFull ? 0 : clamp(pause.factor * (now - start), pause.leastMs, pause.mostMs));
      if (!this.isSaved && this.state.problem === undefined) this.#scheduleFastSave();
    }
  }

  async #run(method: SaveMethod): Promise<boolean> {
    const isFull = method === 'requestSave';
    const changeCount = this.#changeCount;
    const firstChange = this.#firstChange;
    if (isFull) {
      clearTimeout(this.#fullTimer);
      clearTimeout(this.#fastTimer);
      this.#fastTimer = undefined;
      this.#firstChange = undefined;
    }
    try {
      const folder = await openTemporaryFolder();
      try {
        const checkpoint = await this.#engine.tools.document.save(this.#savedVersions, folder.path, isFull);
        // The app needs the pictures before it can free space for them.
        for (const { path, content } of checkpoint.unwritten ?? []) await writePassingFile(path, content);
        const answer = await this.#app.ask(method, this.#requestOf(checkpoint, isFull));
        if (answer.saved) {
          // Forget deleted layers: if an undo brings one back, the app needs its pixels again.
          this.#savedVersions = new Map(checkpoint.layers.map(({ layer, version }) => [layer.id, version]));
          this.#savedCount = changeCount;
          if (isFull) this.#fullySavedCount = changeCount;
          this.state = { problem: undefined, previewPath: answer.previewPath ?? this.state.previewPath };
          return true;
        }
        const missing = new Set(answer.missingLayers);
        this.#savedVersions = new Map([...this.#savedVersions].filter(([id]) => !missing.has(id)));
        this.state = { ...this.state, problem: answer.error };
      } finally {
        await folder.release();
      }
    } catch (error) {
      const code = error instanceof HostError ? error.code : '';
      if (code !== 'STROKE_IN_PROGRESS') {
        AppLogger.error('[画布][SaveController] 保存失败', error);
        this.state = { ...this.state, problem: '保存过程异常，请稍后重试' };
      }
    }
    this.#firstChange = firstChange;
    this.#scheduleFullSave(this.state.problem === undefined ? fullSaveDelayMs : longestDelayMs);
    return false;
  }

  #requestOf(
    { layers, background, activeId, saved, previewPath = '' }: Checkpoint,
    isFull: boolean,
  ): SaveCanvasRequest {
    const { width, height, stableIds } = this.#document;
    const [r, g, b] = background.color.map((value) => value / 255) as [number, number, number];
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
          isAiGenerated: layer.isAiGenerated,
          blendType: layer.blend,
        };
      }),
      background: { r, g, b, isHidden: background.isHidden },
      ...(isFull ? { previewImagePath: previewPath } : { isInterim: true }),
      documentWidth: width,
      documentHeight: height,
      selectedLayerId: activeId,
    };
  }
}
