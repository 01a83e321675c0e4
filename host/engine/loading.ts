import type { LayerFile } from '../../src/core/drawing/engine.ts';
import type { Pixels, Size } from '../../src/core/pixels/geometry.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import { layerFiles } from './layerFile.ts';
import type { PictureTools, StoredPicture } from './pictures.ts';
import type { ReaderTools } from './reader.ts';
import { RemoteTools, type Port } from './remote.ts';

interface LoadedLayer {
  readonly surface: Surface;
  /** Empty layers have none. */
  picture?: StoredPicture;
}

/**
 * Reads stored layers. Resolves as soon as the one at `first` is there, and the files of all others are known to be
 * intact: nobody should draw on a canvas that needs a repair. `whole` resolves when the others are there, too.
 */
export async function loadLayers(
  { width, height }: Size,
  files: readonly LayerFile[],
  first: number,
  pictures: RemoteTools<PictureTools>,
): Promise<{ readonly layers: readonly LoadedLayer[]; readonly whole: Promise<void> }> {
  const layers = files.map((): LoadedLayer => ({ surface: new Surface(width, height) }));
  const findPlace = (index: number, size: Size) => {
    const { path = '', offsetX: left, offsetY } = files[index]!;
    layers[index]!.picture = { path, left, top: height - offsetY - size.height };
  };
  const fill = (index: number, image: Pixels) => {
    const { surface, picture } = layers[index]!;
    surface.load(image, picture!.left, picture!.top);
  };

  const painted = [...files.keys()].filter((index) => files[index]!.path !== undefined);
  const others = painted.filter((index) => index !== first);
  const readers = new Readers(pictures, others.length);
  const readFirst = async () => {
    if (!painted.includes(first)) return;
    const image = await layerFiles.read(files[first]!.path!);
    findPlace(first, image);
    fill(first, image);
  };
  try {
    const checkOthers = readers.each(others, async (reader, index) =>
      findPlace(index, await reader.check(files[index]!.path!)),
    );
    await Promise.all([readFirst(), checkOthers]);
  } catch (error) {
    readers.close();
    throw error;
  }
  const readOthers = readers.each(others, async (reader, index) => {
    const path = files[index]!.path!;
    // Only a crashed worker can fail here.
    fill(index, await reader.read(path).catch(() => layerFiles.read(path)));
  });
  return { layers, whole: readOthers.finally(() => readers.close()) };
}

/** More would only slow each other down: decoding is limited by memory. */
const maxHelpers = 3;

/** The workers that read layers while the engine's own worker is there for the pen. */
class Readers {
  readonly #helpers: readonly Worker[];
  readonly #readers: readonly RemoteTools<ReaderTools>['tools']['layerFiles'][];

  constructor(pictures: RemoteTools<PictureTools>, layerCount: number) {
    const count = Math.max(0, Math.min(maxHelpers, layerCount - 1));
    this.#helpers = Array.from(
      { length: count },
      () => new Worker(new URL('./reader.ts', import.meta.url), { type: 'module', name: 'reader' }),
    );
    this.#readers = [
      pictures.tools.layerFiles,
      ...this.#helpers.map((worker) => new RemoteTools<ReaderTools>(worker as Port).tools.layerFiles),
    ];
  }

  /** Does the work for all layers. Each reader takes the next one when it is free. */
  async each(
    indexes: readonly number[],
    work: (reader: RemoteTools<ReaderTools>['tools']['layerFiles'], index: number) => Promise<void>,
  ): Promise<void> {
    const waiting = indexes.values();
    await Promise.all(
      this.#readers.map(async (reader) => {
        for (const index of waiting) await work(reader, index);
      }),
    );
  }

  close(): void {
    for (const worker of this.#helpers) worker.terminate();
  }
}
