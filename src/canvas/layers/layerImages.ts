import { fileName, isPlainName, readBytes, readFile, resolveStoredPath } from '../../core/files.ts';
import { isEqual } from '../../core/isEqual.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { pngSignature } from '../../core/pixels/isPng.ts';
import { isIntactPng, pngChunk } from '../../core/pixels/png.ts';
import type { LayerInfo } from './layerRecord.ts';

/* Each layer's picture is a PNG file. A new picture never overwrites the file that the stored layer uses. */

/** Checks an id before it becomes part of a path, since ids also come from links and imported files. */
export function safeSegment(id: string): string {
  if (!isPlainName(id)) throw new RangeError('canvasId 不是安全路径段');
  return id;
}

/** The folder's path as it is stored. */
export const imageFolderOf = (canvasId: string) => `canvas_images/${safeSegment(canvasId)}`;

export const checkpointFolderOf = (canvasId: string) => `${imageFolderOf(canvasId)}/checkpoints`;

/**
 * The path for a layer's next picture, as it is stored. Each layer has two slots, and this is the one that its record
 * doesn't use. So the old picture stays until the record changes.
 */
export function checkpointSlotPath(canvasId: string, layerId: string, currentPath = ''): string {
  const slot = currentPath.endsWith(`/layer_${layerId}_a.png`) ? 'b' : 'a';
  return `${checkpointFolderOf(canvasId)}/layer_${safeSegment(layerId)}_${slot}.png`;
}

/** The layer that a picture at such a path belongs to. */
export const layerIdOf = (path: string) => /^layer_(.+)_[ab]\.png$/.exec(fileName(path))?.[1];

export interface LayerPng extends Size {
  /** Absolute. */
  readonly path: string;
}

const ending = [0, 0, 0, 0, 73, 69, 78, 68];

/** Resolves to undefined for a missing or truncated file. Reads only the first and the last bytes. */
export async function validateLayerPng(path: string): Promise<LayerPng | undefined> {
  const file = await readFile(path);
  if (!file || file.size <= 32) return undefined;
  const [head, tail] = await Promise.all(
    [file.slice(0, 24), file.slice(-12, -4)].map(async (part) => new DataView(await part.arrayBuffer())),
  );
  const begins = (view: DataView, bytes: readonly number[]) =>
    bytes.every((byte, i) => view.getUint8(i) === byte);
  if (!begins(head!, pngSignature) || !begins(tail!, ending)) return undefined;
  const width = head!.getUint32(16);
  const height = head!.getUint32(20);
  return width > 0 && height > 0 ? { path, width, height } : undefined;
}

/** Compares the sizes and the last bytes, which contain a checksum of all pixels. */
export async function haveSamePixels(path: string, other: string): Promise<boolean> {
  const [one, two] = await Promise.all([path, other].map(readFile));
  if (!one || one.size !== two?.size) return false;
  const [end, otherEnd] = await Promise.all([one, two].map((file) => file.slice(-20).arrayBuffer()));
  return isEqual(end, otherEnd);
}

/** Resolves to undefined if the layer has no picture, or a broken one. */
export async function findLayerPng({ imagePath }: LayerInfo): Promise<LayerPng | undefined> {
  return imagePath ? validateLayerPng(resolveStoredPath(imagePath)) : undefined;
}

/** Reads the whole file, and resolves to whether all its bytes are as they were written. */
export async function isLayerPngIntact(path: string): Promise<boolean> {
  return isIntactPng((await readBytes(path)) ?? new Uint8Array());
}

/** A picture's position in the document: from the left to its left edge, and from the bottom to its lower edge. */
export interface ImageOffset {
  readonly offsetX: number;
  readonly offsetY: number;
}

/** PNG readers ignore this chunk. It comes right after the header, which always has the same length. */
const offsetChunk = { name: 'plAc', at: 33, size: 20 };

/** Adds the position to a PNG file, so that a repair finds it even if the layer's record is lost. */
export function withOffset(png: Blob, { offsetX, offsetY }: ImageOffset): Blob {
  const offset = new DataView(new ArrayBuffer(8));
  offset.setInt32(0, offsetX);
  offset.setInt32(4, offsetY);
  const chunk = pngChunk(offsetChunk.name, new Uint8Array(offset.buffer));
  return new Blob([png.slice(0, offsetChunk.at), chunk, png.slice(offsetChunk.at)]);
}

/** Undefined for files of older versions. */
export async function readOffset(file: Blob): Promise<ImageOffset | undefined> {
  const { at, size, name } = offsetChunk;
  const chunk = await file.slice(at, at + size).arrayBuffer();
  if (chunk.byteLength < size || new TextDecoder().decode(chunk.slice(4, 8)) !== name) return undefined;
  const view = new DataView(chunk);
  return { offsetX: view.getInt32(8), offsetY: view.getInt32(12) };
}

const filesOf = (canvasId: string) => `canvas files ${canvasId}`;

/** Locks a canvas's pictures for writing, across all tabs. */
export function changeFiles<T>(canvasId: string, work: () => Promise<T>): Promise<T> {
  return navigator.locks.request(filesOf(canvasId), work) as Promise<T>;
}

/** Locks a canvas's pictures for reading, so that they match the records read with them. */
export function readFiles<T>(canvasId: string, work: () => Promise<T>): Promise<T> {
  return navigator.locks.request(filesOf(canvasId), { mode: 'shared' }, work) as Promise<T>;
}
