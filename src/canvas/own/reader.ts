import { joinPath, readFile, writePassingFile } from '../../core/files.ts';
import { HostError } from '../../core/host/channel.ts';
import { AppLogger } from '../../core/log.ts';
import { wait } from '../../core/wait.ts';
import { fitWithin, type Pixels, type Point, type Size } from '../../core/pixels/geometry.ts';
import { readPicture, writePng } from '../../core/pixels/png.ts';
import type { NativeCanvasController } from '../../engine/controller.ts';
import type { EngineNotice } from '../../core/host/engine/notices.ts';
import type { LayerPixelReadout } from '../../engine/layerReplies.ts';
import type { Rgb } from '../../core/color.ts';
import {
  previewSide,
  type Checkpoint,
  type LayerEntry,
  type LayerFile,
  type SavedLayer,
  type Snapshot,
} from '../../core/drawing/engine.ts';
import { lookAround } from '../../core/drawing/lookAround.ts';
import type { Viewport } from '../desk/viewport.ts';
import { AiMarks } from './aiMarks.ts';

/** Limits the longer side of the picture for the eyedropper. */
const pickedSide = 2048;
/** A save gives up after this many attempts if layers keep changing, or are missing from the engine's answers. */
const maxAttempts = 5;
const retryDelayMs = 50;

interface Thumbnail {
  readonly version: number;
  readonly side: number;
  readonly picture: Promise<Pixels>;
}

/** A layer's PNG, and its position from the left and the bottom of the document. */
interface LayerPicture {
  readonly image: Blob;
  readonly offsetX: number;
  readonly offsetY: number;
}

/** Reads the open document over the engine's channels. The engine's notices tell which layers have changed. */
export class DocumentReader {
  readonly #size: Size;
  readonly #canvas: NativeCanvasController;
  /** How often each layer's pixels have changed since it was opened. */
  readonly #versions = new Map<number, number>();
  #deletions = 0;
  /** Counts all changes to the document. */
  #changes = 0;
  /** The files that the layers were loaded from. They don't change while the canvas is open. */
  readonly #files = new Map<number, { readonly file: LayerFile; readonly version: number }>();
  /** Cached, since each one needs a picture of the whole layer. */
  readonly #thumbnails = new Map<number, Thumbnail>();
  readonly aiMarks = new AiMarks();
  #picked: { readonly changes: number; readonly picture: Promise<Pixels> } | undefined;

  constructor(size: Size, canvas: NativeCanvasController) {
    this.#size = size;
    this.#canvas = canvas;
  }

  /** Call this right after loading layers. */
  setFiles(layerIds: readonly number[], files: readonly LayerFile[]): void {
    for (const [i, id] of layerIds.entries()) {
      this.#files.set(id, { file: files[i]!, version: this.#versionOf(id) });
      if (files[i]!.isAiGenerated) this.aiMarks.add(id);
    }
  }

  hear(notice: EngineNotice): void {
    this.aiMarks.hear(notice);
    const { type, data } = notice;
    switch (type) {
      case 'layerImageReady':
      case 'layerCleared':
      case 'layerCreated':
      case 'strokeEnded':
        this.#versions.set(data.layerId, this.#versionOf(data.layerId) + 1);
        break;
      case 'layerDeleted':
        this.#deletions += 1;
        break;
      case 'undoRedoChanged':
        this.#changes += 1;
    }
  }

  #versionOf(layerId: number): number {
    return this.#versions.get(layerId) ?? 0;
  }

  async snapshot(): Promise<Snapshot> {
    const { layers, selectedLayerId = 0, background } = await this.#canvas.getLayerStackSnapshot();
    const { r = 1, g = 1, b = 1, isHidden = false } = background ?? {};
    return {
      layers: layers.toReversed().map((told): LayerEntry => {
        const { layerId, name, opacity, isLocked, isAlphaLocked, blendType } = told;
        const { imageOffsetX: left, imageOffsetY: offsetY, imageWidth: width, imageHeight: height } = told;
        const isAiGenerated = this.aiMarks.has(layerId);
        const look = { name, opacity, isLocked, isAlphaLocked, isHidden: told.isHidden, isAiGenerated };
        return {
          layer: { id: layerId, ...look, isClipped: told.clipMask, blend: blendType },
          bounds: width > 0 ? { left, top: this.#size.height - offsetY - height, width, height } : undefined,
          version: this.#versionOf(layerId),
        };
      }),
      activeId: selectedLayerId,
      background: { color: [r, g, b].map((part) => Math.round(part * 255)) as unknown as Rgb, isHidden },
    };
  }

  async workImage({ width, height }: Size): Promise<Uint8Array<ArrayBuffer>> {
    const image = await this.#canvas.getWorkImage(width, height);
    if (!image?.length) throw new Error('引擎未返回作品图');
    return new Uint8Array(image);
  }

  async save(known: ReadonlyMap<number, number>, folder: string, withPreview: boolean): Promise<Checkpoint> {
    const { snapshot, preview, images } = await this.#read(known, withPreview);
    const previewPath = preview && joinPath(folder, 'preview.png');
    const [saved] = await Promise.all([
      Promise.all(images.map(([layerId, image]) => writeLayer(layerId, image, folder))),
      previewPath && writePassingFile(previewPath, preview),
    ]);
    return { ...snapshot, saved, previewPath };
  }

  /**
   * Reads a consistent state. One layer may change meanwhile: then the state is that after the change. If several do,
   * the reading starts again, since pixels that move from one layer to another could be missing from both.
   */
  async #read(known: ReadonlyMap<number, number>, withPreview: boolean) {
    for (let attempt = 1; attempt <= maxAttempts; attempt += 1) {
      const snapshot = await this.snapshot();
      const [versions, deletions] = [new Map(this.#versions), this.#deletions];
      const changed = snapshot.layers.filter(({ layer, version }) => known.get(layer.id) !== version);
      const reads = Promise.all([
        Promise.resolve(withPreview ? this.#preview() : undefined),
        ...changed.map(
          async ({ layer }) => [layer.id, await this.#canvas.getImageOnLayer(layer.id)] as const,
        ),
      ] as const);
      const [result] = await Promise.allSettled([reads]);
      const others = [...this.#versions].filter(([id, version]) => versions.get(id) !== version);
      if (others.length > 1 || deletions !== this.#deletions) continue;
      if (result.status === 'rejected') throw result.reason;
      const [preview, ...images] = result.value;
      const missing = changed.find(({ bounds }, i) => bounds && !images[i]![1]);
      if (!missing) return { snapshot, preview, images };
      // Saving this would replace a painted layer with an empty one.
      if (attempt === maxAttempts) throw new Error(`引擎未返回图层画面 layerId=${missing.layer.id}`);
      await wait(attempt * retryDelayMs);
    }
    throw new HostError('STROKE_IN_PROGRESS', 'The layers change while they are read');
  }

  /** Without it, the app renders the preview from the stored layers. */
  #preview(): Promise<Uint8Array<ArrayBuffer> | undefined> {
    return this.workImage(fitWithin(this.#size, previewSide)).catch((error: unknown) => {
      AppLogger.error('[画布][DocumentReader] 引擎未返回预览', error);
      return undefined;
    });
  }

  thumbnail(layerId: number, side: number): Promise<Pixels> {
    const version = this.#versionOf(layerId);
    const known = this.#thumbnails.get(layerId);
    if (known?.version === version && known.side === side) return known.picture;
    const picture = this.#drawThumbnail(layerId, side);
    const thumbnail = { version, side, picture };
    this.#thumbnails.set(layerId, thumbnail);
    picture.catch(() => {
      if (this.#thumbnails.get(layerId) === thumbnail) this.#thumbnails.delete(layerId);
    });
    return picture;
  }

  async #drawThumbnail(layerId: number, side: number): Promise<Pixels> {
    const { width, height } = this.#size;
    const scale = side / Math.max(width, height);
    const canvas = new OffscreenCanvas(Math.round(width * scale) || 1, Math.round(height * scale) || 1);
    const context = canvas.getContext('2d', { willReadFrequently: true })!;
    const picture = await this.#pictureOf(layerId);
    if (picture) {
      const bitmap = await createImageBitmap(picture.image);
      const top = height - picture.offsetY - bitmap.height;
      context.imageSmoothingQuality = 'high';
      context.setTransform(scale, 0, 0, scale, 0, 0);
      context.drawImage(bitmap, picture.offsetX, top);
      bitmap.close();
    }
    return context.getImageData(0, 0, canvas.width, canvas.height);
  }

  /** Uses the layer's file if possible: the engine takes long to encode a layer, and most layers haven't changed. */
  async #pictureOf(layerId: number): Promise<LayerPicture | undefined> {
    const known = this.#files.get(layerId);
    if (known?.version === this.#versionOf(layerId)) {
      const { path, offsetX, offsetY } = known.file;
      if (!path) return undefined;
      const image = await readFile(path);
      if (image) return { image, offsetX, offsetY };
    }
    const found = await this.#canvas.getImageOnLayer(layerId);
    return found && { ...found, image: new Blob([new Uint8Array(found.image)]) };
  }

  /** The channels have no call for this, so it uses a picture of the whole drawing. */
  async look(viewport: Viewport, point: Point, reach: number): Promise<Pixels> {
    if (this.#picked?.changes !== this.#changes) {
      const picture = this.workImage(fitWithin(this.#size, pickedSide)).then(readPicture);
      this.#picked = { changes: this.#changes, picture };
    }
    const picture = await this.#picked!.picture;
    const scale = picture.width / this.#size.width;
    return lookAround(point, reach, picture, (x, y) => {
      const place = viewport.toDocument({ x, y });
      return [place.x * scale, place.y * scale];
    });
  }
}

/** An empty layer is written as one transparent pixel. */
async function writeLayer(
  layerId: number,
  image: LayerPixelReadout | undefined,
  folder: string,
): Promise<SavedLayer> {
  const imagePath = joinPath(folder, `layer_${layerId}.png`);
  const clear = { width: 1, height: 1, data: new Uint8ClampedArray(4) };
  await writePassingFile(imagePath, image ? new Uint8Array(image.image) : writePng(clear));
  const { offsetX = 0, offsetY = 0, width = 1, height = 1 } = image ?? {};
  return { layerId, imagePath, offsetX, offsetY, width, height };
}
