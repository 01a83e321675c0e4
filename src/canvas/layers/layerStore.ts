import { keyOf, layerBox } from '../../core/canvasRecords.ts';
import { asJsonMap } from '../../core/json.ts';
import { logTaggedError } from '../../core/log.ts';
import { LayerInfo } from './layerRecord.ts';

/*
 * The layers of every canvas, and what else is kept for one. All writers go through `changeLayers`, which lets
 * nobody in between reading and writing, in no tab.
 */

export interface CanvasLayers {
  readonly background: LayerInfo;
  /** The bottom one first. */
  readonly layers: readonly LayerInfo[];
  readonly selectedLayerId?: string | undefined;
}

/** What is stored can't be understood. It stays as it is until the canvas is mended. */
export class DamagedLayersError extends Error {
  override readonly name = 'DamagedLayersError';
}

const parts = ['layers', 'bgLayer', 'selectedLayerId'] as const;

/** The canvas's layers, or nothing if none were ever stored. */
export async function loadCanvasLayers(canvasId: string): Promise<CanvasLayers | undefined> {
  const values = await layerBox.getAll(parts.map((part) => keyOf(canvasId, part)));
  return readLayers(canvasId, values);
}

/**
 * Replaces the canvas's layers by what the function makes of them. All is written together or, when it throws,
 * nothing. A canvas without layers gets its first ones.
 */
export async function changeLayers(
  canvasId: string,
  change: (stored: CanvasLayers) => CanvasLayers,
): Promise<CanvasLayers> {
  let changed!: CanvasLayers;
  await layerBox.updateAll(
    parts.map((part) => keyOf(canvasId, part)),
    (values) => {
      changed = change(readLayers(canvasId, values) ?? firstLayers());
      return recordsOf(canvasId, changed);
    },
  );
  return changed;
}

/** Gives the canvas these layers, whatever it had: without any, an empty one on white. */
export async function resetCanvasLayerStore(canvasId: string, layers = firstLayers()): Promise<void> {
  await layerBox.change(recordsOf(canvasId, layers));
}

/** Forgets all that is kept for a canvas in this store. */
export async function deleteCanvasLayerStore(canvasId: string): Promise<void> {
  await layerBox.clear(keyOf(canvasId));
}

function firstLayers(): CanvasLayers {
  const layer = LayerInfo.createDefault(0);
  return { background: LayerInfo.createBackground(), layers: [layer], selectedLayerId: layer.id };
}

function recordsOf(canvasId: string, { layers, background, selectedLayerId }: CanvasLayers) {
  return {
    [keyOf(canvasId, 'layers')]: layers.map((layer) => LayerInfo.toJson(layer)),
    [keyOf(canvasId, 'bgLayer')]: LayerInfo.toJson(background),
    [keyOf(canvasId, 'selectedLayerId')]: selectedLayerId,
  };
}

function readLayers(canvasId: string, values: readonly unknown[]): CanvasLayers | undefined {
  const [list, background, selected] = values;
  if (list === undefined) return undefined;
  if (!Array.isArray(list)) throw new DamagedLayersError('图层列表存储结构损坏');
  const maps = list.map(asJsonMap).filter((map) => map !== undefined);
  if (maps.length < list.length) {
    logTaggedError('图层存储', 'loadCanvasLayers', `图层列表存在无效条目 canvasId=${canvasId}`);
    // A list that has lost all its layers must not pass for an empty canvas.
    if (maps.length === 0) throw new DamagedLayersError('图层列表存在无效条目');
  }
  const backgroundMap = asJsonMap(background);
  return {
    background: backgroundMap ? LayerInfo.fromJson(backgroundMap) : LayerInfo.createBackground(),
    // Without its id, a layer still has its picture. It gets the same new one each time.
    layers: maps.map((map, i) => {
      const layer = LayerInfo.fromJson(map);
      return layer.id ? layer : { ...layer, id: `layer_${i}` };
    }),
    selectedLayerId: typeof selected === 'string' ? selected : undefined,
  };
}
