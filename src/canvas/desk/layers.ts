import type { LayerActions, PanelBackground, PanelLayer } from '../layers/panelLayers.ts';
import { colorFromRgb, rgbFromColor } from '../../core/color.ts';
import { HostError } from '../../core/host/channel.ts';
import { AppLogger } from '../../core/log.ts';
import { Controller } from '../../core/state.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import type { DrawingEngine, EngineEvent, Snapshot } from '../../core/drawing/engine.ts';

interface Layers {
  /** Top first. */
  readonly layers: readonly PanelLayer[];
  readonly selectedId: string | undefined;
  readonly background: PanelBackground;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  /** Each layer's version changes with its pixels. */
  readonly versions: ReadonlyMap<string, number>;
}

/** What the user can do when the engine refuses a change. */
const reasons: Readonly<Record<string, string>> = {
  LAYER_LOCKED: '图层已锁定，请先解锁',
  LAYER_HIDDEN: '图层已隐藏，请先显示再合并',
  LAYER_CLIPPED: '合并会改变剪贴蒙版，请先合并剪贴图层',
};

/** Mirrors the engine's layers, and sends it the user's changes. */
export class LayerController extends Controller<Layers> implements LayerActions {
  readonly #engine: DrawingEngine;
  #isRefreshing = false;
  #isOutdated = false;
  #isAdding = false;

  constructor(engine: DrawingEngine) {
    super();
    this.#engine = engine;
  }

  override build(): Layers {
    this.ref.onDispose(this.#engine.onEvent((event) => this.#handleEvent(event)));
    void this.#refresh();
    return {
      layers: [],
      selectedId: undefined,
      background: { color: 0xffffffff, isHidden: false },
      canUndo: false,
      canRedo: false,
      versions: new Map(),
    };
  }

  #handleEvent({ type, data }: EngineEvent): void {
    if (type === 'undoRedoChanged') {
      this.state = { ...this.state, canUndo: data.undoSize > 0, canRedo: data.redoSize > 0 };
    }
    if (type === 'undoRedoChanged' || type === 'layerSelected') void this.#refresh();
  }

  async #refresh(): Promise<void> {
    const { ref } = this;
    this.#isOutdated = true;
    if (this.#isRefreshing) return;
    this.#isRefreshing = true;
    while (this.#isOutdated) {
      this.#isOutdated = false;
      // The engine doesn't answer during a long stroke, but sends an event at its end.
      const snapshot = await this.#engine.tools.document.snapshot().catch(() => undefined);
      if (snapshot && ref.isCurrent) this.state = { ...this.state, ...readSnapshot(snapshot) };
    }
    this.#isRefreshing = false;
  }

  undo(): void {
    this.#act(this.#engine.tools.document.undo());
  }

  redo(): void {
    this.#act(this.#engine.tools.document.redo());
  }

  readonly create = (): void => this.#add(() => this.#tool.createLayer(), '图层未创建成功，请稍后重试');

  get fixed(): LayerActions['fixed'] {
    const tool = this.#tool;
    return {
      isAlphaLocked: !tool.setLayerAlphaLock,
      isClipped: !tool.setLayerClipMask,
      blend: !tool.setLayerBlend,
    };
  }

  select(id: string): void {
    this.#act(this.#tool.switchToLayer(Number(id)));
  }

  change(id: string, look: Parameters<LayerActions['change']>[1], isEnded = true): void {
    const layerId = Number(id);
    const tool = this.#tool;
    const { name, isHidden, isLocked, isAlphaLocked, isClipped, blend, opacity } = look;
    if (name !== undefined) this.#act(tool.setLayerName(layerId, name));
    if (isHidden !== undefined) this.#act(tool.setLayerHidden(layerId, isHidden));
    if (isLocked !== undefined) this.#act(tool.setLayerLocked(layerId, isLocked));
    if (isAlphaLocked !== undefined) this.#act(tool.setLayerAlphaLock?.(layerId, isAlphaLocked));
    if (isClipped !== undefined) this.#act(tool.setLayerClipMask?.(layerId, isClipped));
    if (blend !== undefined) this.#act(tool.setLayerBlend?.(layerId, blend));
    if (opacity !== undefined) this.#act(tool.setLayerOpacity(layerId, opacity, isEnded ? 'step' : 'live'));
  }

  move(id: string, above: string | undefined): void {
    this.#act(this.#tool.moveLayers([Number(id)], above === undefined ? undefined : Number(above)));
  }

  copy(id: string): void {
    this.#add(() => this.#tool.copyLayer(Number(id)), '复制图层失败');
  }

  /** Ignores further taps until the layer has been added. */
  #add(add: () => Promise<unknown>, failure: string): void {
    if (this.#isAdding) return;
    this.#isAdding = true;
    this.#act(
      add().finally(() => (this.#isAdding = false)),
      failure,
    );
  }

  clear(id: string): void {
    this.#act(this.#tool.clearLayer(Number(id)));
  }

  remove(id: string): void {
    const { layers, selectedId } = this.state;
    const rest = layers.filter((layer) => layer.id !== id);
    const remove = async () => {
      // A canvas always keeps one layer to draw on.
      if (rest.length === 0) return this.#tool.clearLayer(Number(id));
      await this.#tool.deleteLayers([Number(id)]);
      if (id === selectedId) await this.#tool.switchToLayer(Number(rest[0]!.id));
    };
    this.#act(remove(), '删除图层失败');
    // Update the list at once, so that quick taps can't remove the last layer.
    if (rest.length > 0) this.state = { ...this.state, layers: rest };
  }

  mergeDown(id: string): void {
    const { layers } = this.state;
    const below = layers[layers.findIndex((layer) => layer.id === id) + 1];
    if (!below) return;
    this.#act(this.#tool.mergeLayerDown(Number(id), Number(below.id)), '合并图层失败，请稍后重试');
  }

  changeBackground({ color, isHidden }: Partial<PanelBackground>, isEnded = true): void {
    const background = {
      ...(color !== undefined && { color: rgbFromColor(color) }),
      ...(isHidden !== undefined && { isHidden }),
    };
    this.#act(this.#tool.setBackground(background, isEnded ? 'step' : 'live'));
  }

  get #tool() {
    return this.#engine.tools.layers;
  }

  #act(work: Promise<unknown> | undefined, failure = '操作未完成，请重试'): void {
    work?.catch((error: unknown) => {
      const reason = error instanceof HostError ? reasons[error.code] : undefined;
      if (!reason) AppLogger.error(`[画布][LayerController] ${failure}`, error);
      showOverlayToast(reason ?? failure);
      // The panel may already show the change that failed.
      void this.#refresh();
    });
  }
}

/** Whether any visible layer has pixels made by AI. */
export const showsAiPixels = ({ layers }: Snapshot): boolean =>
  layers.some(({ layer }) => layer.isAiGenerated && !layer.isHidden);

function readSnapshot({ layers, activeId, background }: Snapshot): Partial<Layers> {
  return {
    layers: layers.toReversed().map(({ layer: { id, ...look } }) => ({ ...look, id: String(id) })),
    versions: new Map(layers.map(({ layer, version }) => [String(layer.id), version])),
    selectedId: activeId > 0 ? String(activeId) : undefined,
    background: { color: colorFromRgb(background.color), isHidden: background.isHidden },
  };
}
