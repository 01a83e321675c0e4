import type { EngineBrush } from '../../src/core/host/engine/brush.ts';
import { fileExists, folders, readBytes, writeFile } from '../../src/core/files.ts';
import { bakedSpan, maskOf, type BrushImages, type Mask } from './brush/images.ts';
import type { Pixels } from '../../src/core/pixels/geometry.ts';

/** From bytes, or from a path. */
type ReadPicture = (source: Uint8Array<ArrayBuffer> | string) => Promise<Pixels>;

type PresetKind = 'headImage' | 'bgTexture';

const presets = import.meta.glob<string>('../../src/assets/brushes/*/*.png', {
  query: '?url&no-inline',
  import: 'default',
  eager: true,
});
const presetFolder = `${folders.support}/brush_presets`;

/** Names come with or without the file extension. */
const placeOf = (kind: PresetKind, name: string) => `${kind}/${name.replace(/\.png$/, '')}.png`;
const presetFile = (kind: PresetKind, name: string) => `${presetFolder}/${placeOf(kind, name)}`;

async function readPreset(kind: PresetKind, name: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
  const url = presets[`../../src/assets/brushes/${placeOf(kind, name)}`];
  if (!url) return undefined;
  try {
    return new Uint8Array(await (await fetch(url)).arrayBuffer());
  } catch (error) {
    // Offline, use the copy from an earlier load.
    const kept = await readBytes(presetFile(kind, name));
    if (!kept) throw error;
    return kept;
  }
}

/** Presets that were written since the page loaded. Older files may come from another version of the app. */
const writtenPresets = new Set<string>();

/** Copies a built-in head or texture to the app's files, and returns its path. */
export async function presetPath(kind: PresetKind, name: string): Promise<string | undefined> {
  const path = presetFile(kind, name);
  if (writtenPresets.has(path) && (await fileExists(path))) return path;
  const bytes = await readPreset(kind, name);
  if (!bytes) return undefined;
  await writeFile(path, bytes);
  writtenPresets.add(path);
  return path;
}

type Properties = Readonly<Partial<Record<keyof EngineBrush, unknown>>>;

export async function loadBrushImages(properties: Properties, read: ReadPicture): Promise<BrushImages> {
  const { imagePNGData, imagePath, image, texturePNGData, texturePath, texture, dualBrush } = properties;
  const [head, grain, dual] = await Promise.all([
    loadMask('headImage', [imagePNGData, imagePath, image], read),
    loadMask('bgTexture', [texturePNGData, texturePath, texture], read),
    isRecord(dualBrush) ? loadBrushImages(dualBrush, read) : undefined,
  ]);
  return {
    head: head ?? (round ??= roundHead()),
    ...(grain && { texture: grain }),
    ...(dual && { dualHead: dual.head }),
  };
}

async function loadMask(
  kind: PresetKind,
  sources: readonly unknown[],
  read: ReadPicture,
): Promise<Mask | undefined> {
  const [bytes, path, name] = sources;
  if (bytes instanceof Uint8Array && bytes.length > 0) return maskOf(await read(bytes.slice()), bakedSpan);
  if (typeof path === 'string' && path !== '') {
    // Files that the app has rendered are named after their content, so they never change.
    return keepRecent(path, async () =>
      maskOf(await read(path), path.startsWith(presetFolder) ? 1 : bakedSpan),
    );
  }
  if (typeof name !== 'string') return undefined;
  return keepRecent(`${kind}/${name}`, async () => {
    const preset = await readPreset(kind, name);
    return preset && maskOf(await read(preset));
  });
}

/** Recently used pictures, so that switching back to a brush is instant. */
const recent = new Map<string, Promise<Mask | undefined>>();
const maxRecent = 12;

function keepRecent(key: string, load: () => Promise<Mask | undefined>): Promise<Mask | undefined> {
  const mask = recent.get(key) ?? load();
  recent.delete(key);
  recent.set(key, mask);
  mask.catch(() => recent.delete(key));
  if (recent.size > maxRecent) recent.delete(recent.keys().next().value!);
  return mask;
}

function isRecord(value: unknown): value is Properties {
  return typeof value === 'object' && value !== null;
}

/** For brushes without a head. */
let round: Mask | undefined;

function roundHead(): Mask {
  const side = 128;
  const alpha = new Uint8Array(side * side);
  for (let i = 0; i < alpha.length; i += 1) {
    const distance = Math.hypot((i % side) + 0.5 - side / 2, Math.floor(i / side) + 0.5 - side / 2);
    alpha[i] = 255 * Math.min(1, Math.max(0, side / 2 - distance));
  }
  return { width: side, height: side, alpha };
}
