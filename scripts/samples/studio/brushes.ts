/*
 * Turns a brush title into stroke settings and the images they need. Importing the module reads
 * all the image files and waits for them, after which lookups run without waiting and keep their
 * results for reuse.
 */
import { readdirSync } from 'node:fs';
import sharp from 'sharp';
import { readStrokeSettings, type StrokeSettings } from '../../../host/engine/brush/settings.ts';
import { maskOf, type BrushImages, type Mask } from '../../../host/engine/brush/images.ts';
import { engineSettings, type Brush as Settings } from '../../../src/brush/model/brush.ts';
import { builtInGroups } from '../../../src/brush/store/builtIn.ts';

/**
 * Relative to the working directory, so scripts must be started from the project's root.
 */
const folder = 'src/assets/brushes';

/** Heads and textures by file name, loaded up front so that painting is synchronous. */
const masks = new Map<string, Mask>(
  await Promise.all(
    ['headImage', 'shapes', 'bgTexture', 'texture'].flatMap((kind) =>
      readdirSync(`${folder}/${kind}`).map(async (name): Promise<[string, Mask]> => {
        const { data, info } = await sharp(`${folder}/${kind}/${name}`)
          .ensureAlpha()
          .raw()
          .toBuffer({ resolveWithObject: true });
        // Only the file name is the key: if two folders hold the same name, the folder later in
        // the list wins.
        return [name, maskOf({ width: info.width, height: info.height, data: new Uint8ClampedArray(data) })];
      }),
    ),
  ),
);

interface ReadyBrush {
  readonly brush: StrokeSettings;
  readonly images: BrushImages;
}

const ready = new Map<string, ReadyBrush>();

/** A built-in brush by group and title ("软笔 水彩"), with some settings changed. */
export function brushOf(title: string, changes: Settings = {}): ReadyBrush {
  // The changes are part of the key, so variants of one brush don't replace each other.
  const key = title + JSON.stringify(changes);
  const found = ready.get(key);
  if (found) return found;
  const [groupTitle, brushTitle] = title.split(' ');
  const known = builtInGroups
    .find((group) => group.title === groupTitle)
    ?.brushes.find((brush) => brush.title === brushTitle);
  if (!known) throw new Error(`There is no brush ${title}`);
  // Later spreads win: the size limit of 1000 replaces the brush's own, and the caller's changes
  // can replace both.
  const settings = { ...known.settings, maxSize: 1000, ...changes };
  const texture = settings.texture === undefined ? undefined : masks.get(settings.texture);
  const images = { head: masks.get(settings.image!)!, ...(texture && { texture }) };
  const made = { brush: readStrokeSettings(engineSettings(settings)), images };
  ready.set(key, made);
  return made;
}
