import type { BrushPayload, DrawMode } from '../../core/host/drawingPage/brushes.ts';
import { fileExists, folders, isStorageFull, joinPath, readFile, writeFile } from '../../core/files.ts';
import { logTaggedError, logTaggedWarning } from '../../core/log.ts';
import { isEqual } from '../../core/isEqual.ts';
import { clamp } from '../../core/pixels/geometry.ts';
import { TaskWorker } from '../../core/task.ts';
import { brushImageTypes, EnginePluginChannels } from '../../engine/plugin.ts';
import { headSide, plainShape, type HeadShape, type TextureShape } from './bake.ts';
import type { Baking } from './baker.ts';
import { completeBrush, engineSettings, type Brush, type CompleteBrush } from './brush.ts';
import { fingerprint } from './images.ts';
import { drawModes } from './tool.ts';

/**
 * Prepares a brush for the engine. While a slider moves (`isEnded` is false), baked pictures are sent as bytes, not
 * written to files.
 */
export async function prepareBrush(brush: Brush, drawMode: DrawMode, isEnded = true): Promise<BrushPayload> {
  // The next slider may need it.
  if (!isEnded) baker.wake();
  // An eraser has no colours.
  const given = drawMode === drawModes.eraser ? { ...brush, isUseColor: false } : brush;
  // Engines may have other defaults for these.
  const { texBlend, texDeep, texFlowAccu } = completeBrush(given);
  const whole = { ...(await withImages(given, isEnded)), texBlend, texDeep, texFlowAccu };
  const properties = engineSettings(whole);
  return { drawMode, resetImage: true, isEnded, properties };
}

async function withImages(given: Brush, isKept: boolean): Promise<Brush> {
  const brush = completeBrush(given);
  const [head, texture, dualBrush] = await Promise.all([
    headOf(brush, isKept),
    textureOf(brush, isKept),
    given.dualBrush && withImages(given.dualBrush, isKept),
  ]);
  return { ...given, ...head, ...texture, dualBrush };
}

async function headOf(brush: CompleteBrush, isKept: boolean): Promise<Brush> {
  const { image } = brush;
  const shape = headShape(brush);
  const hasPlainHead = isEqual(shape, plainShape) && !(await ownPicture(brush, 'image'));
  const baked = hasPlainHead ? undefined : await bakedPicture(brush, 'image', shape, isKept);
  if (!baked) return { image, imagePath: undefined, imagePNGData: undefined };
  // The angle has been baked into the picture.
  const imgAngle = brush.imgRotate === 0 ? undefined : brush.imgAngle;
  return { image: undefined, imagePath: baked.path, imagePNGData: baked.bytes, imgAngle };
}

/** Returns the path of the head's baked picture. The head fills `headSpan` of it. */
export async function headPicture(brush: CompleteBrush): Promise<string | undefined> {
  return (await bakedPicture(brush, 'image', headShape(brush), true))?.path;
}

function headShape({ rotateX, rotateY, hardness, roundness, imgRotate, imgAngle }: CompleteBrush): HeadShape {
  return {
    isMirroredX: rotateX,
    isMirroredY: rotateY,
    hardness: clamp(hardness, 0.01, 1),
    roundness: clamp(roundness, 0.01, 1),
    // In the other modes, the engine rotates the head.
    angle: imgRotate === 0 ? imgAngle % 360 : 0,
  };
}

export async function texturePicture(brush: CompleteBrush): Promise<string | undefined> {
  return (await bakedPicture(brush, 'texture', textureShape(brush), true))?.path;
}

const textureShape = ({ texFlipX, texFlipY }: CompleteBrush): TextureShape => ({
  isMirroredX: texFlipX,
  isMirroredY: texFlipY,
});

async function textureOf(brush: CompleteBrush, isKept: boolean): Promise<Brush> {
  const { texture, texFlipX, texFlipY } = brush;
  const isPlain = !texFlipX && !texFlipY && !(await ownPicture(brush, 'texture'));
  const baked = isPlain ? undefined : await bakedPicture(brush, 'texture', textureShape(brush), isKept);
  return {
    texture: baked ? undefined : texture,
    texturePath: baked?.path,
    texturePNGData: baked?.bytes,
  };
}

type Picture = 'image' | 'texture';

interface OwnPicture extends Pick<Baking, 'source'> {
  /** Identifies the picture, for the cache. */
  readonly origin: unknown;
}

/** Returns the user's own picture for the brush, unless its file is missing. */
async function ownPicture(brush: Brush, kind: Picture): Promise<OwnPicture | undefined> {
  const bytes = brush[`${kind}PNGData`];
  if (bytes) return { source: bytes, origin: await fingerprint('', bytes) };
  const path = brush[`${kind}Path`];
  const file = path && (await readFile(path));
  if (file) return { source: path, origin: [path, file.size, file.lastModified] };
  if (path) logTaggedWarning('笔刷烘焙', 'ownPicture', `笔刷图片已丢失，使用内置图片 path=${path}`);
  return undefined;
}

const engineTypes = { image: brushImageTypes.head, texture: brushImageTypes.texture } as const;

/** Kept alive for a minute, since users look at each change before the next one. */
const baker = new TaskWorker(
  () => new Worker(new URL('./baker.ts', import.meta.url), { type: 'module' }),
  60_000,
);

/** Also loads its script, which people may need offline. */
export const wakeBaker = (): void => baker.wake();

interface BakedPicture {
  readonly path?: string;
  /** Set if no file was written. */
  readonly bytes?: Uint8Array;
}

/** Part of the cache's file names. Increase it when the same picture is baked differently. */
const bakingVersion = 2;

/** Enough for a sample stroke. */
const sampleSide = headSide / 2;

/** Bakes a picture for the engine, or finds it in the cache. If that fails, the brush uses a plain one. */
async function bakedPicture(
  brush: Brush,
  kind: Picture,
  shape: Baking['shape'],
  isKept: boolean,
): Promise<BakedPicture | undefined> {
  const name = brush[kind];
  try {
    const own = await ownPicture(brush, kind);
    const keepsColors = kind === 'image' && brush.isUseColor === true;
    const origin = [bakingVersion, kind, own?.origin ?? name, keepsColors, shape];
    const path = joinPath(folders.cache, 'brush_images', `${await fingerprint(origin)}.png`);
    if (await fileExists(path)) return { path };
    const source =
      own?.source ?? (name && (await EnginePluginChannels.resolveBrushImagePath(name, engineTypes[kind])));
    if (!source) return undefined;
    const baking: Baking = {
      source,
      origin: JSON.stringify([kind, own?.origin ?? name]),
      isOwn: own !== undefined,
      keepsColors,
      shape,
      side: isKept ? headSide : sampleSide,
    };
    const bytes = await baker.run(baking);
    if (!isKept) return { bytes };
    try {
      await writeFile(path, bytes);
      return { path };
    } catch (error) {
      if (!isStorageFull(error)) throw error;
      // On a full device, the brush still works.
      return { bytes };
    }
  } catch (error) {
    logTaggedError('笔刷烘焙', 'bakedPicture', `笔刷图片烘焙失败 brushId=${brush.brushId}`, error);
    return undefined;
  }
}
