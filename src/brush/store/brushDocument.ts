import { asJsonMap, textOrEmpty, type JsonMap } from '../../core/json.ts';
import { Problem } from '../../core/problem.ts';
import { readBytes } from '../../core/files.ts';
import { limitBrush, omitSettings, readBrush, type Brush } from '../model/brush.ts';
import { sizeOf, usablePicture } from '../model/images.ts';
import { brushKinds } from './builtIn/kinds.ts';
import { flattenBrush, isNestedBrush } from './nestedBrush.ts';

/*
 * Reads and writes ".qtm" files, by which people share brushes: JSON, plain or scrambled. They contain the original
 * pictures, since baked ones would be rotated and softened twice.
 */

interface NamedBrush {
  readonly title: string;
  readonly settings: Brush;
}

export interface BrushDocument {
  readonly isGroup: boolean;
  readonly brushes: readonly NamedBrush[];
}

const format = 'canvas_qtm';
const newestVersion = 2;
const scrambleKey = new TextEncoder().encode('zenvo-brush');
export const maxDocumentBytes = 64 * 1024 * 1024;
/** More would slow down the panel, and brushes can only be deleted one by one. */
const maxBrushes = 2000;
/**
 * The limit for all pictures of a file together. Even a small file can contain enough to block the import for hours.
 */
const maxPixels = 1024 ** 3;

export const documentExtension = '.qtm';

/** Writes one brush or, if `group` is given, a whole group. */
export async function writeBrushDocument(
  brushes: readonly NamedBrush[],
  group?: { readonly groupId: string; readonly title: string },
): Promise<Uint8Array<ArrayBuffer>> {
  const items = await Promise.all(
    brushes.map(async ({ title, settings }) => ({ displayName: title, brush: await withPictures(settings) })),
  );
  const { title: displayName, groupId } = group ?? {};
  const content = group
    ? { kind: 'group', displayName, groupId, brushes: items }
    : { kind: 'single', ...items[0] };
  const text = JSON.stringify({ format, version: 1, ...content }, undefined, 2);
  return scramble(new TextEncoder().encode(text));
}

/** Replaces paths by the pictures themselves, since they mean nothing on another device. */
async function withPictures(brush: Brush): Promise<JsonMap> {
  const { imagePath, imagePNGData, texturePath, texturePNGData, dualBrush } = brush;
  const pictureOf = async (path: string | undefined, bytes?: Uint8Array) => {
    const picture = bytes ?? (path === undefined ? undefined : await readBytes(path));
    return picture && toBase64(picture);
  };
  return {
    ...omitSettings(brush, 'brushId', 'imagePath', 'imagePNGData', 'texturePath', 'texturePNGData'),
    headSourcePNGData: await pictureOf(imagePath, imagePNGData),
    textureSourcePNGData: await pictureOf(texturePath, texturePNGData),
    ...(dualBrush && { dualBrush: await withPictures(dualBrush) }),
  };
}

function toBase64(bytes: Uint8Array): string {
  const parts: string[] = [];
  // In parts, since browsers limit the number of arguments.
  for (let at = 0; at < bytes.length; at += 8192) {
    parts.push(String.fromCharCode(...bytes.subarray(at, at + 8192)));
  }
  return btoa(parts.join(''));
}

/** Also unscrambles. */
function scramble(bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  return bytes.map((byte, i) => byte ^ scrambleKey[i % scrambleKey.length]!);
}

/** Reads a plain or scrambled file. It isn't trusted: ids and paths are dropped, and all values are clamped. */
export async function readBrushDocument(file: Blob): Promise<BrushDocument> {
  if (file.size > maxDocumentBytes) throw new Problem('笔刷文件过大，无法导入');
  const bytes = new Uint8Array(await file.arrayBuffer());
  const root = asJsonMap(parse(bytes));
  if (!root) throw new Error('qtm 根节点须为 JSON 对象');
  const isTagged = root.format === format;
  if (isTagged && Number(root.version) > newestVersion) {
    throw new Problem('笔刷文件来自更新的版本，请先更新应用');
  }
  if (Array.isArray(root.brushes) || (isTagged && root.kind === 'group')) {
    const items: readonly unknown[] = Array.isArray(root.brushes) ? root.brushes : [];
    if (items.length === 0) throw new Error('qtm 笔刷组 brushes 须为非空数组');
    if (items.length > maxBrushes) throw new Problem(`笔刷过多，一次最多导入 ${maxBrushes} 支`);
    const read = items.map((value) => {
      const item = asJsonMap(value);
      if (!item) throw new Error('qtm 组内笔刷项须为对象');
      return readItem(item, asJsonMap(item.brush) ?? item);
    });
    const pixels = read.reduce((sum, { settings }) => sum + pixelsOf(settings), 0);
    if (pixels > maxPixels) throw new Problem('笔刷图片过多，无法导入');
    const brushes: NamedBrush[] = [];
    for (const { title, settings } of read) {
      brushes.push({ title, settings: await withUsablePictures(settings) });
    }
    return { isGroup: true, brushes };
  }
  const brush = isTagged ? asJsonMap(root.brush) : root;
  if (!brush) throw new Error('qtm 缺少 brush 或 brushes 字段');
  const { title, settings: read } = readItem(root, brush);
  const settings = await withUsablePictures(read);
  const isAnything = !isTagged && Object.values(settings).every((value) => value === undefined);
  if (isAnything) throw new Error('qtm 没有任何笔刷属性');
  return { isGroup: false, brushes: [{ title, settings }] };
}

/** Reads only the headers of the pictures. */
function pixelsOf({ imagePNGData, texturePNGData, dualBrush }: Brush): number {
  const own = [imagePNGData, texturePNGData].map((picture) => {
    const { width, height } = sizeOf(picture);
    return width * height;
  });
  return own[0]! + own[1]! + (dualBrush ? pixelsOf(dualBrush) : 0);
}

async function withUsablePictures({ dualBrush, ...brush }: Brush): Promise<Brush> {
  return {
    ...brush,
    imagePNGData: await usablePicture(brush.imagePNGData),
    texturePNGData: await usablePicture(brush.texturePNGData),
    dualBrush: dualBrush && (await withUsablePictures(dualBrush)),
  };
}

function parse(bytes: Uint8Array<ArrayBuffer>): unknown {
  const read = (content: Uint8Array) =>
    JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(content)) as unknown;
  try {
    return read(bytes);
  } catch {
    return read(scramble(bytes));
  }
}

function readItem({ displayName }: JsonMap, map: JsonMap): NamedBrush {
  const isNested = isNestedBrush(map);
  const settings = readSettings(isNested ? flattenBrush(map) : map);
  const name = textOrEmpty(displayName).trim() || (isNested ? textOrEmpty(map.name).trim() : '');
  const kind = settings.name === undefined ? undefined : brushKinds[settings.name];
  return { title: name.slice(0, 50) || kind || '导入笔刷', settings };
}

function readSettings(map: JsonMap, isDual = false): Brush {
  // Prefers the source pictures: some programs also write the baked ones.
  const read = readBrush({
    ...map,
    dualBrush: undefined,
    imagePNGData: map.headSourcePNGData ?? map.imagePNGData,
    texturePNGData: map.textureSourcePNGData ?? map.texturePNGData,
  });
  // A dual brush can't have one itself.
  const dual = isDual ? undefined : asJsonMap(map.dualBrush);
  return {
    ...limitBrush(omitSettings(read, 'brushId', 'imagePath', 'texturePath')),
    dualBrush: dual && readSettings(dual, true),
  };
}
