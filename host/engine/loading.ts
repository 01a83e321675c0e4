import type { LayerFile } from '../../src/core/drawing/engine.ts';
import { engineError } from '../../src/core/host/engine/errors.ts';
import type { Pixels, Size } from '../../src/core/pixels/geometry.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import { whenDead } from './alive.ts';
import { layerFiles } from './layerFile.ts';
import type { PictureTools, StoredPicture } from './pictures.ts';
import type { ReaderTools } from './reader.ts';
import { RemoteTools, type Port } from './remote.ts';

interface LoadedLayer {
  readonly surface: Surface;
  /** Empty layers have none. */
  picture?: StoredPicture;
}

/** More would only slow each other down: decoding is limited by memory. */
const maxHelpers = 3;

/**
 * Reads stored layers. Resolves as soon as the one at `first` is there, and the files of all others are known to be
 * intact: nobody should draw on a canvas that needs a repair. `whole` resolves when the others are there, too. Other
 * workers read them, so that the pen needn't wait.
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

  const others = [...files.keys()].filter((index) => index !== first && files[index]!.path !== undefined);
  const helpers = others.slice(1, 1 + maxHelpers).map(() => {
    return new Worker(new URL('./reader.ts', import.meta.url), { type: 'module', name: 'reader' });
  });
  const remotes = helpers.map((worker) => {
    const remote = new RemoteTools<ReaderTools>(worker as Port);
    // Otherwise, nothing could be saved any more: saves wait for all layers.
    whenDead(worker, () => remote.lose(engineError('ENGINE_LOST', 'A reader has stopped')));
    return remote;
  });
  const readers = [pictures, ...remotes];
  const close = () => {
    for (const helper of helpers) helper.terminate();
    layerFiles.forget();
    pictures.tell('layerFiles', 'forget');
  };
  const tasks = others.map((index, i) => {
    return { index, path: files[index]!.path!, reader: readers[i % readers.length]!.tools.layerFiles };
  });
  const readFirst = async () => {
    const path = files[first]?.path;
    if (path === undefined) return;
    const image = await layerFiles.read(path);
    findPlace(first, image);
    fill(first, image);
  };
  const checks = tasks.map(async ({ index, path, reader }) => {
    findPlace(index, await reader.check(path).catch(() => layerFiles.check(path)));
  });
  try {
    await Promise.all([readFirst(), ...checks]);
  } catch (error) {
    // A file that is checked later would stay in memory.
    await Promise.allSettled(checks);
    close();
    throw error;
  }
  // Each reader gets one file at a time, so that a save of the first strokes needn't wait for all of them.
  const reading = readers.map(async (_, i) => {
    for (const { index, path, reader } of tasks.filter((_task, place) => place % readers.length === i)) {
      // The file is intact, so only the worker can have failed, such as when memory is short.
      fill(index, await reader.read(path).catch(() => layerFiles.read(path)));
    }
  });
  const whole = Promise.all(reading).then(() => undefined);
  return { layers, whole: whole.finally(close) };
}
