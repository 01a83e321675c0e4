import { folders, joinPath, readBytes, removeFile, writeFile } from '../../src/core/files.ts';
import { readPng, writePng } from '../../src/core/pixels/png.ts';
import { createCanvasDocument } from '../../src/canvas/documents/canvasLifecycle.ts';
import { CanvasStorage } from '../../src/canvas/documents/canvasList.ts';
import { CanvasDocumentRestoreService } from '../../src/canvas/documents/restore.ts';
import { saveCheckpoint } from '../../src/canvas/documents/save.ts';
import { paintLayer } from './paintedLayer.ts';

/*
 * Saves canvases without a drawing page. The colour, size and position of each picture encode its layer and version,
 * so that any mix-up shows.
 */

const size = { width: 1200, height: 900 };

interface Layer {
  readonly layerId: number;
  readonly stableLayerId: string;
  /** Unique across all canvases; also the layer's name. */
  readonly mark: number;
  /** Counts the changes; 0 for an empty layer. */
  readonly version: number;
}

/** A canvas as text, bottom layer first. */
export type CanvasState = readonly string[];

const describe = ({ mark, version }: Pick<Layer, 'mark' | 'version'>) => `${mark}:${version}`;

function pictureOf({ mark, version }: Layer) {
  const width = 300 + (version % 200);
  const height = 200 + (mark % 100);
  const data = new Uint8ClampedArray(width * height * 4);
  new Uint32Array(data.buffer).fill(colorOf(mark, version));
  return { picture: { width, height, data }, offsetX: mark % 400, offsetY: version % 400 };
}

const colorOf = (mark: number, version: number) => (0xff000000 | (mark << 12) | version) >>> 0;

export const saves = {
  async begin(): Promise<string[]> {
    CanvasStorage.bindAccount(7);
    const create = (name: string) => createCanvasDocument({ name, source: 'test', ...size });
    return [(await create('A')).id, (await create('B')).id];
  },

  /** Changes and saves the canvas until the tab is killed. Reports each state before and after saving it. */
  async draw(
    canvasId: string,
    tell: (event: { state: CanvasState; isSaved: boolean }) => Promise<void>,
  ): Promise<void> {
    let layers = await open(canvasId);
    let lastId = layers.length;
    for (;;) {
      const dirty = new Set<number>();
      for (let step = 0; step < 3; step += 1) {
        const index = Math.floor(Math.random() * layers.length);
        const kind = Math.random();
        const fresh = () => ({
          layerId: (lastId += 1),
          stableLayerId: '',
          mark: Math.floor(Math.random() * 4095),
        });
        if (kind < 0.15 && layers.length < 6) layers.splice(index, 0, { ...fresh(), version: 0 });
        else if (kind < 0.25 && layers.length > 2) layers.splice(index, 1);
        else if (kind < 0.4) layers = layers.toReversed();
        else {
          const layer = layers[index]!;
          layers[index] = { ...layer, version: layer.version + 1 };
          dirty.add(layer.layerId);
        }
      }
      const state = layers.map(describe);
      await tell({ state, isSaved: false });
      const reply = await saveCheckpoint(await requestOf(canvasId, layers, dirty));
      if (!reply.saved) throw new Error(reply.error);
      await tell({ state, isSaved: true });
    }
  },

  async look(canvasId: string): Promise<{ state: CanvasState; notice: string | undefined }> {
    const { layers, notice } = await CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, size);
    const state = layers.map(async ({ name, imgPath, offsetX, offsetY }) => {
      const mark = Number(name);
      if (!imgPath) return describe({ mark, version: 0 });
      const { width, height, data } = readPng((await readBytes(imgPath))!)!;
      const words = new Uint32Array(data.buffer);
      const version = words[0]! & 0xfff;
      const wanted = pictureOf({ layerId: 0, stableLayerId: '', mark, version });
      const isWhole =
        words.every((word) => word === colorOf(mark, version)) &&
        [width, height, offsetX, offsetY].join() ===
          [wanted.picture.width, wanted.picture.height, wanted.offsetX, wanted.offsetY].join();
      return isWhole ? describe({ mark, version }) : 'mixed up';
    });
    return { state: await Promise.all(state), notice };
  },
};

/** Times saving one of eight full layers of 2048 × 2048, reading that canvas, and listing 500 canvases. */
export async function measureStore() {
  CanvasStorage.bindAccount(7);
  const side = 2048;
  const { id: canvasId } = await createCanvasDocument({
    name: 'C',
    source: 'test',
    width: side,
    height: side,
  });
  const imagePath = joinPath(folders.temporary, 'saves', 'layer.png');
  await writeFile(imagePath, await paintLayer(side, 1));
  const ids = Array.from({ length: 8 }, (_, i) => i + 1);
  const save = async (...dirty: readonly number[]) => {
    const start = performance.now();
    await saveCheckpoint({
      canvasId,
      layerStack: ids.map((layerId) => ({ layerId, imageWidth: side, imageHeight: side })),
      dirtyLayers: dirty.map((layerId) => ({ layerId, imagePath })),
      previewImagePath: imagePath,
    });
    return performance.now() - start;
  };
  await save(...ids);
  const timesOf = async (work: () => Promise<unknown>) => {
    const times: number[] = [];
    for (let i = 0; i < 9; i += 1) {
      const start = performance.now();
      await work();
      times.push(performance.now() - start);
    }
    return times;
  };
  const saving = await timesOf(() => save(3));
  const size = { width: side, height: side };
  const reading = await timesOf(() => CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, size));
  for (let i = 0; i < 500; i += 1) {
    await CanvasStorage.upsertCanvas({ id: `u7_${i}`, name: `画布 ${i}`, createdAt: new Date(i), ...size });
  }
  const listing = await timesOf(() => CanvasStorage.getCanvasListAsync());
  return { saving, reading, listing };
}

async function open(canvasId: string): Promise<Layer[]> {
  CanvasStorage.bindAccount(7);
  await removeFile(folders.temporary);
  const { layers } = await CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, size);
  return Promise.all(
    layers.map(async ({ name, stableLayerId, imgPath }, i) => {
      const first = imgPath && new Uint32Array(readPng((await readBytes(imgPath))!)!.data.buffer, 0, 1)[0]!;
      return {
        layerId: i + 1,
        stableLayerId,
        mark: Number(name) || i + 1,
        version: first ? first & 0xfff : 0,
      };
    }),
  );
}

async function requestOf(canvasId: string, layers: readonly Layer[], dirty: ReadonlySet<number>) {
  const painted = layers.filter(({ layerId }) => dirty.has(layerId));
  const previewImagePath = joinPath(folders.temporary, 'saves', 'preview.png');
  await writeFile(
    previewImagePath,
    writePng({ width: 100, height: 75, data: new Uint8ClampedArray(30_000) }),
  );
  return {
    canvasId,
    previewImagePath,
    layerStack: layers.toReversed().map((layer) => ({
      layerId: layer.layerId,
      stableLayerId: layer.stableLayerId,
      name: String(layer.mark),
      imageWidth: layer.version && pictureOf(layer).picture.width,
      imageHeight: layer.version && pictureOf(layer).picture.height,
    })),
    dirtyLayers: await Promise.all(
      painted.map(async (layer) => {
        const { picture, offsetX, offsetY } = pictureOf(layer);
        const imagePath = joinPath(folders.temporary, 'saves', `${layer.layerId}.png`);
        await writeFile(imagePath, writePng(picture));
        return { layerId: layer.layerId, imagePath, offsetX, offsetY };
      }),
    ),
  };
}

Object.assign(globalThis, { saves, measureStore });
