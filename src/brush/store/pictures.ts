import type { BrushPictureKind, BrushPictures } from '../../core/host/drawingPage/brushes.ts';
import {
  fileExists,
  fileName,
  folders,
  joinPath,
  listFolder,
  readBytes,
  writeFile,
} from '../../core/files.ts';
import type { Brush } from '../model/brush.ts';
import { fingerprint, type PictureBytes } from '../model/images.ts';
import { brushImages, headPaths, texturePaths } from './builtIn/images.ts';

/* The picture library of the brush editor: built-in heads and textures, and those that the user has added. */

const ownFolders = {
  shape: joinPath(folders.documents, 'brush_user_library', 'shapes'),
  texture: joinPath(folders.documents, 'brush_user_library', 'textures'),
} as const;

const builtIn = { shape: headPaths, texture: texturePaths } as const;
const keys = { shape: 'image', texture: 'texture' } as const;

/** The engine finds pictures from these folders by name. */
const engineFolders = ['assets/headImage/', 'assets/bgTexture/'];
const engineName = (path: string) =>
  engineFolders.some((folder) => path.startsWith(folder)) ? fileName(path) : undefined;

/** Adds a picture to the library, unless it is there already, and returns its path. */
export async function addToLibrary(kind: BrushPictureKind, picture: PictureBytes): Promise<string> {
  const name = `user_${picture.length}_${await fingerprint('', picture)}.png`;
  const path = joinPath(ownFolders[kind], name);
  if (!(await fileExists(path))) await writeFile(path, picture);
  return path;
}

/** Lists the library, and marks the picture that the brush has. */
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

async function fetchPicture(assetPath: string): Promise<PictureBytes> {
  const response = await fetch(brushImages.get(assetPath)!);
  if (!response.ok) throw new Error(`${assetPath} 无法读取`);
  return new Uint8Array(await response.arrayBuffer());
}

async function selectedPath(kind: BrushPictureKind, brush: Brush): Promise<string | undefined> {
  const key = keys[kind];
  const path = brush[`${key}Path`];
  const own = brush[`${key}PNGData`] ?? (path === undefined ? undefined : await readBytes(path));
  if (!own) return builtIn[kind].find((asset) => engineName(asset) === brush[key]);
  // Built-in pictures that the engine doesn't know are copied into brushes, so compare the bytes.
  for (const asset of builtIn[kind].filter((each) => !engineName(each))) {
    const bytes = await fetchPicture(asset);
    if (bytes.length === own.length && bytes.every((byte, i) => byte === own[i])) return asset;
  }
  return addToLibrary(kind, new Uint8Array(own));
}

/** Returns the settings that give a brush this picture. Brushes get a copy, unless the engine knows the picture. */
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
