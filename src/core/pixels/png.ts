import { unzlibSync } from 'fflate';
import { checksum } from '../checksum.ts';
import type { Pixels, Size } from './geometry.ts';
import { isPngBytes, pngSignature } from './isPng.ts';
import { PixelPacker, unpackPixels } from './pack.ts';
import { wordsOf } from './surface.ts';

/*
 * Lossless PNG. The browser's encoder needs a canvas, which premultiplies colours and so loses precision where paint is
 * almost transparent.
 */
const samplesOf: Readonly<Record<number, number>> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 };

export function writePng(pixels: Pixels): Uint8Array<ArrayBuffer> {
  const writer = new PngWriter(pixels.width, pixels.height);
  writer.add(wordsOf(pixels));
  return writer.finish();
}

/** Bytes around the data of a chunk: length, name and checksum. */
const frame = 12;
const headerSize = 13;

/** Takes the rows in several parts, from the top. */
export class PngWriter {
  readonly #width: number;
  readonly #height: number;
  readonly #packer: PixelPacker;

  constructor(width: number, height: number) {
    this.#width = width;
    this.#height = height;
    this.#packer = new PixelPacker(width, height);
  }

  add(words: Uint32Array): void {
    this.#packer.add(words);
  }

  finish(): Uint8Array<ArrayBuffer> {
    const start = pngSignature.length + frame + headerSize;
    const png = this.#packer.finish(start + 8, 4 + frame);
    const view = new DataView(png.buffer);
    png.set(pngSignature);
    view.setUint32(pngSignature.length + 8, this.#width);
    view.setUint32(pngSignature.length + 12, this.#height);
    png.set([8, 6], pngSignature.length + 16);
    framePart(png, pngSignature.length, headerSize, 'IHDR');
    framePart(png, start, png.length - start - 2 * frame, 'IDAT');
    framePart(png, png.length - frame, 0, 'IEND');
    return png;
  }
}

function framePart(png: Uint8Array<ArrayBuffer>, start: number, length: number, name: string): void {
  const view = new DataView(png.buffer);
  const end = start + 8 + length;
  view.setUint32(start, length);
  for (let i = 0; i < 4; i += 1) png[start + 4 + i] = name.charCodeAt(i);
  view.setUint32(end, checksum(png.subarray(start + 4, end)));
}

export function pngChunk(name: string, content: Uint8Array): Uint8Array<ArrayBuffer> {
  const chunk = new Uint8Array(content.length + frame);
  chunk.set(content, 8);
  framePart(chunk, 0, content.length, name);
  return chunk;
}

export function joinBytes(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let end = 0;
  for (const part of parts) {
    whole.set(part, end);
    end += part.length;
  }
  return whole;
}

export function pngSize(png: Uint8Array): Size {
  const view = new DataView(png.buffer, png.byteOffset, png.byteLength);
  return { width: view.getUint32(16), height: view.getUint32(20) };
}

/** Whether every byte is as it was written: each chunk has a checksum. */
export function isIntactPng(png: Uint8Array): boolean {
  const view = new DataView(png.buffer, png.byteOffset, png.byteLength);
  if (!isPngBytes(png)) return false;
  for (let at = pngSignature.length; at + frame <= png.length;) {
    const end = at + 8 + view.getUint32(at);
    if (end + 4 > png.length || checksum(png.subarray(at + 4, end)) !== view.getUint32(end)) return false;
    at = end + 4;
    if (at === png.length) return true;
  }
  return false;
}

/** Undefined for rare kinds, which the browser has to read: interlaced, turned, or not 8 bits per channel. */
export function readPng(png: Uint8Array): Pixels | undefined {
  if (!isPngBytes(png)) return undefined;
  const view = new DataView(png.buffer, png.byteOffset, png.byteLength);
  const { width, height } = pngSize(png);
  const kind = png[25]!;
  const samples = samplesOf[kind];
  if (png[24] !== 8 || png[28] !== 0 || !samples || width * height > 8192 * 8192) return undefined;
  const parts: Uint8Array[] = [];
  let palette: Uint8Array = new Uint8Array();
  let clear: Uint8Array = new Uint8Array();
  for (let at = 8; at + 12 <= png.length;) {
    const length = view.getUint32(at);
    const type = String.fromCharCode(...png.subarray(at + 4, at + 8));
    const content = png.subarray(at + 8, at + 8 + length);
    if (type === 'IDAT') parts.push(content);
    else if (type === 'PLTE') palette = content;
    else if (type === 'tRNS') clear = content;
    else if (type === 'eXIf') return undefined;
    at += length + 12;
  }
  const own = kind === 6 && parts.length === 1 ? unpackPixels(parts[0]!, width, height) : undefined;
  if (own) return { width, height, data: new Uint8ClampedArray(own.buffer) };
  const packed = joinBytes(parts);
  const stride = width * samples;
  const rows = unzlibSync(packed, { out: new Uint8Array((stride + 1) * height) });
  if (rows.length < (stride + 1) * height) throw new Error('The picture is not whole');
  const bytes = unfilter(rows, height, stride, samples);
  if (kind === 6) return { width, height, data: new Uint8ClampedArray(bytes.buffer) };
  const data = new Uint8ClampedArray(width * height * 4);
  for (let i = 0, from = 0; i < data.length; i += 4, from += samples) {
    if (kind === 3) {
      const entry = bytes[from]!;
      data.set(palette.subarray(entry * 3, entry * 3 + 3), i);
      data[i + 3] = clear[entry] ?? 255;
    } else {
      const isGrey = samples < 3;
      data[i] = bytes[from]!;
      data[i + 1] = bytes[isGrey ? from : from + 1]!;
      data[i + 2] = bytes[isGrey ? from : from + 2]!;
      // One colour can be declared transparent. It is stored with two bytes per channel.
      const isClear =
        clear.length === samples * 2 &&
        clear.every((byte, k) => k % 2 === 0 || byte === bytes[from + (k >> 1)]);
      data[i + 3] = samples === 2 ? bytes[from + 1]! : isClear ? 0 : 255;
    }
  }
  return { width, height, data };
}

/** Each row is stored as differences, by one of five filters. */
function unfilter(
  rows: Uint8Array,
  height: number,
  stride: number,
  samples: number,
): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(stride * height);
  for (let y = 0; y < height; y += 1) {
    const from = y * (stride + 1) + 1;
    const to = y * stride;
    const filter = rows[from - 1]!;
    if (filter === 0 || (filter === 2 && y === 0)) bytes.set(rows.subarray(from, from + stride), to);
    else if (filter === 2) {
      // A shortcut for a common filter.
      for (let i = 0; i < stride; i += 1) bytes[to + i] = rows[from + i]! + bytes[to + i - stride]!;
    } else {
      for (let i = 0; i < stride; i += 1) {
        const left = i >= samples ? bytes[to + i - samples]! : 0;
        const above = y > 0 ? bytes[to + i - stride]! : 0;
        const corner = y > 0 && i >= samples ? bytes[to + i - stride - samples]! : 0;
        bytes[to + i] = rows[from + i]! + expectedByte(filter, left, above, corner);
      }
    }
  }
  return bytes;
}

function expectedByte(filter: number, left: number, above: number, corner: number): number {
  if (filter === 1) return left;
  if (filter === 3) return (left + above) >> 1;
  const guess = left + above - corner;
  const [a, b, c] = [Math.abs(guess - left), Math.abs(guess - above), Math.abs(guess - corner)];
  return a <= b && a <= c ? left : b <= c ? above : corner;
}

/** Reads any format that the browser supports; PNG without loss. */
export async function readPicture(bytes: Uint8Array<ArrayBuffer>): Promise<Pixels> {
  return readPng(bytes) ?? readByBrowser(bytes);
}

/** Good enough for imported pictures. Almost transparent pixels lose their colour. */
async function readByBrowser(bytes: Uint8Array<ArrayBuffer>): Promise<Pixels> {
  const bitmap = await createImageBitmap(new Blob([bytes]));
  const { width, height } = bitmap;
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  context.drawImage(bitmap, 0, 0);
  bitmap.close();
  return { width, height, data: context.getImageData(0, 0, width, height).data };
}
