import { copyLayerName, nextDefaultLayerName } from '../../src/core/drawing/layerNames.ts';
import { engineError } from '../../src/core/host/engine/errors.ts';
import type { Easel } from './easel.ts';
import { takePatches, type Patch } from './artwork.ts';
import type { LayerLook, Recording } from '../../src/core/drawing/engine.ts';
import { clamp } from '../../src/core/pixels/geometry.ts';
import { plainLook } from './events.ts';
import { mergeLayers } from './merge.ts';
import type { Background, Layer } from '../../src/core/pixels/stack.ts';
import type { Workshop } from './workshop.ts';
import { Surface } from '../../src/core/pixels/surface.ts';

/** Changes layers. Each call is one undo step. */
export class LayerTool {
  readonly #workshop: Workshop;

  constructor(workshop: Workshop) {
    this.#workshop = workshop;
  }

  /** Creates a layer above another one, or on top. */
  async createLayer(above?: number): Promise<number> {
    const easel = await this.#workshop.ready();
    return insertLayer(easel, newLayer(easel, new Surface(easel.width, easel.height)), above);
  }

  /** Stretches the picture to the document's size. */
  async createLayerWithImage(
    image: Uint8Array<ArrayBuffer> | string,
    above?: number,
    name?: string,
  ): Promise<number> {
    const { easel: size, pictures } = this.#workshop;
    const { png } = pictures.tools;
    const { width, height } = size;
    const pixels = await (typeof image === 'string'
      ? png.readFile(image, { width, height })
      : png.read(image, { width, height }));
    const easel = await this.#workshop.ready();
    const surface = new Surface(width, height);
    surface.place(pixels, 0, 0);
    const layer = newLayer(easel, surface);
    return insertLayer(easel, name ? { ...layer, name } : layer, above);
  }

  async copyLayer(layerId: number): Promise<number> {
    const easel = await this.#workshop.ready();
    const source = easel.artwork.layer(layerId);
    const surface = new Surface(easel.width, easel.height);
    surface.copy(source.surface, surface.whole);
    const look = { isHidden: false, isLocked: false, isAlphaLocked: false };
    const copy = { ...source, ...look, id: easel.newId(), name: copyLayerName(source.name), surface };
    return insertLayer(easel, copy, layerId);
  }

  async deleteLayers(layerIds: readonly number[]): Promise<void> {
    const easel = await this.#workshop.ready();
    // While a document opens, layers are copied and the originals deleted, even locked ones.
    const find = (id: number) => (easel.isOpening ? easel.artwork.layer(id) : editableLayer(easel, id));
    const gone = new Set(layerIds.map(find));
    easel.commit(
      easel.artwork.change((stack) => ({
        ...stack,
        layers: stack.layers.filter((layer) => !gone.has(layer)),
      })),
    );
  }

  /** Deletes all other layers. */
  async keepLayers(layerIds: readonly number[]): Promise<void> {
    const { artwork, commit } = await this.#workshop.ready();
    const layers = artwork.stack.layers.filter(({ id }) => layerIds.includes(id));
    if (layers.length < artwork.stack.layers.length)
      commit(artwork.change((stack) => ({ ...stack, layers })));
  }

  async clearLayer(layerId: number): Promise<void> {
    const easel = await this.#workshop.ready();
    const { surface } = editableLayer(easel, layerId);
    const bounds = surface.bounds();
    if (!bounds) return;
    const patches = takePatches(surface, bounds);
    surface.put(surface.whole, undefined);
    easel.commit(easel.artwork.painted(patches), false);
    easel.emit({ type: 'layerCleared', data: { layerId } });
  }

  /**
   * Merges a layer into the one directly below, which keeps its id, name and place. Fails with `LAYER_LOCKED`,
   * `LAYER_HIDDEN` or `LAYER_CLIPPED` if that would change the picture.
   */
  async mergeLayerDown(sourceId: number, targetId: number): Promise<number> {
    const easel = await this.#workshop.ready();
    const source = editableLayer(easel, sourceId);
    const target = editableLayer(easel, targetId);
    const { patches, look } = mergeLayers(easel.stack, source, target);
    const edit = (layer: Layer) => (layer.id === targetId ? { ...layer, ...look } : layer);
    easel.commit(
      easel.artwork.change(
        (stack) => ({ ...stack, layers: stack.layers.filter(({ id }) => id !== sourceId).map(edit) }),
        'step',
        patches,
      ),
    );
    easel.select(targetId);
    return targetId;
  }

  /** Moves layers directly above another one, or to the bottom. They keep their order. */
  async moveLayers(layerIds: readonly number[], above?: number): Promise<void> {
    const { artwork, commit } = await this.#workshop.ready();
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
    (await this.#workshop.ready()).select(layerId);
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
    const { artwork, commit } = await this.#workshop.ready();
    const old = artwork.layer(layerId);
    const isNew = Object.entries(look).some(([key, value]) => old[key as keyof LayerLook] !== value);
    const edit = (layer: Layer) => (layer.id === layerId ? { ...layer, ...look } : layer);
    commit(
      artwork.change((stack) => (isNew ? { ...stack, layers: stack.layers.map(edit) } : stack), recording),
    );
  }

  async setBackground(background: Partial<Background>, recording?: Recording): Promise<void> {
    const { artwork, commit } = await this.#workshop.ready();
    commit(
      artwork.change(
        (stack) => ({ ...stack, background: { ...stack.background, ...background } }),
        recording,
      ),
    );
  }
}

export function insertLayer(easel: Easel, layer: Layer, above?: number, patches?: readonly Patch[]): number {
  const { layers } = easel.stack;
  let index = above === undefined ? layers.length : layers.indexOf(easel.artwork.layer(above)) + 1;
  // Don't separate a layer from those that are clipped to it: they would be clipped to the new layer and disappear.
  // While a
  // document opens, this doesn't matter, since layers are copied one by one and the originals deleted.
  while (!easel.isOpening && !layer.isClipped && layers[index]?.isClipped) index += 1;
  const edit = (stack: { readonly background: Background; readonly layers: readonly Layer[] }) => ({
    ...stack,
    layers: stack.layers.toSpliced(index, 0, layer),
  });
  easel.commit(easel.artwork.change(edit, 'step', patches));
  easel.select(layer.id);
  return layer.id;
}

export function editableLayer(easel: Easel, layerId: number): Layer {
  const layer = easel.artwork.layer(layerId);
  if (layer.isLocked) throw engineError('LAYER_LOCKED', `Layer ${layerId} is locked`);
  return layer;
}

function newLayer(easel: Easel, surface: Surface): Layer {
  const name = nextDefaultLayerName(easel.stack.layers.map((layer) => layer.name));
  return { ...plainLook, id: easel.newId(), name, surface };
}
