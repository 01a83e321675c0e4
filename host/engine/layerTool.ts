import { copyLayerName, nextDefaultLayerName } from '../../src/core/drawing/layerNames.ts';
import { engineError } from '../../src/core/host/engine/errors.ts';
import type { EngineDocument } from './engineDocument.ts';
import { takePatches, type Patch } from './artwork.ts';
import type { LayerLook, Recording } from '../../src/core/drawing/engine.ts';
import { clamp } from '../../src/core/pixels/geometry.ts';
import { mergeLayers } from './merge.ts';
import { plainLook, type Background, type Layer, type Stack } from '../../src/core/pixels/stack.ts';
import type { EngineState } from './engineState.ts';
import { Surface } from '../../src/core/pixels/surface.ts';

/** Changes layers. Each call is one undo step. */
export class LayerTool {
  readonly #state: EngineState;

  constructor(state: EngineState) {
    this.#state = state;
  }

  /** Creates a layer above another one, or on top. */
  async createLayer(above?: number): Promise<number> {
    const doc = await this.#state.docToChange();
    return insertLayer(doc, newLayer(doc, new Surface(doc.width, doc.height)), above);
  }

  /** Stretches the picture to the document's size. */
  async createLayerWithImage(
    image: Uint8Array<ArrayBuffer> | string,
    above?: number,
    name?: string,
    isAiGenerated = false,
  ): Promise<number> {
    const { doc: size, pictures } = this.#state;
    const { png } = pictures.tools;
    const { width, height } = size;
    const pixels = await (typeof image === 'string'
      ? png.readFile(image, { width, height })
      : png.read(image, { width, height }));
    const doc = await this.#state.docToChange();
    const surface = new Surface(width, height);
    surface.place(pixels, 0, 0);
    const layer = { ...newLayer(doc, surface), isAiGenerated };
    return insertLayer(doc, name ? { ...layer, name } : layer, above);
  }

  async copyLayer(layerId: number): Promise<number> {
    const doc = await this.#state.docToChange();
    const source = doc.artwork.layer(layerId);
    const surface = new Surface(doc.width, doc.height);
    surface.copy(source.surface, surface.whole);
    const look = { isHidden: false, isLocked: false, isAlphaLocked: false };
    const copy = { ...source, ...look, id: doc.newId(), name: copyLayerName(source.name), surface };
    return insertLayer(doc, copy, layerId);
  }

  async deleteLayers(layerIds: readonly number[]): Promise<void> {
    const doc = await this.#state.docToChange();
    // While a document opens, layers are copied and the originals deleted, even locked ones.
    const find = (id: number) => (doc.isOpening ? doc.artwork.layer(id) : editableLayer(doc, id));
    const gone = new Set(layerIds.map(find));
    doc.commit(
      doc.artwork.change((stack) => ({
        ...stack,
        layers: stack.layers.filter((layer) => !gone.has(layer)),
      })),
    );
  }

  /** Deletes all other layers. */
  async keepLayers(layerIds: readonly number[]): Promise<void> {
    const { artwork, commit } = await this.#state.docToChange();
    const layers = artwork.stack.layers.filter(({ id }) => layerIds.includes(id));
    if (layers.length < artwork.stack.layers.length)
      commit(artwork.change((stack) => ({ ...stack, layers })));
  }

  async clearLayer(layerId: number): Promise<void> {
    const doc = await this.#state.docToChange();
    const { surface } = editableLayer(doc, layerId);
    const bounds = surface.bounds();
    if (!bounds) return;
    const patches = takePatches(surface, bounds);
    surface.put(surface.whole, undefined);
    const edit = (layer: Layer) => (layer.id === layerId ? { ...layer, isAiGenerated: false } : layer);
    const clear = (stack: Stack) => ({ ...stack, layers: stack.layers.map(edit) });
    doc.commit(doc.artwork.change(clear, 'step', patches), false);
    doc.emit({ type: 'layerCleared', data: { layerId } });
  }

  /**
   * Merges a layer into the one directly below, which keeps its id, name and place. Fails with `LAYER_LOCKED`,
   * `LAYER_HIDDEN` or `LAYER_CLIPPED` if that would change the picture.
   */
  async mergeLayerDown(sourceId: number, targetId: number): Promise<number> {
    const doc = await this.#state.docToChange();
    const source = editableLayer(doc, sourceId);
    const target = editableLayer(doc, targetId);
    const { patches, look } = mergeLayers(doc.stack, source, target);
    const isAiGenerated = source.isAiGenerated || target.isAiGenerated;
    const edit = (layer: Layer) => (layer.id === targetId ? { ...layer, ...look, isAiGenerated } : layer);
    doc.commit(
      doc.artwork.change(
        (stack) => ({ ...stack, layers: stack.layers.filter(({ id }) => id !== sourceId).map(edit) }),
        'step',
        patches,
      ),
    );
    doc.select(targetId);
    return targetId;
  }

  /** Moves layers directly above another one, or to the bottom. They keep their order. */
  async moveLayers(layerIds: readonly number[], above?: number): Promise<void> {
    const { artwork, commit } = await this.#state.docToChange();
    const moved = new Set(layerIds.map((id) => artwork.layer(id)));
    if (above !== undefined && moved.has(artwork.layer(above))) return;
    commit(
      artwork.change((stack) => {
        const rest = stack.layers.filter((layer) => !moved.has(layer));
        const index = rest.findIndex(({ id }) => id === above) + 1;
        return {
          ...stack,
          layers: rest.toSpliced(index, 0, ...stack.layers.filter((layer) => moved.has(layer))),
        };
      }),
    );
  }

  async switchToLayer(layerId: number): Promise<void> {
    (await this.#state.docToChange()).select(layerId);
  }

  setLayerName(layerId: number, name: string, recording?: Recording): Promise<void> {
    return this.#setLook(layerId, { name }, recording);
  }

  setLayerHidden(layerId: number, isHidden: boolean): Promise<void> {
    return this.#setLook(layerId, { isHidden });
  }

  setLayerLocked(layerId: number, isLocked: boolean): Promise<void> {
    return this.#setLook(layerId, { isLocked });
  }

  setLayerOpacity(layerId: number, opacity: number, recording?: Recording): Promise<void> {
    return this.#setLook(layerId, { opacity: clamp(opacity, 0, 1) }, recording);
  }

  setLayerBlend(layerId: number, blendType: number): Promise<void> {
    return this.#setLook(layerId, { blend: blendType });
  }

  setLayerAlphaLock(layerId: number, isAlphaLocked: boolean): Promise<void> {
    return this.#setLook(layerId, { isAlphaLocked });
  }

  setLayerClipMask(layerId: number, isClipped: boolean): Promise<void> {
    return this.#setLook(layerId, { isClipped });
  }

  async #setLook(layerId: number, look: LayerLook, recording?: Recording): Promise<void> {
    const { artwork, commit } = await this.#state.docToChange();
    const old = artwork.layer(layerId);
    const isNew = Object.entries(look).some(([key, value]) => old[key as keyof LayerLook] !== value);
    const edit = (layer: Layer) => (layer.id === layerId ? { ...layer, ...look } : layer);
    commit(
      artwork.change((stack) => (isNew ? { ...stack, layers: stack.layers.map(edit) } : stack), recording),
    );
  }

  async setBackground(background: Partial<Background>, recording?: Recording): Promise<void> {
    const { artwork, commit } = await this.#state.docToChange();
    commit(
      artwork.change(
        (stack) => ({ ...stack, background: { ...stack.background, ...background } }),
        recording,
      ),
    );
  }
}

export function insertLayer(
  doc: EngineDocument,
  layer: Layer,
  above?: number,
  patches?: readonly Patch[],
): number {
  const { layers } = doc.stack;
  let index = above === undefined ? layers.length : layers.indexOf(doc.artwork.layer(above)) + 1;
  // Don't separate a layer from those that are clipped to it: they would be clipped to the new layer and disappear.
  // While a document opens, this doesn't matter, since layers are copied one by one and the originals deleted.
  while (!doc.isOpening && !layer.isClipped && layers[index]?.isClipped) index += 1;
  const edit = (stack: Stack) => ({
    ...stack,
    layers: stack.layers.toSpliced(index, 0, layer),
  });
  doc.commit(doc.artwork.change(edit, 'step', patches));
  doc.select(layer.id);
  return layer.id;
}

export function editableLayer(doc: EngineDocument, layerId: number): Layer {
  const layer = doc.artwork.layer(layerId);
  if (layer.isLocked) throw engineError('LAYER_LOCKED', `Layer ${layerId} is locked`);
  return layer;
}

function newLayer(doc: EngineDocument, surface: Surface): Layer {
  const name = nextDefaultLayerName(doc.stack.layers.map((layer) => layer.name));
  return { ...plainLook, id: doc.newId(), name, surface };
}
