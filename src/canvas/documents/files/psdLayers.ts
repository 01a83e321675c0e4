import {
  getCompositeImageData,
  initializeCanvas,
  readPsd,
  type BlendMode,
  type Color,
  type Layer,
  type Psd,
  type ReadOptions,
} from 'ag-psd';
import { asJsonMap } from '../../../core/json.ts';
import { layerBlends } from '../../../core/pixels/blend.ts';
import { intersect, type Rect, type Size } from '../../../core/pixels/geometry.ts';
import { Problem } from '../../../core/problem.ts';
import type { LayerInfo } from '../../layers/layerRecord.ts';
import {
  applyMask,
  Cover,
  crop,
  fade,
  hasPixels,
  masksOf,
  pixelsOf,
  type PlacedPixels,
  type PsdMask,
} from './psdPixels.ts';
import { canDraw, isSoftShape, shapeArea, withoutHardEdges } from './psdShapes.ts';

/* Turns the layers and groups of a PSD file into a plain list of layers. Unpacks one layer at a time. */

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

interface PsdLayer {
  readonly look: PsdLayerLook;
  /** Set if the "fill" fades the colours, unless a group gives the layer another mode. */
  readonly fill?: number | undefined;
  /** The part of the document that it may paint. Undefined for an empty layer. */
  readonly area: Rect | undefined;
  /** The part inside the document. Undefined for an empty layer. */
  readonly pixels: () => PlacedPixels | undefined;
}

const blendCodes: Readonly<Partial<Record<BlendMode, number>>> = {
  'pass through': layerBlends.normal,
  normal: layerBlends.normal,
  multiply: layerBlends.multiply,
  screen: layerBlends.screen,
  overlay: layerBlends.overlay,
  darken: layerBlends.darken,
  lighten: layerBlends.lighten,
  'color burn': layerBlends.colorBurn,
  'color dodge': layerBlends.colorDodge,
  'linear burn': layerBlends.linearBurn,
  'linear dodge': layerBlends.linearDodge,
  'hard light': layerBlends.hardLight,
  'soft light': layerBlends.softLight,
  saturation: layerBlends.saturation,
  hue: layerBlends.hue,
  luminosity: layerBlends.luminosity,
  color: layerBlends.color,
  difference: layerBlends.difference,
  exclusion: layerBlends.exclusion,
};

/** Maps modes that we lack to the most similar one. */
const similarBlendCodes: Readonly<Partial<Record<BlendMode, number>>> = {
  dissolve: layerBlends.normal,
  'darker color': layerBlends.darken,
  'lighter color': layerBlends.lighten,
  divide: layerBlends.colorDodge,
  'vivid light': layerBlends.hardLight,
  'linear light': layerBlends.hardLight,
  'pin light': layerBlends.hardLight,
  'hard mix': layerBlends.hardLight,
  subtract: layerBlends.difference,
};

/** In these modes, the "fill" of a layer fades its colours to black or white before they are blended. */
const fadedColors: Readonly<Record<number, number>> = {
  [layerBlends.colorBurn]: 255,
  [layerBlends.linearBurn]: 255,
  [layerBlends.colorDodge]: 0,
  [layerBlends.linearDodge]: 0,
  [layerBlends.difference]: 0,
};

const isLocked = ({ protected: locks }: Layer) => locks?.composite === true || locks?.all === true;

const blendCodeOf = ({ blendMode = 'normal' }: Layer) =>
  blendCodes[blendMode] ?? similarBlendCodes[blendMode] ?? layerBlends.normal;

interface PsdContent {
  readonly size: Size;
  /** Bottom first. Unpack them once each, in this order, since some are cut to those below. */
  readonly layers: readonly PsdLayer[];
  /** The number of visible layers and groups that look different here. Known once all layers are unpacked. */
  readonly effectCount: () => number;
  /** The file's colour profile (ICC). */
  readonly profile: Uint8Array | undefined;
  readonly isGrey: boolean;
  readonly isCmyk: boolean;
}

export function readPsdLayers(bytes: Uint8Array): PsdContent {
  const psd = parse(bytes);
  const document = { left: 0, top: 0, width: psd.width, height: psd.height };
  const tree = new LayerTree(document);
  const layers = tree.dissolve(psd.children ?? [], true);
  const isGrey = psd.colorMode === 1;
  // 2 has a palette of RGB colours.
  const hasUsableProfile = isGrey || psd.colorMode === 2 || psd.colorMode === 3;
  return {
    size: document,
    layers: layers.length > 0 ? layers : [flatLayer(psd, document)],
    effectCount: () => tree.effectCount,
    profile: hasUsableProfile && psd.bitsPerChannel !== 32 ? psd.imageResources?.iccProfile : undefined,
    isGrey,
    isCmyk: psd.colorMode === 4,
  };
}

const options: ReadOptions = {
  useRawData: true,
  skipThumbnail: true,
  skipLinkedFilesData: true,
  imageResourcesWhitelist: ['iccProfile'],
};

/** The library gives up the whole file if it can't read one text, gradient, style or adjustment. */
function parse(bytes: Uint8Array): Psd {
  try {
    return readPsd(bytes, options);
  } catch (error) {
    if (!replaceUnreadable(bytes)) throw error;
    return readPsd(bytes, options);
  }
}

const adjustmentKeys = 'brit levl curv expA vibA hue2 blnc blwh phfl mixr clrL post thrs grdm selc'.split(
  ' ',
);
const otherKeys = 'TySh GdFl vscg lfx2 lmfx'.split(' ');

/**
 * Turns unreadable adjustments into "invert", which has no settings, and the rest into limits for colour channels. Both
 * count as effects. Returns whether there were any.
 */
function replaceUnreadable(bytes: Uint8Array): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const text = new TextDecoder('latin1');
  let isChanged = false;
  let next = 0;
  for (let at = 0; at >= 0 && at + 12 < bytes.length; at = bytes.indexOf(0x38, next)) {
    next = at + 1;
    if (bytes[next] !== 0x42 || text.decode(bytes.subarray(at, at + 4)) !== '8BIM') continue;
    const key = text.decode(bytes.subarray(at + 4, at + 8));
    const isAdjustment = adjustmentKeys.includes(key);
    const end = at + 12 + view.getUint32(at + 8);
    if ((!isAdjustment && !otherKeys.includes(key)) || end > bytes.length) continue;
    next = end;
    if (isReadable(bytes.subarray(0, headerSize), bytes.subarray(at, end))) continue;
    bytes.set(new TextEncoder().encode(isAdjustment ? 'nvrt' : 'brst'), at + 4);
    isChanged = true;
  }
  return isChanged;
}

const headerSize = 26;

/** Reads a file with one layer, which has nothing but this part. */
function isReadable(header: Uint8Array, part: Uint8Array): boolean {
  const [sections, record, extra] = [headerSize + 8, headerSize + 18, headerSize + 64];
  const file = new Uint8Array(extra + part.length + (part.length % 2));
  const view = new DataView(file.buffer);
  file.set(header);
  // Large files have another version, and longer fields.
  view.setUint16(4, 1);
  view.setUint32(sections, file.length - sections - 4);
  view.setUint32(sections + 4, file.length - sections - 8);
  view.setUint16(sections + 8, 1);
  file.set(new TextEncoder().encode('8BIMnorm'), record + 18);
  view.setUint32(record + 30, file.length - record - 34);
  file.set(part, extra);
  try {
    readPsd(file, options);
    return true;
  } catch {
    return false;
  }
}

/** True for adjustment layers, gradients, patterns, layer styles such as shadows, and other things that we lack. */
function hasEffect(layer: Layer): boolean {
  const { adjustment, vectorFill, vectorMask, effects, mask, text, blendMode = 'normal' } = layer;
  const feather = mask?.userMaskFeather || mask?.vectorMaskFeather || 0;
  const styles: readonly unknown[] = effects && !effects.disabled ? Object.values(effects).flat() : [];
  return (
    adjustment !== undefined ||
    blendMode in similarBlendCodes ||
    layer.channelBlendingRestrictions !== undefined ||
    (Boolean(text?.text.trim()) && !hasPixels(layer)) ||
    (isSoftShape(layer) && hasPixels(layer)) ||
    (vectorFill !== undefined && !hasPixels(layer) && !canDraw(layer)) ||
    // This mask was rendered from others, which may have been feathered already.
    (mask?.fromVectorData === true && !vectorMask && feather > 0) ||
    styles.some((style) => asJsonMap(style)?.enabled === true)
  );
}

/** An artboard's background becomes its lowest layer. */
function backgroundOf({ name = '', artboard }: Layer): Layer[] {
  if (!artboard || artboard.backgroundType === transparentBackground) return [];
  const color = backgroundColors[artboard.backgroundType ?? 1] ?? artboard.color;
  return color ? [{ name, vectorFill: { type: 'color', color } }] : [];
}

const transparentBackground = 3;
const backgroundColors: Readonly<Record<number, Color>> = {
  1: { r: 255, g: 255, b: 255 },
  2: { r: 0, g: 0, b: 0 },
};

/**
 * Dissolves groups, since our canvases have none. Their layers take over what belongs to the group. Where that can't
 * look the same, the group counts as an effect.
 */
class LayerTree {
  effectCount = 0;
  readonly #document: Rect;

  constructor(document: Rect) {
    this.#document = document;
  }

  dissolve(layers: readonly Layer[], isShown: boolean): PsdLayer[] {
    const dissolved: PsdLayer[] = [];
    let base: Base | undefined;
    for (const [i, given] of layers.entries()) {
      const layer = withoutHardEdges(given);
      const isSeen = isShown && layer.hidden !== true;
      // Elsewhere, the outline of a shape covers what is clipped to it.
      const isBase = !layer.clipping && layers[i + 1]?.clipping === true;
      const isOutlineCovered = isBase && layer.vectorStroke?.strokeEnabled === true;
      if (isSeen && (hasEffect(layer) || isOutlineCovered)) this.effectCount += 1;
      // It has no pixels of its own.
      if (layer.adjustment) continue;
      const parts = layer.children
        ? this.#dissolveGroup(
            layer,
            this.dissolve([...backgroundOf(layer), ...layer.children], isSeen),
            isSeen,
          )
        : [this.#layerOf(layer)];
      if (layer.clipping && base) dissolved.push(...this.#clip(parts, base, isSeen));
      else {
        base = this.#baseOf(parts, layer.blendClippendElements);
        dissolved.push(...base.layers);
      }
    }
    return dissolved;
  }

  #layerOf(layer: Layer): PsdLayer {
    const { name, hidden = false, opacity = 1, fillOpacity = 1 } = layer;
    checkSize(layer);
    checkChannels(layer);
    const blendType = blendCodeOf(layer);
    const isFaded = fillOpacity < 1 && blendType in fadedColors;
    const plain: PsdLayer = {
      look: {
        name: name?.trim() || '图层',
        isHidden: hidden,
        isLocked: isLocked(layer),
        isAlphaLocked: layer.transparencyProtected === true,
        opacity: isFaded ? opacity : opacity * fillOpacity,
        blendType,
        clipMask: false,
      },
      fill: isFaded ? fillOpacity : undefined,
      area: hasPixels(layer) ? intersect(rectOf(layer), this.#document) : shapeArea(layer, this.#document),
      pixels: () => pixelsOf(layer, this.#document),
    };
    return masked(plain, masksOf(layer, this.#document));
  }

  #dissolveGroup(group: Layer, layers: readonly PsdLayer[], isSeen: boolean): PsdLayer[] {
    const { hidden = false, opacity = 1, fillOpacity = 1, blendMode = 'pass through' } = group;
    checkSize(group);
    const [strength, blendType] = [opacity * fillOpacity, blendCodeOf(group)];
    /** Its layers are blended with each other first, so the lowest one has nothing to blend with. */
    const isIsolated = blendMode !== 'pass through';
    const shown = layers.filter(({ look, area }) => area && !look.isHidden && !look.clipMask);
    const isCovering = strength === 1 && blendType === 0;
    const check = isSeen ? this.#checkOf(shown, isCovering, isIsolated) : undefined;
    const paintedCount = layers.filter(({ area }) => area).length;
    const masks = masksOf(group, this.#document).map((mask) => reused(mask, paintedCount));
    return layers.map((layer) => {
      const look = {
        ...layer.look,
        isHidden: layer.look.isHidden || hidden,
        isLocked: layer.look.isLocked || isLocked(group),
      };
      // A clipped layer gets the rest from the layer below.
      if (look.clipMask) return { ...layer, look };
      const takesMode = isIsolated && (look.blendType === 0 || layer === shown[0]);
      if (takesMode) look.blendType = blendType;
      look.opacity *= strength;
      const checked =
        check && shown.includes(layer) ? whenUnpacked(layer, (picture) => check(layer, picture)) : layer;
      return masked({ ...checked, look }, masks);
    });
  }

  /** Finds out whether the layers of a group look different when they are blended with the picture one by one. */
  #checkOf(layers: readonly PsdLayer[], isCovering: boolean, isIsolated: boolean) {
    const hasMode = ({ look }: PsdLayer) => isIsolated && look.blendType !== 0;
    if (layers.length < 2 || (isCovering && !layers.slice(1).some(hasMode))) return undefined;
    const cover = new Cover(this.#document);
    let isCounted = false;
    return (layer: PsdLayer, picture: PlacedPixels) => {
      const { isAbove, isBeside } = cover.add(picture, layer.look.opacity);
      const isDifferent = (isAbove && !isCovering) || (isBeside && layer !== layers[0] && hasMode(layer));
      if (isDifferent && !isCounted) this.effectCount += 1;
      isCounted ||= isDifferent;
    };
  }

  #clip(layers: readonly PsdLayer[], base: Base, isSeen: boolean): PsdLayer[] {
    const isOpaque = base.roots.every(({ look }) => look.opacity === 1);
    const isPlain = isOpaque && base.roots.every(({ look }) => look.blendType === 0);
    if (base.roots.length === 1 && (base.blendsClipped || isPlain)) {
      let inner = this.#baseOf([]);
      return layers.map((layer) => {
        const look = { ...layer.look, clipMask: true };
        // A clipped layer can't clip others, so these are cut.
        if (layer.look.clipMask) return cut({ ...layer, look }, inner);
        inner = this.#baseOf([layer]);
        return { ...inner.layers[0]!, look };
      });
    }
    const isSame = base.blendsClipped ? isPlain : isOpaque;
    if (isSeen && !base.isHidden && !isSame) this.effectCount += 1;
    return layers.map((layer) => (layer.look.clipMask ? layer : cut(layer, base)));
  }

  #baseOf(layers: readonly PsdLayer[], blendsClipped = true): Base {
    const roots = layers.filter(({ look }) => !look.clipMask);
    const shown = roots.filter(({ look }) => !look.isHidden);
    const covering = shown.length > 0 ? shown : roots;
    let cover: Cover | undefined;
    return {
      layers: layers.map((layer) =>
        covering.includes(layer)
          ? whenUnpacked(layer, (picture) => cover?.add(picture, layer.look.opacity))
          : layer,
      ),
      roots,
      blendsClipped,
      isHidden: shown.length === 0,
      cover: () => (cover ??= new Cover(this.#document)),
    };
  }
}

/** The base of clipped layers: a single layer, or all layers of a dissolved group. */
interface Base {
  readonly layers: readonly PsdLayer[];
  /** Those that aren't clipped themselves. */
  readonly roots: readonly PsdLayer[];
  /** Whether the mode of the base applies to what is clipped to it, too. */
  readonly blendsClipped: boolean;
  readonly isHidden: boolean;
  /** Filled while the layers are unpacked. Call this before that. */
  readonly cover: () => PsdMask;
}

/** For layers that can't be clipped: they are cut to the paint of the base, and hidden with it. */
function cut(layer: PsdLayer, { roots, isHidden, cover }: Base): PsdLayer {
  const look = { ...layer.look, isHidden: layer.look.isHidden || isHidden };
  const mask = cover();
  return masked({ ...layer, look }, roots.length > 0 ? [() => mask] : []);
}

function whenUnpacked(layer: PsdLayer, work: (picture: PlacedPixels) => void): PsdLayer {
  const pixels = () => {
    const picture = layer.pixels();
    if (picture) work(picture);
    return picture;
  };
  return { ...layer, pixels };
}

/** Faded colours would show where nothing is below them, unless lower layers fill the document. */
export function withFill(layer: PsdLayer, isFilled: boolean): PsdLayer {
  const { look, fill } = layer;
  const end = fadedColors[look.blendType];
  if (fill === undefined) return layer;
  const isAbovePaint = isFilled || look.clipMask;
  if (end === undefined || !isAbovePaint)
    return { ...layer, look: { ...look, opacity: look.opacity * fill } };
  return whenUnpacked(layer, ({ data }) => fade(data, fill, end));
}

function masked(layer: PsdLayer, masks: readonly (() => PsdMask)[]): PsdLayer {
  return whenUnpacked(layer, (picture) => {
    for (const mask of masks) applyMask(picture, mask());
  });
}

/** Keeps a mask until it has been used this many times. */
function reused(make: () => PsdMask, useCount: number): () => PsdMask {
  let mask: PsdMask | undefined;
  let usesLeft = useCount;
  return () => {
    const made = mask ?? make();
    usesLeft -= 1;
    mask = usesLeft > 0 ? made : undefined;
    return made;
  };
}

/** Layers can reach far beyond the document, and are unpacked whole. */
const maxLayerPixels = 8192 ** 2;

const rectOf = ({ left = 0, right = 0, top = 0, bottom = 0 }: Layer | NonNullable<Layer['mask']>): Rect => ({
  left,
  top,
  width: right - left,
  height: bottom - top,
});

function checkSize({ name, mask = {}, ...layer }: Layer): void {
  for (const { width, height } of [layer, mask].map(rectOf)) {
    if (width * height <= maxLayerPixels) continue;
    throw new Problem(`图层“${name ?? ''}”过大（${width}x${height}），暂不支持导入`);
  }
}

/** The library takes additional channels for others, and unknown compression for none. */
function checkChannels(layer: Layer): void {
  if (!layer.rawData || !hasPixels(layer)) return;
  const { colorMode, bitsPerChannel } = layer.rawData;
  const colorCount = colorMode === 1 ? 1 : colorMode === 4 ? 4 : 3;
  const channels = layer.rawData.channels.filter(({ id }) => Number(id) < colorCount);
  layer.rawData.channels = channels;
  const ids = channels.map(({ id }) => Number(id));
  const isKnown = ids.every((id) => id >= -3);
  const isComplete = ids.filter((id) => id >= 0).length === colorCount;
  const isPacked = channels.every(({ id, compression, data }) => {
    const { width, height } = rectOf((id === -2 ? layer.mask : id === -3 ? layer.realMask : layer) ?? {});
    return compression !== 0 || !data || data.length >= (width * height * bitsPerChannel) / 8;
  });
  if (!isKnown || !isComplete || !isPacked) throw new Error('Unknown kind of channels');
}

/** Old files, and those of some other programs, have just one picture. */
function flatLayer(psd: Psd, document: Rect): PsdLayer {
  if (!isPictureWhole(psd)) throw new Error('The picture is not whole');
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
    area: document,
    pixels: () => {
      const picture = getCompositeImageData(psd);
      return picture && crop(picture, document, document);
    },
  };
}

/** The library fills up what is missing at the end of a file. */
function isPictureWhole(psd: Psd): boolean {
  const { width, height, channels = 3, bitsPerChannel = 8, rawCompositeData: data } = psd;
  if (!data || data.length < 2) return false;
  const view = new DataView(data.buffer, data.byteOffset, data.length);
  const rows = height * channels;
  const isPacked = view.getUint16(0) === 1;
  if (!isPacked) return data.length >= 2 + rows * Math.ceil((width * bitsPerChannel) / 8);
  // The length of each row comes first, with four bytes in large files.
  const isLarge = psd.rawCompositeDataInfo?.large === true;
  let end = 2 + rows * (isLarge ? 4 : 2);
  if (end > data.length) return false;
  const lengths = end;
  for (let at = 2; at < lengths; at += isLarge ? 4 : 2)
    end += isLarge ? view.getUint32(at) : view.getUint16(at);
  return end <= data.length;
}
