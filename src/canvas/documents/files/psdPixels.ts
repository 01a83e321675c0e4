import {
  getLayerImageData,
  getLayerMaskImageData,
  type BezierPath,
  type Layer,
  type PixelData,
} from 'ag-psd';
import { zlibSync } from 'fflate';
import { intersect, type Pixels, type Rect, type Size } from '../../../core/pixels/geometry.ts';
import { pngChunk, writePng } from '../../../core/pixels/png.ts';
import { wordsOf } from '../../../core/pixels/surface.ts';

/* Unpacks the pixels and masks of a PSD file's layers. */

export type Picture = Rect & Pixels;

/** How much of a layer shows, with one byte per pixel. */
export interface Mask extends Rect {
  readonly data: Uint8Array;
  /** The value everywhere else. */
  readonly outside: number;
}

export type Rgb = readonly [red: number, green: number, blue: number];

/** The colour of a layer that has no pixels, since it is filled with one colour. */
export function fillColorOf({ vectorFill, vectorStroke }: Layer): Rgb | undefined {
  if (vectorFill?.type !== 'color' || vectorStroke?.fillEnabled === false) return undefined;
  const { color } = vectorFill;
  return 'r' in color ? [color.r, color.g, color.b] : undefined;
}

export const hasPixels = ({ left = 0, right = 0, top = 0, bottom = 0 }: Layer): boolean =>
  right > left && bottom > top;

export function pixelsOf(layer: Layer, document: Rect): Picture | undefined {
  const { left = 0, top = 0 } = layer;
  const picture = getLayerImageData(layer);
  if (picture) return crop(picture, { left, top, width: picture.width, height: picture.height }, document);
  const color = fillColorOf(layer);
  return color && fill(document, color);
}

export function fill(area: Rect, [red, green, blue]: Rgb): Picture {
  const data = new Uint8ClampedArray(area.width * area.height * 4);
  new Uint32Array(data.buffer).fill(((255 << 24) | (blue << 16) | (green << 8) | red) >>> 0);
  return { ...area, data };
}

/** Crops a picture to the document and converts it to 8 bits. */
export function crop(picture: PixelData, place: Rect, document: Rect): Picture | undefined {
  const area = intersect(place, document);
  if (!area) return undefined;
  const data = new Uint8ClampedArray(area.width * area.height * 4);
  const toByte = byteOf(picture.data);
  for (let y = 0; y < area.height; y += 1) {
    const from = ((area.top - place.top + y) * place.width + area.left - place.left) * 4;
    const row = picture.data.subarray(from, from + area.width * 4);
    const to = y * area.width * 4;
    if (!toByte) data.set(row, to);
    else for (let i = 0; i < row.length; i += 1) data[to + i] = toByte(row[i]!, i % 4 === 3);
  }
  return { ...area, data };
}

/** Files with 32 bits per channel store linear light. */
function byteOf(data: PixelData['data']): ((value: number, isAlpha: boolean) => number) | undefined {
  if (data instanceof Uint16Array) return (value) => value / 257;
  if (!(data instanceof Float32Array)) return undefined;
  return (value, isAlpha) =>
    255 * (isAlpha ? value : value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055);
}

export function masksOf(layer: Layer, document: Rect): (() => Mask)[] {
  const { mask, vectorMask, vectorFill } = layer;
  const masks: (() => Mask)[] = [];
  if (mask && !mask.disabled) masks.push(() => paintedMask(layer));
  // The pixels of a shape are cut already, and include its outline.
  const isCut = vectorFill !== undefined && hasPixels(layer);
  if (vectorMask && !vectorMask.disable && !isCut) masks.push(() => shapeMask(layer, document));
  return masks;
}

/** Shows at least `1 - density` everywhere. */
const thin = (value: number, density = 1) => 255 - (255 - value) * density;

function paintedMask(layer: Layer): Mask {
  const { left = 0, top = 0, defaultColor = 0, userMaskDensity } = layer.mask!;
  const picture = getLayerMaskImageData(layer);
  const { width, height } = picture ?? { width: 0, height: 0 };
  const data = new Uint8Array(width * height);
  const toByte = picture && byteOf(picture.data);
  for (let i = 0; i < data.length; i += 1) {
    const value = picture!.data[i * 4]!;
    data[i] = thin(toByte ? toByte(value, true) : value, userMaskDensity);
  }
  return { left, top, width, height, data, outside: thin(defaultColor, userMaskDensity) };
}

/** What each path does with those before it. */
const pathOperations = {
  combine: 'source-over',
  subtract: 'destination-out',
  intersect: 'destination-in',
  exclude: 'xor',
} as const;

function shapeMask({ vectorMask, mask }: Layer, document: Rect): Mask {
  const { paths, invert, fillStartsWithAllPixels } = vectorMask!;
  const { width, height } = document;
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!;
  if (fillStartsWithAllPixels || paths.length === 0) context.fillRect(0, 0, width, height);
  let shape = new Path2D();
  for (const [i, path] of paths.entries()) {
    // Paths without an operation belong to the one before, such as the hole of a ring.
    if (path.operation) {
      shape = new Path2D();
      context.globalCompositeOperation = pathOperations[path.operation];
    }
    shape.addPath(curveOf(path));
    const next = paths[i + 1];
    if (!next || next.operation) context.fill(shape, path.fillRule === 'non-zero' ? 'nonzero' : 'evenodd');
  }
  if (invert) {
    context.globalCompositeOperation = 'xor';
    context.fillRect(0, 0, width, height);
  }
  const pixels = context.getImageData(0, 0, width, height).data;
  const data = new Uint8Array(width * height);
  for (let i = 0; i < data.length; i += 1) data[i] = thin(pixels[i * 4 + 3]!, mask?.vectorMaskDensity);
  return { ...document, data, outside: 0 };
}

function curveOf({ knots, open }: BezierPath): Path2D {
  const curve = new Path2D();
  // Three points each: the handle before, the knot itself, and the handle after it.
  const points = knots.map((knot) => knot.points as [number, number, number, number, number, number]);
  const [start] = points;
  if (start && !open) points.push(start);
  for (const [i, [handleX, handleY, x, y]] of points.entries()) {
    const last = points[i - 1];
    if (last) curve.bezierCurveTo(last[4], last[5], handleX, handleY, x, y);
    else curve.moveTo(x, y);
  }
  return curve;
}

/** Whether the picture fills the document without any transparency. */
export function isOpaque({ width, height, data }: Picture, document: Size): boolean {
  if (width < document.width || height < document.height) return false;
  for (let i = 3; i < data.length; i += 4) if (data[i] !== 255) return false;
  return true;
}

export function applyMask(picture: Picture, { left, top, width, height, data, outside }: Mask): void {
  for (let y = 0; y < picture.height; y += 1) {
    const row = picture.top + y - top;
    for (let x = 0; x < picture.width; x += 1) {
      const column = picture.left + x - left;
      const isInside = column >= 0 && row >= 0 && column < width && row < height;
      const strength = isInside ? data[row * width + column]! : outside;
      const i = (y * picture.width + x) * 4 + 3;
      picture.data[i] = (picture.data[i]! * strength) / 255;
    }
  }
}

/** Pixels that differ by less look the same, and a few don't matter. */
const smallestDifference = 12;
const smallestShare = 0.005;

/** The paint that several layers have together. */
export class Cover implements Mask {
  readonly left = 0;
  readonly top = 0;
  readonly width: number;
  readonly height: number;
  readonly data: Uint8Array;
  readonly outside = 0;

  constructor({ width, height }: Size) {
    this.width = width;
    this.height = height;
    this.data = new Uint8Array(width * height);
  }

  /** Says whether the picture is above the paint so far, and beside it. Both can be true. */
  add(picture: Picture, opacity: number): { isAbove: boolean; isBeside: boolean } {
    let [above, beside] = [0, 0];
    const { left, top, width, height, data } = picture;
    for (let y = 0; y < height; y += 1) {
      for (let x = 0; x < width; x += 1) {
        const alpha = data[(y * width + x) * 4 + 3]!;
        const at = (top + y) * this.width + left + x;
        const under = this.data[at]!;
        if (alpha * under > smallestDifference * 255) above += 1;
        if (alpha * (255 - under) > smallestDifference * 255) beside += 1;
        this.data[at] = Math.round(under + ((255 - under) * alpha * opacity) / 255);
      }
    }
    const few = this.data.length * smallestShare;
    return { isAbove: above > few, isBeside: beside > few };
  }
}

/** Converts colours to sRGB. The browser does this for a PNG file with the profile, so alpha has to wait. */
export async function convertColors(picture: Picture, profile: Uint8Array): Promise<void> {
  const { width, height, data } = picture;
  const opaque = data.slice();
  for (let i = 3; i < opaque.length; i += 4) opaque[i] = 255;
  const png = writePng({ width, height, data: opaque });
  const packed = zlibSync(profile);
  const content = new Uint8Array(packed.length + 3);
  content[0] = 'p'.charCodeAt(0);
  content.set(packed, 3);
  const headerEnd = 33;
  const file = new Blob([png.subarray(0, headerEnd), pngChunk('iCCP', content), png.subarray(headerEnd)]);
  const bitmap = await createImageBitmap(file);
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!;
  context.drawImage(bitmap, 0, 0);
  bitmap.close();
  const converted = wordsOf(context.getImageData(0, 0, width, height));
  const words = wordsOf(picture);
  for (let i = 0; i < words.length; i += 1) {
    words[i] = ((words[i]! & 0xff000000) | (converted[i]! & 0xffffff)) >>> 0;
  }
}

/** False for sRGB, which most files have. */
export async function changesColors(profile: Uint8Array): Promise<boolean> {
  const data = Uint8ClampedArray.of(200, 50, 50, 255, 50, 200, 50, 255, 50, 50, 200, 255, 99, 99, 99, 255);
  const picture = { left: 0, top: 0, width: 4, height: 1, data: data.slice() };
  await convertColors(picture, profile);
  return picture.data.some((value, i) => Math.abs(value - data[i]!) > 2);
}
