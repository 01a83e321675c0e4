import type { LayerImage } from '../../src/core/host/engine/plugin.ts';
import { fitWithin, type Pixels, type Size } from '../../src/core/pixels/geometry.ts';
import { loadLayers } from './loading.ts';
import { Deferred } from './remote.ts';
import {
  previewSide,
  type Checkpoint,
  type LayerFile,
  type SavedLayer,
  type Snapshot,
  type UnwrittenFile,
} from '../../src/core/drawing/engine.ts';
import { plainLook, type Layer } from '../../src/core/pixels/stack.ts';
import type { EngineDocument } from './engineDocument.ts';
import type { EngineState } from './engineState.ts';
import { shrinkPart } from './shrink.ts';
import { Surface } from '../../src/core/pixels/surface.ts';

/** Opens, reads and closes documents; undo and redo. */
export class DocumentTool {
  readonly #state: EngineState;

  constructor(state: EngineState) {
    this.#state = state;
  }

  /** Creates an empty document. Nobody can draw on it before `start`. */
  create(width: number, height: number): void {
    this.#state.open(width, height);
  }

  /** Restores the document of a crashed worker, without its undo history. */
  async restore(): Promise<boolean> {
    const { copy } = this.#state.pictures.tools;
    const kept = await copy.document();
    if (!kept) return false;
    const { width, height, background, activeId } = kept;
    const layers: Layer[] = [];
    for (const look of kept.layers) {
      const surface = new Surface(width, height);
      for (const { tile, pixels } of await copy.tiles(look.id)) surface.put(surface.tileRect(tile), pixels);
      layers.push({ ...look, surface });
    }
    const doc = this.#state.open(width, height);
    doc.lastId = Math.max(0, ...layers.map(({ id }) => id));
    doc.commit(doc.artwork.change(() => ({ background, layers }), 'none'));
    if (activeId > 0) doc.select(activeId);
    // Selection and transform were lost with the other worker.
    doc.emit({ type: 'selectionChanged', data: { hasSelection: false } });
    const noWarp = { open: false, layerIds: [], bounds: [0, 0, 0, 0], nativeInteraction: false } as const;
    doc.emit({ type: 'warpStateChanged', data: noWarp });
    this.start();
    return true;
  }

  /**
   * Adds stored layers on top, bottom layer first, and returns their ids. Adds all of them or none. With `chosen`, it
   * selects that one, and resolves as soon as people can draw on it.
   */
  async load(files: readonly LayerFile[], chosen?: number): Promise<number[]> {
    const { doc, pictures } = this.#state;
    const { layers: loaded, whole } = await loadLayers(doc, files, chosen ?? 0, pictures);
    if (chosen === undefined) await whole;
    else doc.waitFor(whole);
    const layers = files.map(({ path: _path, offsetX: _left, offsetY: _bottom, ...look }, i): Layer => {
      const { surface, picture } = loaded[i]!;
      if (picture) doc.knowPicture(surface, picture);
      return { ...plainLook, ...look, id: doc.newId(), surface };
    });
    doc.commit(doc.artwork.change((stack) => ({ ...stack, layers: [...stack.layers, ...layers] }), 'none'));
    const ids = layers.map(({ id }) => id);
    if (ids.length > 0) doc.select(ids[chosen ?? ids.length - 1]!);
    return ids;
  }

  /** From now on, people can draw and undo. */
  start(): void {
    const { doc } = this.#state;
    doc.start();
    doc.artwork.forgetSteps();
    doc.emit({ type: 'undoRedoChanged', data: { undoSize: 0, redoSize: 0 } });
  }

  close(): void {
    this.#state.close();
  }

  async undo(): Promise<void> {
    const isMoving = this.#state.settle !== undefined;
    const { lastStep } = this.#state.doc.artwork;
    const doc = await this.#state.docToChange();
    // If nothing was moved yet, undo only ends the transform.
    if (isMoving && doc.artwork.lastStep === lastStep) return;
    doc.commit(doc.artwork.undo());
  }

  async redo(): Promise<void> {
    const doc = await this.#state.docToChange();
    doc.commit(doc.artwork.redo());
  }

  /** Fails if a layer could not be loaded: that may have been before anybody listened to `documentLost`. */
  async snapshot(): Promise<Snapshot> {
    return snapshotOf(await this.#state.docToRead(false));
  }

  /** A layer's pixels, cropped to the paint. Undefined for an empty layer. */
  async layerImage(layerId: number): Promise<Deferred<LayerImage | undefined>> {
    const doc = await this.#state.docToRead();
    const { width: documentWidth, height: documentHeight } = doc;
    const { id } = doc.artwork.layer(layerId);
    const picture = doc.askCopy((copy) => copy.picture(id));
    return new Deferred(async () => {
      const found = await picture;
      if (!found) return undefined;
      const { left: offsetX, top, width, height } = found.area;
      const offsetY = documentHeight - top - height;
      return { layerId, image: found.image, offsetX, offsetY, width, height, documentWidth, documentHeight };
    });
  }

  /**
   * Writes a picture of each layer whose version isn't in `known`, all from the same moment. An empty layer becomes one
   * transparent pixel. The preview is optional because it needs all layers, and keeps this worker busy for a while.
   * Without it, the save doesn't wait for layers that are still loading, since they can't have changed.
   */
  save(known: ReadonlyMap<number, number>, folder: string, withPreview: boolean): Deferred<Checkpoint> {
    return new Deferred(async () => {
      const doc = await this.#state.docToRead(withPreview);
      const snapshot = snapshotOf(doc);
      const changed = snapshot.layers.filter(({ layer, version }) => known.get(layer.id) !== version);
      const unwritten: UnwrittenFile[] = [];
      const writings = changed.map(async ({ layer }): Promise<SavedLayer> => {
        const imagePath = `${folder}/layer_${layer.id}.png`;
        const { area, unwrittenFile } = await doc.askCopy((copy) => copy.writePicture(layer.id, imagePath));
        if (unwrittenFile) unwritten.push(unwrittenFile);
        const { left, top, width, height } = area;
        return {
          layerId: layer.id,
          imagePath,
          offsetX: left,
          offsetY: doc.height - top - height,
          width,
          height,
        };
      });
      const previewPath = withPreview ? `${folder}/preview.png` : undefined;
      const size = fitWithin(doc, previewSide);
      const preview =
        previewPath && this.#state.pictures.tools.png.writeFile(previewPath, pictureFor(doc, size), size);
      const [saved, unwrittenPreview] = await Promise.all([Promise.all(writings), preview]);
      if (unwrittenPreview) unwritten.push(unwrittenPreview);
      // During a transform, the old pixels are saved, so the bounds must match them.
      const layers = snapshot.layers.map((entry) => {
        const picture = saved.find(({ layerId }) => layerId === entry.layer.id);
        if (!picture || !entry.bounds) return entry;
        const { offsetX: left, offsetY, width, height } = picture;
        return { ...entry, bounds: { left, top: doc.height - offsetY - height, width, height } };
      });
      return { ...snapshot, layers, saved, previewPath, unwritten };
    });
  }

  /** Shows only this layer. `side` is the longer side. */
  thumbnail(layerId: number, side: number): Deferred<Pixels> {
    return new Deferred(async () =>
      shrink((await this.#state.docToRead()).artwork.layer(layerId).surface, side),
    );
  }

  /** The whole picture as PNG, scaled to the given size. */
  async workImage(width: number, height: number): Promise<Deferred<Uint8Array<ArrayBuffer>>> {
    const size = { width, height };
    const image = this.#state.pictures.tools.png.write(pictureFor(await this.#state.docToRead(), size), size);
    return new Deferred(() => image);
  }
}

function snapshotOf({ stack, activeId }: EngineDocument): Snapshot {
  const { layers, background } = stack;
  return {
    layers: layers.map(({ surface, ...layer }) => ({
      layer,
      bounds: surface.bounds(),
      version: surface.version,
    })),
    activeId,
    background,
  };
}

/** The picture, halved as often as the size allows. */
function pictureFor({ display }: EngineDocument, size: Size): Pixels {
  const picture = display.picture();
  const scale = Math.min(picture.width / size.width, picture.height / size.height);
  const { rect, pixels } = shrinkPart(picture, picture.whole, Math.max(0, Math.floor(Math.log2(scale))));
  return { width: rect.width, height: rect.height, data: new Uint8ClampedArray(pixels.buffer) };
}

/** Samples per thumbnail pixel in each direction. This is fast, and enough for thin lines. */
const samples = 6;

function shrink(surface: Surface, side: number): Pixels {
  const scale = Math.max(surface.width, surface.height) / side;
  const width = Math.max(1, Math.round(surface.width / scale));
  const height = Math.max(1, Math.round(surface.height / scale));
  const data = new Uint8ClampedArray(width * height * 4);
  if (!surface.bounds()) return { width, height, data };
  const at = (position: number, length: number) => Math.min(length - 1, Math.floor(position * scale));
  for (let i = 0; i < width * height; i += 1) {
    const sum = [0, 0, 0, 0] as [number, number, number, number];
    for (let j = 0; j < samples * samples; j += 1) {
      const x = at((i % width) + ((j % samples) + 0.5) / samples, surface.width);
      const y = at(Math.floor(i / width) + (Math.floor(j / samples) + 0.5) / samples, surface.height);
      const word = surface.words[y * surface.width + x]!;
      const alpha = word >>> 24;
      sum[0] += (word & 255) * alpha;
      sum[1] += ((word >>> 8) & 255) * alpha;
      sum[2] += ((word >>> 16) & 255) * alpha;
      sum[3] += alpha;
    }
    const [red, green, blue, alpha] = sum;
    if (alpha > 0) data.set([red / alpha, green / alpha, blue / alpha, alpha / samples ** 2], i * 4);
  }
  return { width, height, data };
}
