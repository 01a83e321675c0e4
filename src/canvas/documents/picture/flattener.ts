/*
 * Draws each layer's file onto a surface as large as the document, composes these surfaces at full
 * size, and only then scales and encodes the result. A hidden background is replaced by white
 * paper, for PNG as well as JPEG. The function at the end of the chain answers one task with the
 * bytes of one picture.
 */
import { readBytes } from '../../../core/files.ts';
import { answerTask } from '../../../core/task.ts';
import { blendPixels } from '../../../core/pixels/blend.ts';
import { Compositor } from '../../../core/pixels/compositor.ts';
import { fitWithin } from '../../../core/pixels/geometry.ts';
import { readPicture, writePng } from '../../../core/pixels/png.ts';
import { resizePixels } from '../../../core/pixels/resize.ts';
import type { Background, Layer } from '../../../core/pixels/stack.ts';
import { Surface } from '../../../core/pixels/surface.ts';

/* A worker that flattens stored canvases. It blends layers as the drawing engine does, so the result looks the same. */

export interface FlatteningLayer extends Omit<Layer, 'surface'> {
  /** Absolute. Undefined for an empty layer. */
  readonly path: string | undefined;
  /**
   * In pixels from the document's top left corner. Negative if the picture begins outside it.
   */
  readonly left: number;
  readonly top: number;
}

export interface Flattening {
  readonly width: number;
  readonly height: number;
  readonly background: Background;
  /** Bottom first. */
  readonly layers: readonly FlatteningLayer[];
  /** Limits the longer side of the picture. */
  readonly longestEdge: number | undefined;
  readonly type: 'png' | 'jpeg';
}

async function flatten(task: Flattening): Promise<Uint8Array<ArrayBuffer>> {
  const { width, height, background, longestEdge = Infinity, type } = task;
  const layers: Layer[] = [];
  for (const { path, left, top, ...look } of task.layers) {
    // Hidden and missing layers get an empty surface too, so that a clipped layer keeps its
    // neighbour below. All surfaces stay in memory until they are composed, so the need grows with
    // the number of layers.
    const surface = new Surface(width, height);
    // Hidden layers aren't read or decoded, since they add nothing to the picture.
    const file = path && !look.isHidden ? await readBytes(path) : undefined;
    if (file) surface.place(await readPicture(file), left, top);
    layers.push({ ...look, surface });
  }
  const compositor = new Compositor(width, height);
  let { picture } = compositor;
  compositor.compose({ background, layers }, 0, picture.whole);
  if (background.isHidden) {
    const paper = new Surface(width, height);
    // Opaque white, whatever the order of the bytes in a word.
    paper.words.fill(0xffffffff);
    blendPixels(paper, picture, paper.whole, { blend: 0, opacity: 1 });
    picture = paper;
  }
  // Scaling once at the end keeps the layers' edges and offsets on whole pixels while they are
  // blended.
  const size = fitWithin(task, longestEdge);
  const pixels = resizePixels(picture, size.width, size.height, 'lanczos');
  if (type === 'png') return writePng(pixels);
  const context = new OffscreenCanvas(pixels.width, pixels.height).getContext('2d')!;
  const data = pixels.data as Uint8ClampedArray<ArrayBuffer>;
  context.putImageData(new ImageData(data, pixels.width, pixels.height), 0, 0);
  const jpeg = await context.canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
  return new Uint8Array(await jpeg.arrayBuffer());
}

answerTask(flatten);
