import { copyLayerName, nextDefaultLayerName } from '../../src/canvas/layers/layerRecord.ts';
import { HostError } from '../../src/core/host.ts';
import type { Desk } from './desk.ts';
import { takePatches, type Patch } from './drawing.ts';
import type { LayerLook, Recording } from '../../src/canvas/desk/engine.ts';
import { plainLook } from './events.ts';
import { mergeLayers } from './merge.ts';
import type { Ground, Layer } from '../../src/core/pixels/stack.ts';
import type { Studio } from './studio.ts';
import { Surface } from '../../src/core/pixels/surface.ts';

/** Makes, moves, merges and removes layers, and changes how they look: each time one step to undo. */
export class LayerTool {
  readonly #studio: Studio;

  constructor(studio: Studio) {
    this.#studio = studio;
  }

  /** Above another layer, or on top. */
  async createLayer(above?: number): Promise<number> {
    const desk = await this.#studio.ready();
    return insertLayer(desk, newLayer(desk, new Surface(desk.width, desk.height)), above);
  }

  /** A picture of another size than the document's is stretched over it. */
  async createLayerWithImage(
    image: Uint8Array<ArrayBuffer> | string,
    above?: number,
    name?: string,
  ): Promise<number> {
    const { desk: size, pictures } = this.#studio;
    const { png } = pictures.tools;
    const { width, height } = size;
    const pixels = await (typeof image === 'string'
      ? png.readFile(image, { width, height })
      : png.read(image, { width, height }));
    const desk = await this.#studio.ready();
    const surface = new Surface(width, height);
    surface.place(pixels, 0, 0);
    const layer = newLayer(desk, surface);
    return insertLayer(desk, name ? { ...layer, name } : layer, above);
  }

  async copyLayer(layerId: number): Promise<number> {
    const desk = await this.#studio.ready();
    const source = desk.drawing.layer(layerId);
    const surface = new Surface(desk.width, desk.height);
    surface.copy(source.surface, surface.whole);
    const look = { isHidden: false, isLocked: false, isAlphaLocked: false };
    const copy = { ...source, ...look, id: desk.newId(), name: copyLayerName(source.name), surface };
    return insertLayer(desk, copy, layerId);
  }

  async deleteLayers(layerIds: readonly number[]): Promise<void> {
    const desk = await this.#studio.ready();
    // While a document opens, its layers are copied, and the first ones go.
    const find = (id: number) => (desk.isOpening ? desk.drawing.layer(id) : editableLayer(desk, id));
    const gone = new Set(layerIds.map(find));
    desk.commit(
      desk.drawing.change((stack) => ({
        ...stack,
        layers: stack.layers.filter((layer) => !gone.has(layer)),
      })),
    );
  }

  /** Removes all others. */
  async keepLayers(layerIds: readonly number[]): Promise<void> {
    const { drawing, commit } = await this.#studio.ready();
    const layers = drawing.stack.layers.filter(({ id }) => layerIds.includes(id));
    if (layers.length < drawing.stack.layers.length)
      commit(drawing.change((stack) => ({ ...stack, layers })));
  }

  async clearLayer(layerId: number): Promise<void> {
    const desk = await this.#studio.ready();
    const { surface } = editableLayer(desk, layerId);
    const bounds = surface.bounds();
    if (!bounds) return;
    const patches = takePatches(surface, bounds);
    surface.put(surface.whole, undefined);
    desk.commit(desk.drawing.painted(patches), false);
    desk.emit({ type: 'layerCleared', data: { layerId } });
  }

  /**
   * The lower layer takes up what the one right above it shows, and keeps its id, name and place. The picture stays
   * as it is; where it can't, this fails with `LAYER_LOCKED`, `LAYER_HIDDEN` or `LAYER_CLIPPED`, for one of the two
   * is, or others are clipped to the upper one.
   */
  async mergeLayerDown(sourceId: number, targetId: number): Promise<number> {
    const desk = await this.#studio.ready();
    const source = editableLayer(desk, sourceId);
    const target = editableLayer(desk, targetId);
    const { patches, look } = mergeLayers(desk.stack, source, target);
    const edit = (layer: Layer) => (layer.id === targetId ? { ...layer, ...look } : layer);
    desk.commit(
      desk.drawing.change(
        (stack) => ({ ...stack, layers: stack.layers.filter(({ id }) => id !== sourceId).map(edit) }),
        'step',
        patches,
      ),
    );
    desk.select(targetId);
    return targetId;
  }

  /** Places layers, in the order that they have, directly above another one; without one, at the bottom. */
  async moveLayers(layerIds: readonly number[], above?: number): Promise<void> {
    const { drawing, commit } = await this.#studio.ready();
    const moved = new Set(layerIds.map((id) => drawing.layer(id)));
    if (above !== undefined && moved.has(drawing.layer(above))) return;
    commit(
      drawing.change((stack) => {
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
    (await this.#studio.ready()).select(layerId);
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
    return this.#setLook(layerId, { opacity: Math.min(1, Math.max(0, opacity)) }, recording);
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
    const { drawing, commit } = await this.#studio.ready();
    const old = drawing.layer(layerId);
    const isNew = Object.entries(look).some(([key, value]) => old[key as keyof LayerLook] !== value);
    const edit = (layer: Layer) => (layer.id === layerId ? { ...layer, ...look } : layer);
    commit(
      drawing.change((stack) => (isNew ? { ...stack, layers: stack.layers.map(edit) } : stack), recording),
    );
  }

  async setBackground(ground: Partial<Ground>, recording?: Recording): Promise<void> {
    const { drawing, commit } = await this.#studio.ready();
    commit(drawing.change((stack) => ({ ...stack, ground: { ...stack.ground, ...ground } }), recording));
  }
}

export function insertLayer(desk: Desk, layer: Layer, above?: number, patches?: readonly Patch[]): number {
  const { layers } = desk.stack;
  let index = above === undefined ? layers.length : layers.indexOf(desk.drawing.layer(above)) + 1;
  // Between a layer and those clipped to it, it would take them over, and their paint would vanish. A document that
  // opens copies its layers one by one, and the old ones go.
  while (!desk.isOpening && !layer.isClipped && layers[index]?.isClipped) index += 1;
  const edit = (stack: { readonly ground: Ground; readonly layers: readonly Layer[] }) => ({
    ...stack,
    layers: stack.layers.toSpliced(index, 0, layer),
  });
  desk.commit(desk.drawing.change(edit, 'step', patches));
  desk.select(layer.id);
  return layer.id;
}

export function editableLayer(desk: Desk, layerId: number): Layer {
  const layer = desk.drawing.layer(layerId);
  if (layer.isLocked) throw new HostError('LAYER_LOCKED', `Layer ${layerId} is locked`);
  return layer;
}

function newLayer(desk: Desk, surface: Surface): Layer {
  const name = nextDefaultLayerName(desk.stack.layers.map((layer) => layer.name));
  return { ...plainLook, id: desk.newId(), name, surface };
}
