import {
  getLayerImageData,
  getLayerMaskImageData,
  getLayerRealMaskImageData,
  type Layer,
  type LayerMaskData,
  type PixelData,
} from 'ag-psd';
import type { Rgb } from '../../../core/color.ts';
import { isEqual } from '../../../core/isEqual.ts';
import { clamp, intersect, type Pixels, type Rect, type Size } from '../../../core/pixels/geometry.ts';
import { drawShape, drawShapeMask, fillColorOf, fromLinear, outlineOf, shapeArea } from './psdShapes.ts';

/* Unpacks the pixels and masks of a PSD file's layers. */

export type PlacedPixels = Rect & Pixels;

/** How much of a layer shows, with one byte per pixel. */
export interface PsdMask extends Rect {
  readonly data: Uint8Array;
  /** The value everywhere else. */
  readonly outside: number;
}

export const hasPixels = ({ left = 0, right = 0, top = 0, bottom = 0 }: Layer): boolean =>
  right > left && bottom > top;

export function pixelsOf(layer: Layer, document: Rect): PlacedPixels | undefined {
  const { left = 0, top = 0 } = layer;
  const picture = getLayerImageData(layer);
  if (picture) return crop(picture, { left, top, width: picture.width, height: picture.height }, document);
  const area = shapeArea(layer, document);
  if (!area) return undefined;
  return outlineOf(layer) ? { ...area, data: drawShape(layer, area) } : fill(area, fillColorOf(layer)!);
}

function fill(area: Rect, [red, green, blue]: Rgb): PlacedPixels {
  const data = new Uint8ClampedArray(area.width * area.height * 4);
  new Uint32Array(data.buffer).fill(((255 << 24) | (blue << 16) | (green << 8) | red) >>> 0);
  return { ...area, data };
}

/** Crops a picture to the document and converts it to 8 bits. */
export function crop(picture: PixelData, place: Rect, document: Rect): PlacedPixels | undefined {
  const area = intersect(place, document);
  if (!area) return undefined;
  if (picture.data instanceof Uint8ClampedArray && isEqual(area, place))
    return { ...area, data: picture.data };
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

/** Moves colours towards black (0) or white (255). */
export function fade(data: Uint8ClampedArray, strength: number, end: number): void {
  for (let i = 0; i < data.length; i += 1) if (i % 4 !== 3) data[i] = end + (data[i]! - end) * strength;
}

function byteOf(data: PixelData['data']): ((value: number, isAlpha: boolean) => number) | undefined {
  if (data instanceof Uint16Array) return (value) => value / 257;
  if (!(data instanceof Float32Array)) return undefined;
  return (value, isAlpha) => 255 * (isAlpha ? value : fromLinear(value));
}

const realMaskChannel: number = -3;

export function masksOf(layer: Layer, document: Rect): (() => PsdMask)[] {
  const { mask, vectorMask, vectorFill, artboard } = layer;
  const masks: (() => PsdMask)[] = [];
  // Beside a vector mask, `mask` can be a picture of both. It also has the settings of both, even if it is empty.
  const isOfBoth = vectorMask !== undefined && mask?.fromVectorData === true;
  const hasReal = layer.rawData?.channels.some(({ id }) => id === realMaskChannel) === true;
  const painted = !isOfBoth ? mask : hasReal ? layer.realMask : undefined;
  if (painted && !painted.disabled && (isOfBoth || hasPixels(painted) || !vectorMask)) {
    const picture = () => (isOfBoth ? getLayerRealMaskImageData(layer) : getLayerMaskImageData(layer));
    const { userMaskDensity, userMaskFeather } = mask!;
    masks.push(() => adjust(paintedMask(painted, picture()), document, userMaskDensity, userMaskFeather));
  }
  // The pixels of a shape are cut already, and include its outline.
  const isCut = vectorFill !== undefined && (hasPixels(layer) || outlineOf(layer) !== undefined);
  if (vectorMask && !vectorMask.disable && !isCut) {
    const area = (!hasPixels(layer) && shapeArea(layer, document)) || document;
    const shapeMask = () => ({ ...area, data: drawShapeMask(layer, area), outside: 0 });
    const { vectorMaskDensity, vectorMaskFeather } = mask ?? {};
    masks.push(() => adjust(shapeMask(), document, vectorMaskDensity, vectorMaskFeather));
  }
  if (artboard) masks.push(() => boardMask(artboard, document));
  return masks;
}

/** An artboard cuts off what reaches beyond it. */
function boardMask({ rect }: NonNullable<Layer['artboard']>, document: Rect): PsdMask {
  const [left, top] = [Math.round(rect.left), Math.round(rect.top)];
  const [width, height] = [Math.round(rect.right) - left, Math.round(rect.bottom) - top];
  const area = intersect({ left, top, width, height }, document) ?? { left, top, width: 0, height: 0 };
  return { ...area, data: new Uint8Array(area.width * area.height).fill(255), outside: 0 };
}

/** A mask of half the density shows at least half of the layer everywhere. A feather blurs its edges. */
function adjust(mask: PsdMask, document: Rect, density = 1, feather = 0): PsdMask {
  const soft = feather > 0 ? blur(mask, document, feather) : mask;
  if (density === 1) return soft;
  const thin = (value: number) => 255 - (255 - value) * density;
  return { ...soft, data: soft.data.map(thin), outside: thin(soft.outside) };
}

/** In pixels. The time that a blur takes grows with it, and a damaged file can name any width. */
const maxFeather = 1000;

/** Three moving averages come close to a Gaussian blur, however wide it is. */
function blur(mask: PsdMask, document: Rect, feather: number): PsdMask {
  const deviation = Math.min(feather, maxFeather);
  const { width, height } = document;
  const data = new Uint8Array(width * height).fill(mask.outside);
  const area = intersect(mask, document);
  for (let y = area?.top ?? 0; area && y < area.top + area.height; y += 1) {
    const from = (y - mask.top) * mask.width + area.left - mask.left;
    data.set(mask.data.subarray(from, from + area.width), y * width + area.left);
  }
  const average = averageOver(deviation, Math.max(width, height));
  for (let pass = 0; pass < 3; pass += 1) {
    for (let y = 0; y < height; y += 1) average(data, y * width, 1, width);
    for (let x = 0; x < width; x += 1) average(data, x, width, height);
  }
  return { ...document, data, outside: mask.outside };
}

/** The result replaces each value of a row or column with the average around it. */
function averageOver(deviation: number, maxCount: number) {
  const variance = deviation ** 2 / 3;
  const reach = Math.floor((Math.sqrt(12 * variance + 1) - 1) / 2);
  const size = 2 * reach + 1;
  // How much the two values next to these count, so that the blur can have any width.
  const edge = (size * (variance - (reach * (reach + 1)) / 3)) / (2 * ((reach + 1) ** 2 - variance));
  // Made once, since there are thousands of rows and columns.
  const line = new Float32Array(maxCount + size + 1);
  return (data: Uint8Array, start: number, step: number, count: number): void => {
    for (let i = 0; i <= count + size; i += 1) {
      line[i] = data[start + clamp(i - reach - 1, 0, count - 1) * step]!;
    }
    let sum = 0;
    for (let i = 1; i <= size; i += 1) sum += line[i]!;
    for (let i = 0; i < count; i += 1) {
      const after = line[i + size + 1]!;
      data[start + i * step] = (sum + edge * (line[i]! + after)) / (size + 2 * edge) + 0.5;
      sum += after - line[i + 1]!;
    }
  };
}

function paintedMask(
  { left = 0, top = 0, defaultColor = 0 }: LayerMaskData,
  picture: PixelData | undefined,
): PsdMask {
  const { width, height } = picture ?? { width: 0, height: 0 };
  const data = new Uint8Array(width * height);
  const toByte = picture && byteOf(picture.data);
  for (let i = 0; i < data.length; i += 1) {
    const value = picture!.data[i * 4]!;
    data[i] = toByte ? toByte(value, true) : value;
  }
  return { left, top, width, height, data, outside: defaultColor };
}

/** Whether the picture fills the document without any transparency. */
export function isOpaque({ width, height, data }: PlacedPixels, document: Size): boolean {
  if (width < document.width || height < document.height) return false;
  for (let i = 3; i < data.length; i += 4) if (data[i] !== 255) return false;
  return true;
}

export function applyMask(picture: PlacedPixels, { left, top, width, height, data, outside }: PsdMask): void {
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

/** The combined paint of several layers. */
export class Cover implements PsdMask {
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
  add(picture: PlacedPixels, opacity: number): { isAbove: boolean; isBeside: boolean } {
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
