import { Problem } from '../../../core/problem.ts';
import { isStorageFull, joinPath, readBytes, writeFile } from '../../../core/files.ts';
import { writePng } from '../../../core/pixels/png.ts';
import { paintIn, wordsOf } from '../../../core/pixels/surface.ts';
import { answerTask } from '../../../core/task.ts';
import { checkImportLimits } from './importLimits.ts';
import { conversionOf } from './psdColors.ts';
import { readPsdLayers, withFill, type PsdLayerLook } from './psdLayers.ts';
import { crop, isOpaque, type PlacedPixels } from './psdPixels.ts';

/* A worker that writes each layer of a PSD file to a PNG file. */

export interface PsdReading {
  readonly path: string;
  /** For the PNG files. */
  readonly folder: string;
}

interface ReadPsdLayer {
  readonly look: PsdLayerLook;
  /** Missing for an empty layer. `left` and `top` are positions in the document. */
  readonly picture?: {
    readonly name: string;
    readonly left: number;
    readonly top: number;
    readonly width: number;
    readonly height: number;
  };
}

export interface ReadPsdFile {
  readonly layers: readonly ReadPsdLayer[];
  readonly effectCount: number;
  readonly isCmyk: boolean;
  /** Whether the lowest layer fills the document, as paper does. */
  readonly hasPaper: boolean;
}

async function read({ path, folder }: PsdReading): Promise<ReadPsdFile> {
  const bytes = (await readBytes(path))!;
  try {
    const { size, layers, effectCount, profile, isGrey, isCmyk } = readPsdLayers(bytes);
    checkImportLimits(
      size,
      layers.length,
      layers.flatMap(({ area }) => area ?? []),
    );
    const convert = profile && (await conversionOf(profile, isGrey));
    const written: ReadPsdLayer[] = [];
    let hasPaper = false;
    let isFilled = false;
    for (const [i, layer] of layers.entries()) {
      const { look, pixels } = withFill(layer, isFilled);
      const shown = trimmed(pixels());
      if (!shown) {
        written.push({ look });
        continue;
      }
      const coversAll = isOpaque(shown, size);
      const isPaper = i === 0 && coversAll;
      if (isPaper) hasPaper = !look.isHidden;
      isFilled ||= coversAll && !look.isHidden && !look.clipMask && look.opacity === 1;
      await convert?.(shown);
      const { left, top, width, height } = shown;
      const name = `psd_${i}.png`;
      await writeFile(joinPath(folder, name), writePng(shown));
      // The lowest layer of many files has an alpha lock that nobody chose. Nothing could be erased there.
      const isAlphaLocked = look.isAlphaLocked && !isPaper;
      written.push({ look: { ...look, isAlphaLocked }, picture: { name, left, top, width, height } });
    }
    return { layers: written, effectCount: effectCount(), isCmyk, hasPaper };
  } catch (error) {
    if (Problem.is(error) || isStorageFull(error)) throw error;
    throw new Problem(`PSD 文件已损坏或格式不受支持，无法导入`, { cause: error });
  }
}

/** Many shapes and masks paint only a small part of the document. */
function trimmed(picture: PlacedPixels | undefined): PlacedPixels | undefined {
  if (!picture) return undefined;
  const { left, top, width, height } = picture;
  const words = wordsOf(picture) as Uint32Array<ArrayBuffer>;
  const paint = paintIn({ width, words }, { left: 0, top: 0, width, height });
  if (!paint) return undefined;
  const place = { ...paint, left: left + paint.left, top: top + paint.top };
  return crop(picture, { left, top, width, height }, place);
}

answerTask(read);
