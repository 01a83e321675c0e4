import { keyOf, layerBox } from '../../core/canvasRecords.ts';
import { asJsonMap } from '../../core/json.ts';
import { logTaggedError } from '../../core/log.ts';
import { LayerInfo } from './layerRecord.ts';

/* The stored layers of every canvas. Change them with `changeLayers`, which reads and writes in one transaction. */

export interface CanvasLayers {
  readonly background: LayerInfo;
  /** Bottom first. */
  readonly layers: readonly LayerInfo[];
  readonly selectedLayerId?: string | undefined;
}

/** The stored layers can't be read. They stay unchanged until the canvas is repaired. */
export class DamagedLayersError extends Error {
  override readonly name = 'DamagedLayersError';
}

const parts = ['layers', 'bgLayer', 'selectedLayerId'] as const;

/**
 * Resolves to undefined if no layers were ever stored. Leaves out damaged ones, or throws a `DamagedLayersError` if
 * `needsAll` is set.
 */
export async function loadCanvasLayers(
  canvasId: string,
  needsAll = false,
): Promise<CanvasLayers | undefined> {
  const values = await layerBox.getAll(parts.map((part) => keyOf(canvasId, part)));
  return readLayers(canvasId, values, needsAll);
}

/** Changes a canvas's layers in one transaction. If `change` throws, nothing is written. */
export async function changeLayers(
  canvasId: string,
  change: (stored: CanvasLayers) => CanvasLayers,
): Promise<void> {
  await layerBox.updateAll(
    parts.map((part) => keyOf(canvasId, part)),
    (values) => recordsOf(canvasId, change(readLayers(canvasId, values) ?? firstLayers())),
  );
}

/** Replaces all layers of a canvas, by default with one empty layer on white. */
export async function resetCanvasLayerStore(canvasId: string, layers = firstLayers()): Promise<void> {
  await layerBox.change(recordsOf(canvasId, layers));
}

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

function readLayers(
  canvasId: string,
  values: readonly unknown[],
  needsAll = false,
): CanvasLayers | undefined {
  const [list, background, selected] = values;
  if (list === undefined) return undefined;
  if (!Array.isArray(list)) throw new DamagedLayersError('图层列表存储结构损坏');
  const maps = list.map(asJsonMap).filter((map) => map !== undefined);
  if (maps.length < list.length) {
    logTaggedError('图层存储', 'loadCanvasLayers', `图层列表存在无效条目 canvasId=${canvasId}`);
    // A list with only damaged entries must not look like an empty canvas.
    if (needsAll || maps.length === 0) throw new DamagedLayersError('图层列表存在无效条目');
  }
  const backgroundMap = asJsonMap(background);
  return {
    background: backgroundMap ? LayerInfo.fromJson(backgroundMap) : LayerInfo.createBackground(),
    // A layer that has lost its id still has its picture. Its new id is the same each time.
    layers: maps.map((map, i) => {
      const layer = LayerInfo.fromJson(map);
      return layer.id ? layer : { ...layer, id: `layer_${i}` };
    }),
    selectedLayerId: typeof selected === 'string' ? selected : undefined,
  };
}
