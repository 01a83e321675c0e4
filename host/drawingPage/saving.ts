import type { SaveCanvasRequest } from '../../src/core/drawingPage.ts';
import { openTemporaryFolder } from '../../src/core/files.ts';
import { HostError } from '../../src/core/host.ts';
import { AppLogger } from '../../src/core/log.ts';
import { Controller } from '../../src/core/state.ts';
import type { Checkpoint } from '../engine/documentTool.ts';
import type { Engine, EngineEvent } from '../engine/index.ts';
import type { App } from './app.ts';
import type { OpenDocument } from './openDocument.ts';

/** A change is saved this long after the last one, in milliseconds, … */
const calm = 2000;
/** … and whatever follows, this long after it was made. */
const longest = 10_000;

interface Saving {
  /** What the person has to hear: the work is not safe. */
  readonly problem: string | undefined;
  /** Of the last save. */
  readonly previewPath: string | undefined;
}

/** Has the app save the drawing. What a save that fails was to bring comes with the next one. */
export class SaveController extends Controller<Saving> {
  readonly #engine: Engine;
  readonly #app: App;
  readonly #document: OpenDocument;
  /** Layers whose pixels the app doesn't have yet. */
  readonly #painted = new Set<number>();
  #firstChange: number | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #running: Promise<boolean> | undefined;

  constructor(engine: Engine, app: App, document: OpenDocument) {
    super();
    this.#engine = engine;
    this.#app = app;
    this.#document = document;
  }

  override build(): Saving {
    this.ref.onDispose(this.#engine.onEvent((event) => this.#hear(event)));
    this.ref.onDispose(() => clearTimeout(this.#timer));
    if (this.#document.isNew) this.#change();
    return { problem: undefined, previewPath: undefined };
  }

  #hear({ type, data }: EngineEvent): void {
    switch (type) {
      case 'strokeEnded':
      case 'layerImageReady':
      case 'layerCleared':
      // Deleted layers come back with a step back, when the app has forgotten them.
      case 'layerCreated':
        this.#painted.add(data.layerId);
        this.#change();
        break;
      case 'undoRedoChanged':
      case 'layerSelected':
        this.#change();
    }
  }

  #change(): void {
    const now = performance.now();
    this.#firstChange ??= now;
    this.#plan(Math.min(calm, this.#firstChange + longest - now));
  }

  #plan(delay: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.save(), delay);
  }

  /** Answers whether everything is safe. One save runs at a time; changes that come during one wait for the next. */
  async save(method: 'requestSave' | 'requestFlushFast' = 'requestSave'): Promise<boolean> {
    while (this.#running) await this.#running;
    clearTimeout(this.#timer);
    if (this.#firstChange === undefined) return true;
    this.#running = this.#run(method);
    try {
      return await this.#running;
    } finally {
      this.#running = undefined;
    }
  }

  async #run(method: 'requestSave' | 'requestFlushFast'): Promise<boolean> {
    const painted = [...this.#painted];
    const firstChange = this.#firstChange;
    this.#painted.clear();
    this.#firstChange = undefined;
    const keep = (layers: readonly number[]) => {
      for (const id of layers) this.#painted.add(id);
      this.#firstChange = firstChange;
      this.#plan(longest);
    };
    try {
      const folder = await openTemporaryFolder();
      try {
        const checkpoint = await this.#engine.tools.document.save(painted, folder.path);
        const answer = await this.#app.ask(method, this.#requestOf(checkpoint));
        if (answer.saved) this.state = { problem: undefined, previewPath: answer.previewPath };
        else {
          keep([...painted, ...(answer.missingLayers ?? [])]);
          this.state = { ...this.state, problem: answer.error };
        }
        return answer.saved;
      } finally {
        await folder.release();
      }
    } catch (error) {
      keep(painted);
      if (error instanceof HostError && error.code === 'STROKE_IN_PROGRESS') {
        this.#plan(500);
        return false;
      }
      AppLogger.error('[画布][Saver] 保存失败', error);
      const isFull = error instanceof HostError && error.code === 'STORAGE_FULL';
      const problem = isFull ? '存储空间不足，请清理空间后重试' : '保存过程异常，请稍后重试';
      this.state = { ...this.state, problem };
      return false;
    }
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
      previewImagePath: previewPath,
      documentWidth: width,
      documentHeight: height,
      selectedLayerId: activeId,
    };
  }
}
