import { placeholderName } from '../../core/drawing/layerNames.ts';
import { maxNameLength } from '../../core/canvasRecords.ts';
import { formatDateTime, parseDateTime } from '../../core/format.ts';
import type { Argb } from '../../core/color.ts';
import type { JsonMap } from '../../core/json.ts';
import { clamp, type Size } from '../../core/pixels/geometry.ts';

/** A layer as it is stored. Its id is permanent and names its files. The engine's id, `tempId`, lasts one session. */
export interface LayerInfo {
  readonly id: string;
  readonly name: string;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly opacity: number;
  readonly isAlphaLocked: boolean;
  /** A code from `layerBlendModes`. */
  readonly blendType: number;
  readonly clipMask: boolean;
  readonly createdAt: Date;
  readonly isBackground: boolean;
  /** Used only by the background. */
  readonly backgroundColor: Argb;
  readonly isAiGenerated: boolean;
  readonly tempId?: number | undefined;
  /** Relative to the documents folder, or absolute. Without it, the layer is empty. */
  readonly imagePath?: string | undefined;
  /** The picture's position: from the left to its left edge, and from the bottom to its lower edge. */
  readonly offsetX?: number | undefined;
  readonly offsetY?: number | undefined;
  readonly imageWidth?: number | undefined;
  readonly imageHeight?: number | undefined;
  readonly documentWidth?: number | undefined;
  readonly documentHeight?: number | undefined;
  /** The original picture that was inserted, in full resolution. */
  readonly smartSourcePath?: string | undefined;
  readonly smartSourceWidth?: number | undefined;
  readonly smartSourceHeight?: number | undefined;
  /** False once the layer has been changed and no longer matches that picture. */
  readonly smartSourceLive: boolean;
}

const white: Argb = 0xffffffff;

export const LayerInfo = {
  createBackground: (): LayerInfo => ({
    ...plain,
    id: 'background',
    name: '背景图层',
    createdAt: new Date(),
    isBackground: true,
    backgroundColor: white,
  }),

  /** An empty layer. The index counts from 0. */
  createDefault: (index: number): LayerInfo => ({
    ...plain,
    id: newLayerId(index),
    name: `图层 ${index + 1}`,
    createdAt: new Date(),
  }),

  /** Damaged fields get their defaults, so that the layer isn't lost. */
  fromJson(map: JsonMap): LayerInfo {
    const take = <T>(read: (value: unknown) => T | undefined, ...keys: readonly string[]): T | undefined => {
      const value = keys.map((key) => map[key]).find((found) => found !== undefined && found !== null);
      return value === undefined ? undefined : read(value);
    };
    const isVisible = take(flag, 'isVisible', 'visible') ?? true;
    const isBackground = take(flag, 'isBackground', 'is_background') ?? false;
    const smartSourcePath = take(text, 'smartSourcePath');
    return {
      id: take(name, 'id', '_id') ?? '',
      name: take(name, 'name', 'title')?.slice(0, maxNameLength) ?? '未命名图层',
      isHidden: take(flag, 'isHidden') ?? !isVisible,
      isLocked: take(flag, 'isLocked', 'locked') ?? false,
      opacity: take(share, 'opacity') ?? 1,
      isAlphaLocked: take(flag, 'isAlphaLocked') ?? false,
      blendType: take(whole, 'blendType') ?? 0,
      clipMask: take(flag, 'clipMask') ?? false,
      createdAt: take(parseDateTime, 'createdAt', 'created_at', 'createTime') ?? new Date(),
      isBackground,
      backgroundColor: take(whole, 'backgroundColor', 'background_color') ?? (isBackground ? white : 0),
      isAiGenerated: take(flag, 'isAiGenerated') ?? false,
      tempId: take(whole, 'tempId'),
      imagePath: take(text, 'imagePath'),
      offsetX: take(whole, 'offsetX'),
      offsetY: take(whole, 'offsetY'),
      imageWidth: take(whole, 'imageWidth'),
      imageHeight: take(whole, 'imageHeight'),
      documentWidth: take(whole, 'documentWidth'),
      documentHeight: take(whole, 'documentHeight'),
      smartSourcePath,
      smartSourceWidth: take(whole, 'smartSourceWidth'),
      smartSourceHeight: take(whole, 'smartSourceHeight'),
      smartSourceLive: take(flag, 'smartSourceLive') ?? Boolean(smartSourcePath),
    };
  },

  toJson({ createdAt, ...layer }: LayerInfo): JsonMap {
    const fields = Object.entries({ ...layer, createdAt: formatDateTime(createdAt) });
    return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
  },

  withoutPixels: (layer: LayerInfo): LayerInfo => ({
    ...layer,
    imagePath: undefined,
    offsetX: 0,
    offsetY: 0,
    imageWidth: 0,
    imageHeight: 0,
  }),
};

const plain = {
  isHidden: false,
  isLocked: false,
  opacity: 1,
  isAlphaLocked: false,
  blendType: 0,
  clipMask: false,
  isBackground: false,
  backgroundColor: 0,
  isAiGenerated: false,
  smartSourceLive: false,
};

const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
const name = (value: unknown) => text(typeof value === 'number' ? String(value) : value);
const share = (value: unknown) => (Number.isFinite(value) ? clamp(value as number, 0, 1) : undefined);
const whole = (value: unknown) => (Number.isFinite(value) ? Math.trunc(value as number) : undefined);

/** The index counts from 0. */
export function newLayerId(index: number): string {
  const time = Math.trunc((performance.timeOrigin + performance.now()) * 1000);
  return `layer_${time}_${index + 1}_${Math.floor(Math.random() * 0xffffff).toString(16)}`;
}

/** Whether the layer should have a picture file. */
export function layerExpectsPixels({ imagePath, imageWidth = 0, imageHeight = 0 }: LayerInfo): boolean {
  return Boolean(imagePath) || (imageWidth > 0 && imageHeight > 0);
}

/** Rounds a size to whole pixels within the allowed range. */
export function documentSize({ width, height }: Size): Size {
  const side = (length: number) => clamp(Math.round(length) || 1, 1, 8192);
  return { width: side(width), height: side(height) };
}

/** Stored layers and the engine use the same codes. */
export const layerBlendModes: readonly { readonly code: number; readonly name: string }[] = [
  '正常',
  '正片叠底',
  '滤色',
  '叠加',
  '变暗',
  '变亮',
  '颜色加深',
  '颜色减淡',
  '线性加深',
  '线性减淡',
  '强光',
  '柔光',
  '饱和度',
  '色相',
  '明度',
  '颜色',
  '差值',
  '排除',
].map((label, code) => ({ code, name: label }));

/** Characters that were lost in transfer come back as question marks. */
function isGarbledLayerName(layerName: string): boolean {
  return /^[?\d \t]*\?[?\d \t]*$/.test(layerName.trim());
}

/** Picks the first readable name. Pass the preferred one first. */
export function bestLayerName(...names: readonly (string | undefined)[]): string {
  const readable = names
    .map((known = '') => known.trim())
    .filter((known) => known && !isGarbledLayerName(known));
  return readable.find((known) => known !== placeholderName) ?? placeholderName;
}
