import { copyLayerName, nextDefaultLayerName } from '../../src/canvas/layers/layerRecord.ts';
import { HostError } from '../../src/core/host.ts';
import { blendPixels } from '../../src/core/pixels/blend.ts';
import type { Desk } from './desk.ts';
import { takePatches, type Patch } from './drawing.ts';
import type { LayerLook, Recording } from '../../src/canvas/desk/engine.ts';
import { plainLook } from './events.ts';
import type { Ground, Layer } from '../../src/core/pixels/stack.ts';
import type { Studio } from './studio.ts';
import { Surface, wordsOf } from '../../src/core/pixels/surface.ts';

/** Makes, moves, merges and removes layers, and changes how they look: each time one step to undo. */
export class LayerTool {
  readonly #studio: Studio;

  constructor(studio: Studio) {
    this.#studio = studio;
  }

  /** Directly above another layer, or on top. */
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
    surface.put(surface.whole, wordsOf(pixels));
    const layer = newLayer(desk, surface);
    return insertLayer(desk, name ? { ...layer, name } : layer, above);
  }

  async copyLayer(layerId: number): Promise<number> {
    const desk = await this.#studio.ready();
    const source = desk.drawing.layer(layerId);
    const surface = new Surface(desk.width, desk.height);
    surface.copy(source.surface, surface.whole);
    const copy = { ...source, id: desk.newId(), name: copyLayerName(source.name), surface };
    return insertLayer(desk, copy, layerId);
  }

  async deleteLayers(layerIds: readonly number[]): Promise<void> {
    const { drawing, commit } = await this.#studio.ready();
    const gone = new Set(layerIds.map((id) => drawing.layer(id).id));
    commit(drawing.change((stack) => ({ ...stack, layers: stack.layers.filter(({ id }) => !gone.has(id)) })));
  }

  /** Removes all others. */
  async keepLayers(layerIds: readonly number[]): Promise<void> {
    const { layers } = (await this.#studio.ready()).drawing.stack;
    await this.deleteLayers(layers.map(({ id }) => id).filter((id) => !layerIds.includes(id)));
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

  /** The lower layer takes up what the upper one shows, and keeps its id, name, place and blend mode. */
  async mergeLayerDown(sourceId: number, targetId: number): Promise<number> {
    const desk = await this.#studio.ready();
    const source = desk.drawing.layer(sourceId);
    const target = editableLayer(desk, targetId);
    if (source === target) throw new HostError('INVALID_ARGUMENT', 'A layer can not be merged into itself');
    const patches = mergePixels(source, target);
    const edit = (layer: Layer) => (layer.id === targetId ? { ...layer, opacity: 1 } : layer);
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
  const index = above === undefined ? layers.length : layers.indexOf(desk.drawing.layer(above)) + 1;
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

function mergePixels(source: Layer, target: Layer): Patch[] {
  const { surface } = target;
  const isFaded = target.opacity < 1;
  const area = isFaded ? surface.whole : source.surface.bounds();
  if (!area) return [];
  const patches = takePatches(surface, area);
  if (isFaded) {
    // What comes from above must not be faded by the target's opacity, so that goes into the pixels.
    const faded = new Surface(surface.width, surface.height);
    blendPixels(faded, surface, area, { blend: 0, opacity: target.opacity });
    faded.touch(area);
    surface.copy(faded, area);
  }
  blendPixels(surface, source.surface, area, {
    ...source,
    keepsAlpha: source.isClipped && !target.isClipped,
  });
  surface.touch(area);
  return patches;
}
