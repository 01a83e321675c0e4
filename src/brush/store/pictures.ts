import type { BrushPictureKind, BrushPictures } from '../../core/drawingPage.ts';
import {
  fileExists,
  fileName,
  folders,
  joinPath,
  listFolder,
  readBytes,
  writeFile,
} from '../../core/files.ts';
import { readPicture } from '../../core/pixels/png.ts';
import type { Brush } from '../model/brush.ts';
import { fingerprint } from '../model/images.ts';
import { brushImages, headPaths, texturePaths } from './builtIn/images.ts';

/* The pictures that brushes are made of: those that come with the app, and what the person has added. */

type Picture = Uint8Array<ArrayBuffer>;

const ownFolders = {
  shape: joinPath(folders.documents, 'brush_user_library', 'shapes'),
  texture: joinPath(folders.documents, 'brush_user_library', 'textures'),
} as const;

const builtIn = { shape: headPaths, texture: texturePaths } as const;
const keys = { shape: 'image', texture: 'texture' } as const;

/** The engine has the pictures of these folders, and finds them by their names. */
const engineFolders = ['assets/headImage/', 'assets/bgTexture/'];
const engineName = (path: string) =>
  engineFolders.some((folder) => path.startsWith(folder)) ? fileName(path) : undefined;

/** More than that can't be seen in a stroke. */
const largestSide = 1024;
/** In pixels. A small file can hold a picture that takes all memory. */
const largestArea = 8192 ** 2;

/**
 * A picture as a brush can keep it. One of a sensible size stays as it is, to the byte; nothing comes of what can't be
 * read.
 */
export async function usablePicture(bytes: Uint8Array | undefined): Promise<Picture | undefined> {
  if (!bytes?.length) return undefined;
  const picture = new Uint8Array(bytes);
  try {
    const { width, height } =
      new DataView(picture.buffer).getUint32(0) === 0x89504e47 ? sizeOfPng(picture) : noSize;
    if (width * height > largestArea) return undefined;
    if (width > 0 && Math.max(width, height) <= 2 * largestSide) {
      await readPicture(picture);
      return picture;
    }
    return await shrink(picture);
  } catch {
    return undefined;
  }
}

const noSize = { width: 0, height: 0 };

function sizeOfPng(png: Picture) {
  const view = new DataView(png.buffer);
  return { width: view.getUint32(16), height: view.getUint32(20) };
}

async function shrink(picture: Picture): Promise<Picture> {
  const bitmap = await createImageBitmap(new Blob([picture]), { imageOrientation: 'from-image' });
  const scale = Math.min(1, largestSide / Math.max(bitmap.width, bitmap.height));
  const side = (length: number) => Math.max(1, Math.round(length * scale));
  const canvas = new OffscreenCanvas(side(bitmap.width), side(bitmap.height));
  const context = canvas.getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  bitmap.close();
  return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer());
}

/** Puts a picture among the person's own, once, and answers its path. */
export async function keepPicture(kind: BrushPictureKind, picture: Picture): Promise<string> {
  const name = `user_${picture.length}_${await fingerprint('', picture)}.png`;
  const path = joinPath(ownFolders[kind], name);
  if (!(await fileExists(path))) await writeFile(path, picture);
  return path;
}

/** What can be chosen, and what of it the brush has. */
export async function listPictures(kind: BrushPictureKind, brush: Brush | undefined): Promise<BrushPictures> {
  const selected = brush && (await selectedPath(kind, brush));
  const own = (await listFolder(ownFolders[kind]))
    .map(({ path }) => path)
    .filter((path) => path.endsWith('.png'));
  const ours = builtIn[kind].map((assetPath) => ({
    assetPath,
    thumbPath: new URL(brushImages.get(assetPath)!, location.href).href,
  }));
  return {
    ok: true,
    kind,
    items: [...ours, ...own.toSorted().map((path) => ({ assetPath: path, thumbPath: path }))],
    includeClear: kind === 'texture',
    selectedClear: kind === 'texture' && brush !== undefined && selected === undefined,
    ...(selected !== undefined && { selectedAssetPath: selected }),
  };
}

async function fetchPicture(assetPath: string): Promise<Picture> {
  const response = await fetch(brushImages.get(assetPath)!);
  if (!response.ok) throw new Error(`${assetPath} 无法读取`);
  return new Uint8Array(await response.arrayBuffer());
}

async function selectedPath(kind: BrushPictureKind, brush: Brush): Promise<string | undefined> {
  const key = keys[kind];
  const path = brush[`${key}Path`];
  const own = brush[`${key}PNGData`] ?? (path === undefined ? undefined : await readBytes(path));
  if (!own) return builtIn[kind].find((asset) => engineName(asset) === brush[key]);
  // Some of ours were copied, as the engine doesn't know them.
  for (const asset of builtIn[kind].filter((each) => !engineName(each))) {
    const bytes = await fetchPicture(asset);
    if (bytes.length === own.length && bytes.every((byte, i) => byte === own[i])) return asset;
  }
  return keepPicture(kind, new Uint8Array(own));
}

/** What changes in a brush that gets a picture of the library: it keeps a copy. */
export async function choosePicture(kind: BrushPictureKind, assetPath: string): Promise<Brush> {
  const name = builtIn[kind].includes(assetPath) ? engineName(assetPath) : undefined;
  if (name) return { ...withoutPicture(kind), [keys[kind]]: name };
  if (builtIn[kind].includes(assetPath)) return ownPicture(kind, await fetchPicture(assetPath));
  const isOwn = joinPath(ownFolders[kind], fileName(assetPath)) === assetPath;
  const bytes = isOwn ? await readBytes(assetPath) : undefined;
  if (!bytes) throw new Error('图片不存在');
  return ownPicture(kind, bytes);
}

export function ownPicture(kind: BrushPictureKind, bytes: Uint8Array): Brush {
  return { ...withoutPicture(kind), [`${keys[kind]}PNGData`]: bytes };
}

export function withoutPicture(kind: BrushPictureKind): Brush {
  const key = keys[kind];
  return { [key]: undefined, [`${key}Path`]: undefined, [`${key}PNGData`]: undefined };
}
