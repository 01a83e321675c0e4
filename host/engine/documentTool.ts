import { plainLook } from './events.ts';
import type { Pixels, Size } from '../../src/core/pixels/geometry.ts';
import { Later } from './remote.ts';
import type { Checkpoint, LayerFile, SavedLayer, Snapshot } from '../../src/canvas/desk/engine.ts';
import type { Layer } from '../../src/core/pixels/stack.ts';
import type { Desk } from './desk.ts';
import type { Studio } from './studio.ts';
import { shrinkPart } from './warp.ts';
import { Surface } from '../../src/core/pixels/surface.ts';

export interface LayerImage {
  readonly layerId: number;
  readonly image: Uint8Array<ArrayBuffer>;
  readonly offsetX: number;
  readonly offsetY: number;
  readonly width: number;
  readonly height: number;
  readonly documentWidth: number;
  readonly documentHeight: number;
}

/** Longer side of a work's preview, at most. */
const previewSide = 1024;

/** Opens and closes documents, reads them, and goes back and forth through their changes. */
export class DocumentTool {
  readonly #studio: Studio;

  constructor(studio: Studio) {
    this.#studio = studio;
  }

  /** An empty document. It takes strokes only after `start`. */
  create(width: number, height: number): void {
    this.#studio.open(width, height);
  }

  /** Brings back the document that another worker had open when it died. Its steps are forgotten. */
  async restore(): Promise<boolean> {
    const { copy } = this.#studio.pictures.tools;
    const kept = await copy.document();
    if (!kept) return false;
    const { width, height, ground, activeId } = kept;
    const layers: Layer[] = [];
    for (const look of kept.layers) {
      const surface = new Surface(width, height);
      for (const { tile, pixels } of await copy.tiles(look.id)) surface.put(surface.tileRect(tile), pixels);
      layers.push({ ...look, surface });
    }
    const desk = this.#studio.open(width, height);
    desk.lastId = Math.max(0, ...layers.map(({ id }) => id));
    desk.commit(desk.drawing.change(() => ({ ground, layers }), 'none'));
    if (activeId > 0) desk.select(activeId);
    // These have gone with the other worker.
    desk.emit({ type: 'selectionChanged', data: { hasSelection: false } });
    const noWarp = { open: false, layerIds: [], bounds: [0, 0, 0, 0], nativeInteraction: false } as const;
    desk.emit({ type: 'warpStateChanged', data: noWarp });
    this.start();
    return true;
  }

  /** Adds stored layers on top, the bottom one first. All come, or none. */
  async load(files: readonly LayerFile[]): Promise<number[]> {
    const { desk } = this.#studio;
    const images = await this.#studio.readPictures(files.flatMap(({ path }) => path ?? []));
    const layers = files.map(({ path, offsetX: left, offsetY, ...look }): Layer => {
      const surface = new Surface(desk.width, desk.height);
      const image = path && images.shift();
      if (image) {
        const top = desk.height - offsetY - image.height;
        surface.place(image, left, top);
        desk.knowPicture(surface, { path, left, top });
      }
      return { ...plainLook, ...look, id: desk.newId(), surface };
    });
    desk.commit(desk.drawing.change((stack) => ({ ...stack, layers: [...stack.layers, ...layers] }), 'none'));
    const ids = layers.map(({ id }) => id);
    if (ids.length > 0) desk.select(ids.at(-1)!);
    return ids;
  }

  /** All is in place: from now on people draw, and changes can be taken back. */
  start(): void {
    const { desk } = this.#studio;
    desk.isOpening = false;
    desk.drawing.forgetSteps();
    desk.emit({ type: 'undoRedoChanged', data: { undoSize: 0, redoSize: 0 } });
  }

  close(): void {
    this.#studio.close();
  }

  async undo(): Promise<void> {
    const isMoving = this.#studio.settle !== undefined;
    const before = this.#studio.desk.drawing.undoSize;
    const desk = await this.#studio.ready();
    // Whoever has moved nothing yet only wants to be out of it.
    if (isMoving && desk.drawing.undoSize === before) return;
    desk.commit(desk.drawing.undo());
  }

  async redo(): Promise<void> {
    const desk = await this.#studio.ready();
    desk.commit(desk.drawing.redo());
  }

  async snapshot(): Promise<Snapshot> {
    const { drawing, activeId } = await this.#studio.whole();
    const { layers, ground } = drawing.stack;
    return {
      layers: layers.map(({ surface, ...layer }) => ({
        layer,
        bounds: surface.bounds(),
        version: surface.version,
      })),
      activeId,
      ground,
    };
  }

  /** A layer's pixels, cut to what is painted; nothing for an empty layer. */
  async layerImage(layerId: number): Promise<Later<LayerImage | undefined>> {
    const desk = await this.#studio.whole();
    const { width: documentWidth, height: documentHeight } = desk;
    const { id } = desk.drawing.layer(layerId);
    const picture = desk.askCopy((copy) => copy.picture(id));
    return new Later(async () => {
      const found = await picture;
      if (!found) return undefined;
      const { left: offsetX, top, width, height } = found.area;
      const offsetY = documentHeight - top - height;
      return { layerId, image: found.image, offsetX, offsetY, width, height, documentWidth, documentHeight };
    });
  }

  /**
   * Writes a preview of the work into a folder, and the pictures of all layers but those that have a known version:
   * all as they are at one moment. An empty layer is written as a clear pixel.
   */
  async save(known: ReadonlyMap<number, number>, folder: string): Promise<Later<Checkpoint>> {
    const desk = await this.#studio.whole();
    const snapshot = await this.snapshot();
    const changed = snapshot.layers.filter(({ layer, version }) => known.get(layer.id) !== version);
    const writings = changed.map(async ({ layer }): Promise<SavedLayer> => {
      const imagePath = `${folder}/layer_${layer.id}.png`;
      const { left, top, width, height } = await desk.askCopy((copy) =>
        copy.writePicture(layer.id, imagePath),
      );
      return {
        layerId: layer.id,
        imagePath,
        offsetX: left,
        offsetY: desk.height - top - height,
        width,
        height,
      };
    });
    const previewPath = `${folder}/preview.png`;
    const scale = Math.min(1, previewSide / Math.max(desk.width, desk.height));
    const size = { width: Math.round(desk.width * scale) || 1, height: Math.round(desk.height * scale) || 1 };
    const preview = this.#studio.pictures.tools.png.writeFile(previewPath, pictureFor(desk, size), size);
    return new Later(async () => {
      const [saved] = await Promise.all([Promise.all(writings), preview]);
      // What is being moved is saved as it was before, so it also lies there.
      const layers = snapshot.layers.map((entry) => {
        const picture = saved.find(({ layerId }) => layerId === entry.layer.id);
        if (!picture || !entry.bounds) return entry;
        const { offsetX: left, offsetY, width, height } = picture;
        return { ...entry, bounds: { left, top: desk.height - offsetY - height, width, height } };
      });
      return { ...snapshot, layers, saved, previewPath };
    });
  }

  /** A small picture of the whole document with only this layer, its longer side as given. */
  async thumbnail(layerId: number, side: number): Promise<Pixels> {
    return shrink((await this.#studio.whole()).drawing.layer(layerId).surface, side);
  }

  /** The whole picture as people see it, as PNG of the given size. */
  async workImage(width: number, height: number): Promise<Later<Uint8Array<ArrayBuffer>>> {
    const size = { width, height };
    const image = this.#studio.pictures.tools.png.write(pictureFor(await this.#studio.whole(), size), size);
    return new Later(() => image);
  }
}

/** The picture in no more detail than a size needs. */
function pictureFor({ display }: Desk, size: Size): Pixels {
  const picture = display.picture();
  const scale = Math.min(picture.width / size.width, picture.height / size.height);
  const { rect, pixels } = shrinkPart(picture, picture.whole, Math.max(0, Math.floor(Math.log2(scale))));
  return { width: rect.width, height: rect.height, data: new Uint8ClampedArray(pixels.buffer) };
}

/** In each direction, from which a pixel of a thumbnail is made: enough for thin lines, and done in no time. */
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
