import {
  getCompositeImageData,
  getLayerImageData,
  getLayerMaskImageData,
  initializeCanvas,
  readPsd,
  type BlendMode,
  type Layer,
  type LayerMaskData,
  type PixelData,
  type Psd,
} from 'ag-psd';
import { asJsonMap } from '../../../core/json.ts';
import { intersect, type Pixels, type Rect, type Size } from '../../../core/pixels/geometry.ts';
import type { LayerInfo } from '../../layers/layerRecord.ts';

/* Reads the layers of a PSD file, and unpacks the pixels of one layer at a time. */

const noCanvas = () => {
  throw new Error('Pixels stay arrays: a canvas would change thin paint');
};
initializeCanvas(noCanvas, (width, height) => {
  const data = new Uint8ClampedArray(width * height * 4);
  return { width, height, data, colorSpace: 'srgb' } as ImageData;
});

export type PsdLayerLook = Pick<
  LayerInfo,
  'name' | 'isHidden' | 'isLocked' | 'isAlphaLocked' | 'opacity' | 'blendType' | 'clipMask'
>;

export interface PsdLayer {
  readonly look: PsdLayerLook;
  /** The part inside the document. Undefined for an empty layer. */
  readonly pixels: () => (Rect & Pixels) | undefined;
}

/** Unsupported modes become the most similar one. */
const blendCodes: Readonly<Partial<Record<BlendMode, number>>> = {
  'pass through': 0,
  normal: 0,
  dissolve: 0,
  multiply: 1,
  screen: 2,
  overlay: 3,
  darken: 4,
  'darker color': 4,
  lighten: 5,
  'lighter color': 5,
  'color burn': 6,
  'color dodge': 7,
  divide: 7,
  'linear burn': 8,
  'linear dodge': 9,
  'hard light': 10,
  'vivid light': 10,
  'linear light': 10,
  'pin light': 10,
  'hard mix': 10,
  'soft light': 11,
  saturation: 12,
  hue: 13,
  luminosity: 14,
  color: 15,
  difference: 16,
  subtract: 16,
  exclusion: 17,
};

/** Bottom first. Groups are dissolved: their layers take over opacity, masks and locks. */
export function readPsdLayers(bytes: Uint8Array): {
  readonly size: Size;
  readonly layers: readonly PsdLayer[];
  /** The number of visible layers that look different here, since effects aren't imported. */
  readonly effectCount: number;
} {
  const options = { useRawData: true, skipThumbnail: true, skipLinkedFilesData: true } as const;
  const psd = readPsd(bytes, { ...options, imageResourcesWhitelist: [] });
  const document = { left: 0, top: 0, width: psd.width, height: psd.height };
  const layers = layersIn(psd.children ?? [], document, plainGroup);
  return {
    size: document,
    layers: layers.length > 0 ? layers : [flatLayer(psd, document)],
    effectCount: countEffects(psd.children ?? []),
  };
}

function countEffects(layers: readonly Layer[]): number {
  const shown = layers.filter(({ hidden }) => !hidden);
  return (
    shown.reduce((count, { children = [] }) => count + countEffects(children), 0) +
    shown.filter(hasEffect).length
  );
}

/** True for adjustment layers, gradients, patterns, and layer styles such as shadows. */
function hasEffect({ adjustment, vectorFill, effects, left = 0, right = 0 }: Layer): boolean {
  const isUnpaintedFill = vectorFill !== undefined && vectorFill.type !== 'color' && right <= left;
  const styles: readonly unknown[] = effects && !effects.disabled ? Object.values(effects).flat() : [];
  return (
    adjustment !== undefined || isUnpaintedFill || styles.some((style) => asJsonMap(style)?.enabled === true)
  );
}

interface Group {
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly opacity: number;
  readonly masked: readonly Layer[];
}

const plainGroup: Group = { isHidden: false, isLocked: false, opacity: 1, masked: [] };

function layersIn(layers: readonly Layer[], document: Rect, group: Group): PsdLayer[] {
  return layers.flatMap((layer) => {
    const { mask, opacity = 1, fillOpacity = 1, children } = layer;
    const inner: Group = {
      isHidden: group.isHidden || layer.hidden === true,
      isLocked: group.isLocked || layer.protected?.composite === true,
      opacity: group.opacity * opacity * fillOpacity,
      masked: mask && !mask.disabled ? [...group.masked, layer] : group.masked,
    };
    if (children) return layersIn(children, document, inner);
    // An adjustment layer has no pixels of its own.
    if (layer.adjustment) return [];
    const { masked, ...look } = inner;
    return {
      look: {
        ...look,
        name: layer.name?.trim() || '图层',
        isAlphaLocked: layer.transparencyProtected === true,
        blendType: blendCodes[layer.blendMode ?? 'normal'] ?? 0,
        clipMask: layer.clipping === true,
      },
      pixels: () => pixelsOf(layer, document, masked),
    };
  });
}

function flatLayer(psd: Psd, document: Rect): PsdLayer {
  return {
    look: {
      name: '背景',
      isHidden: false,
      isLocked: false,
      isAlphaLocked: false,
      opacity: 1,
      blendType: 0,
      clipMask: false,
    },
    pixels: () => {
      const picture = getCompositeImageData(psd);
      return picture && crop(picture, document, document);
    },
  };
}

function pixelsOf(layer: Layer, document: Rect, masked: readonly Layer[]): (Rect & Pixels) | undefined {
  const { left = 0, top = 0, vectorFill } = layer;
  const picture = getLayerImageData(layer);
  let shown: (Rect & Pixels) | undefined;
  if (picture) {
    shown = crop(picture, { left, top, width: picture.width, height: picture.height }, document);
  } else if (vectorFill?.type === 'color' && 'r' in vectorFill.color) {
    const { r, g, b } = vectorFill.color;
    const data = new Uint8ClampedArray(document.width * document.height * 4);
    new Uint32Array(data.buffer).fill(((255 << 24) | (b << 16) | (g << 8) | r) >>> 0);
    shown = { ...document, data };
  }
  if (shown) for (const masking of masked) applyMask(shown, masking.mask!, getLayerMaskImageData(masking));
  return shown;
}

/** Crops a picture to the document and converts it to 8 bits. */
function crop(picture: PixelData, place: Rect, document: Rect): (Rect & Pixels) | undefined {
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

function applyMask(shown: Rect & Pixels, mask: LayerMaskData, picture: PixelData | undefined): void {
  const { left = 0, top = 0, defaultColor = 0 } = mask;
  const toByte = picture && byteOf(picture.data);
  for (let y = 0; y < shown.height; y += 1) {
    for (let x = 0; x < shown.width; x += 1) {
      const [column, row] = [shown.left + x - left, shown.top + y - top];
      const isInside = picture && column >= 0 && row >= 0 && column < picture.width && row < picture.height;
      const value = isInside ? picture.data[(row * picture.width + column) * 4]! : defaultColor;
      const strength = isInside && toByte ? toByte(value, true) : value;
      const i = (y * shown.width + x) * 4 + 3;
      shown.data[i] = (shown.data[i]! * strength) / 255;
    }
  }
}
