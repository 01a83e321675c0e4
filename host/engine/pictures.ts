import { engineError } from '../../src/core/host/engine/errors.ts';
import type { UnwrittenFile } from '../../src/core/drawing/engine.ts';
import { isStorageFull, readBytes, writeFile } from '../../src/core/files.ts';
import type { Pixels, Rect, Size } from '../../src/core/pixels/geometry.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import { showLife } from './alive.ts';
import { encodeFrame } from '../../src/core/pixels/filmFrame.ts';
import { readPicture, writePng } from '../../src/core/pixels/png.ts';
import { resizePixels, type Interpolation } from '../../src/core/pixels/resize.ts';
import { layerFiles } from './layerFile.ts';
import { Deferred, offerTools, type Port } from './remote.ts';
import type { Background, Layer } from '../../src/core/pixels/stack.ts';
import { TileFile, type StoredTile } from './tileFile.ts';
import type { Piece } from './shrink.ts';

/*
 * The second worker. It encodes and decodes pictures, so that strokes needn't wait for that, and keeps a copy of the
 * document, so that nothing is lost if the engine's worker crashes.
 */

type StoredLayer = Omit<Layer, 'surface'>;

interface StoredDocument {
  readonly width: number;
  readonly height: number;
  readonly background: Background;
  readonly activeId: number;
  readonly layers: readonly StoredLayer[];
}

/** A picture file, with its place in the document. */
export interface StoredPicture {
  readonly path: string;
  readonly left: number;
  readonly top: number;
}

/** Resolves to the file if the device is full. */
async function tryToWrite(
  path: string,
  content: Uint8Array<ArrayBuffer>,
): Promise<UnwrittenFile | undefined> {
  try {
    await writeFile(path, content);
    return undefined;
  } catch (error) {
    if (!isStorageFull(error)) throw error;
    return { path, content };
  }
}

/** By default, pictures keep their size. */
const png = {
  write: (pixels: Pixels, { width, height }: Size = pixels): Uint8Array<ArrayBuffer> =>
    writePng(resizePixels(pixels, width, height, 'lanczos')),

  writeFile: (path: string, pixels: Pixels, size: Size): Promise<UnwrittenFile | undefined> =>
    tryToWrite(path, png.write(pixels, size)),

  async read(bytes: Uint8Array<ArrayBuffer>, size?: Size): Promise<Pixels> {
    let pixels: Pixels;
    try {
      pixels = await readPicture(bytes);
    } catch {
      throw engineError('INVALID_IMAGE', 'The picture can not be read');
    }
    return size ? resizePixels(pixels, size.width, size.height, 'lanczos') : pixels;
  },

  async readFile(path: string, size?: Size): Promise<Pixels> {
    const bytes = await readBytes(path);
    if (!bytes) throw engineError('MISSING_FILE', `${path} is not there`);
    return png.read(bytes, size);
  },

  async resize(bytes: Uint8Array<ArrayBuffer>, { width, height }: Size, interpolation: Interpolation) {
    return writePng(resizePixels(await png.read(bytes), width, height, interpolation));
  },
};

let kept: StoredDocument | undefined;
/** Set if the copy lacks something. It must then be made again, or a layer would be saved without a stroke. */
let failure: unknown;
/** A blank surface of the document's size, to calculate the places of tiles. */
let grid = new Surface(1, 1);
let tiles = new TileFile();
/** Layers that are still only files: their tiles are made when needed. */
const untouched = new Map<number, StoredPicture>();
const clearPixel: Rect = { left: 0, top: 0, width: 1, height: 1 };

async function makeTiles(layerId: number): Promise<void> {
  // Without this, a layer would be saved blank if the engine couldn't copy it.
  if (!kept?.layers.some(({ id }) => id === layerId))
    throw engineError('UNKNOWN_LAYER', `There is no copy of layer ${layerId}`);
  const picture = untouched.get(layerId);
  if (!picture) return;
  const layer = new Surface(grid.width, grid.height);
  layer.place(await layerFiles.read(picture.path), picture.left, picture.top);
  let pixels: Uint32Array<ArrayBuffer> | undefined;
  for (let tile = 0; tile < layer.tileCount; tile += 1) {
    pixels = layer.cut(layer.tileRect(tile), pixels);
    tiles.write(grid, { layerId, tile, pixels });
  }
  untouched.delete(layerId);
}

const copy = {
  /**
   * Updates the copy with the tiles that have changed. Returns their memory, so that the caller can reuse it. New
   * layers can also come as files, which must not change.
   */
  async keep(
    document: StoredDocument,
    changed: readonly StoredTile[],
    pictures: ReadonlyMap<number, StoredPicture>,
  ): Promise<Uint32Array<ArrayBuffer>[]> {
    if (failure !== undefined) throw failure;
    await tiles.open();
    if (kept?.width !== document.width || kept.height !== document.height) {
      grid = new Surface(document.width, document.height);
    }
    kept = document;
    const ids = new Set(document.layers.map(({ id }) => id));
    tiles.retain(ids);
    for (const id of untouched.keys()) if (!ids.has(id)) untouched.delete(id);
    for (const [layerId, picture] of pictures) untouched.set(layerId, picture);
    try {
      for (const tile of changed) {
        await makeTiles(tile.layerId);
        tiles.write(grid, tile);
      }
    } catch (error) {
      copy.forget();
      failure = error;
      throw error;
    }
    return changed.flatMap(({ pixels }) => pixels ?? []);
  },

  forget(): void {
    failure = undefined;
    kept = undefined;
    untouched.clear();
    tiles.close();
    tiles = new TileFile();
  },

  document: (): StoredDocument | undefined => kept,

  async tiles(layerId: number): Promise<StoredTile[]> {
    await makeTiles(layerId);
    return tiles.read(layerId);
  },

  /** A layer as PNG, cropped to its paint. Undefined for an empty layer. */
  async picture(
    layerId: number,
  ): Promise<{ readonly area: Rect; readonly image: Uint8Array<ArrayBuffer> } | undefined> {
    await makeTiles(layerId);
    const area = tiles.paintOf(layerId);
    return area && { area, image: tiles.writePng(grid, layerId, area) };
  },

  /** Writes the same to a file, and returns its place in the document. An empty layer becomes one transparent pixel. */
  async writePicture(
    layerId: number,
    path: string,
  ): Promise<{ readonly area: Rect; readonly unwrittenFile: UnwrittenFile | undefined }> {
    await makeTiles(layerId);
    const area = tiles.paintOf(layerId) ?? clearPixel;
    return { area, unwrittenFile: await tryToWrite(path, tiles.writePng(grid, layerId, area)) };
  },
};

/** The last frame of the film. A new frame arrives as changes to it. */
let frame = new OffscreenCanvas(1, 1);
let frameScale = 1;

const frames = {
  /** Doesn't hold up a save. */
  write(changes: readonly Piece[], { width, height }: Size, path: string): Deferred<void> {
    if (frame.width !== width || frame.height !== height) frame = new OffscreenCanvas(width, height);
    const context = frame.getContext('2d', { willReadFrequently: true })!;
    for (const { rect, pixels } of changes) {
      const data = new Uint8ClampedArray(pixels.buffer);
      context.putImageData(new ImageData(data, rect.width, rect.height), rect.left, rect.top);
    }
    return new Deferred(async () => {
      // Grows again slowly, so that the film doesn't flicker.
      const { jpeg, scale } = await encodeFrame(frame, undefined, Math.min(1, frameScale * 1.02));
      frameScale = scale;
      await writeFile(path, jpeg);
    });
  },
};

const tools = { png, copy, frames, layerFiles };
export type PictureTools = typeof tools;

const page = self as unknown as Port;
offerTools(page, tools);
// The page sends a port to the engine's worker, and a new one when the old one is dead.
self.addEventListener('message', ({ data }: MessageEvent<unknown>) => {
  if (!(data instanceof MessagePort)) return;
  offerTools(data, tools);
  data.start();
});
showLife(page);
