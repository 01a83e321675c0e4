import { AppEvent, AppEventBus } from '../../core/events.ts';
import { fileName, folders, isStorageFull, joinPath, listFolder, writeFile } from '../../core/files.ts';
import { withTimeout } from '../../core/host/channel.ts';
import { logTaggedError } from '../../core/log.ts';
import { wait } from '../../core/wait.ts';
import type { BrushPreviewRequest } from '../../core/host/engine/plugin.ts';
import { EnginePluginChannels, ZenvaBrushImageType } from '../../engine/plugin.ts';
import { previewSizeOf, sampleHeight as height, sampleSizeOf, type Brush } from './brush.ts';
import { fingerprint } from './images.ts';
import { prepareBrush } from './payload.ts';

/** In pixels of the picture, which is shown at half its size. */
const width = 480;

/** Raised when the engine draws its sample strokes in another way. */
const version = 3;

/** Those that come with the app were drawn by `scripts/make-brush-strokes.ts`; they have the same names. */
const packaged = new Map(
  Object.entries(
    import.meta.glob<string>('../../assets/strokes/*.png', {
      query: '?url&no-inline',
      import: 'default',
      eager: true,
    }),
  ).map(([file, url]) => [fileName(file), url]),
);

const folder = joinPath(folders.cache, 'brush_panel_previews');

/** Some of those that were missing are there now. */
export const strokesDrawn = new AppEvent('BrushStrokesDrawnEvent');

/** Paths of pictures of the brushes' strokes, drawn once for each look that a brush has; nothing for those to come. */
export async function strokePreviews(brushes: readonly Brush[]): Promise<readonly (string | null)[]> {
  const [files, looks] = await Promise.all([
    listFolder(folder).catch((error: unknown) => {
      // Brushes can be chosen by their names.
      logFailure('strokePreviews', error);
      return [];
    }),
    Promise.all(
      brushes.map(async (brush) => {
        const look = lookOf(brush);
        return [await pathOf(look), look] as const;
      }),
    ),
  ]);
  const drawn = new Set(files.map(({ path }) => path));
  drawStrokes(new Map(looks.filter(([path]) => !drawn.has(path))));
  void keepPictures(brushes);
  return looks.map(([path]) => (drawn.has(path) ? path : null));
}

/** The list is read again and again while pictures are drawn. */
const names = new Map<string, Promise<string>>();

async function pathOf(look: Brush): Promise<string> {
  const origin = JSON.stringify([version, look]);
  const name = names.get(origin) ?? fingerprint([version, look]);
  names.set(origin, name);
  return joinPath(folder, `${await name}.png`);
}

/** What is yet to be drawn, by the paths that the pictures will have; the first is under way. */
let waiting: ReadonlyMap<string, Brush> = new Map();
/** Also while it rests after the last one. */
let isDrawing = false;

/** What is new comes first: somebody has just made it. */
function drawStrokes(wanted: ReadonlyMap<string, Brush>): void {
  const [underWay, ...others] = waiting;
  const added = [...wanted].filter(([path]) => !waiting.has(path));
  waiting = new Map([...(underWay ? [underWay] : []), ...added, ...others]);
  if (!isDrawing) void drawWaiting();
}

/** Those that somebody is looking at. */
let inSight: readonly string[] = [];

/** Whoever looks at these brushes waits for no others. */
export async function drawStrokesFirst(brushes: readonly Brush[]): Promise<void> {
  const paths = await Promise.all(brushes.map((brush) => pathOf(lookOf(brush))));
  inSight = paths.filter((path) => waiting.has(path));
  const all = [...waiting.keys()];
  const ordered = [...all.slice(0, 1), ...inSight, ...all];
  waiting = new Map(ordered.map((path) => [path, waiting.get(path)!]));
}

/** A panel shows so many; nobody waits for those further down. */
const screenful = 6;

/** One after the other, with as much rest in between: the engine also has strokes to draw, and saves to write. */
async function drawWaiting(): Promise<void> {
  isDrawing = true;
  await copyPackaged([...waiting.keys()]);
  let [count, enough] = [0, screenful];
  for (let [next] = waiting; next; [next] = waiting) {
    const start = performance.now();
    if (await keepPreview(...next)) count += 1;
    waiting = new Map([...waiting].slice(1));
    const areInSight = inSight.length > 0 && !inSight.some((path) => waiting.has(path));
    if (areInSight) inSight = [];
    // Whoever hears of it reads all brushes anew.
    if (count >= enough || (count > 0 && (areInSight || waiting.size === 0))) {
      AppEventBus.fire(strokesDrawn, undefined);
      [count, enough] = [0, enough * 2];
    }
    await wait(performance.now() - start);
  }
  isDrawing = false;
}

/** Strokes that come with the app needn't wait for their turn. */
async function copyPackaged(paths: readonly string[]): Promise<void> {
  const copied = new Set<string>();
  const copy = async (path: string) => {
    const preview = await packagedPreview(path);
    if (!preview) return;
    await writeFile(path, preview);
    copied.add(path);
  };
  // What fails has its turn like the others.
  await Promise.allSettled(paths.map(copy));
  if (copied.size === 0) return;
  waiting = new Map([...waiting].filter(([path]) => !copied.has(path)));
  AppEventBus.fire(strokesDrawn, undefined);
}

/** Answers whether there is a new picture. */
async function keepPreview(path: string, look: Brush): Promise<boolean> {
  try {
    await writeFile(path, (await packagedPreview(path)) ?? (await drawLook(look)));
    return true;
  } catch (error) {
    logFailure('keepPreview', error);
    // The others would be drawn in vain, too.
    if (isStorageFull(error)) waiting = new Map();
    return false;
  }
}

/** As a file, it is there without a network, too. */
async function packagedPreview(path: string): Promise<Blob | undefined> {
  const url = packaged.get(fileName(path));
  const response = url === undefined ? undefined : await fetch(url).catch(() => undefined);
  return response?.ok ? response.blob() : undefined;
}

/** The heads and textures of ours that were put on the device since the page was loaded. */
const keptPictures = new Set<string>();

/** Whoever has seen a brush can take it up without a network, too. */
async function keepPictures(brushes: readonly Brush[]): Promise<void> {
  const { head, texture: grain } = ZenvaBrushImageType;
  const named = brushes.flatMap(({ image, texture }) => [[image, head] as const, [texture, grain] as const]);
  for (const [name, type] of named) {
    if (name === undefined || keptPictures.has(name)) continue;
    keptPictures.add(name);
    try {
      await EnginePluginChannels.resolveBrushImagePath(name, type);
    } catch {
      // There is no network now, or no room. Whoever looks at the brushes next has it tried again.
      keptPictures.delete(name);
      return;
    }
  }
}

async function drawLook(look: Brush): Promise<Uint8Array<ArrayBuffer>> {
  const { properties } = await prepareBrush(look, 1);
  return drawPreview({ width, height, drawMode: 1, properties });
}

const logFailure = (method: string, error: unknown) =>
  logTaggedError('笔刷预览缓存', method, '解析预览失败', error);

/** What the sample shows, whatever size and opacity the person has set. */
function lookOf(brush: Brush): Brush {
  const size = sampleSizeOf(previewSizeOf(brush));
  return { ...brush, currentSize: size, previewSize: size, opacity: 1 };
}

let lastId = 0;

/** A stroke that the engine draws of a brush, as PNG. */
export async function drawPreview(
  request: Omit<BrushPreviewRequest, 'brushId'>,
): Promise<Uint8Array<ArrayBuffer>> {
  // The picture comes as a notice, which says by this id what it belongs to.
  const brushId = (lastId += 1);
  let stop: (() => void) | undefined;
  const drawn = new Promise<Uint8Array>((resolve) => {
    stop = AppEventBus.listen(EnginePluginChannels.notices, ({ type, data }) => {
      if (type !== 'brushPreviewReady' || Number(data.brushId) !== brushId || !data.previewPNG) return;
      resolve(data.previewPNG);
    });
  });
  try {
    await EnginePluginChannels.invoke('observeBrushPreview', { ...request, brushId });
    const late = () => new DOMException('引擎未返回笔触预览', 'TimeoutError');
    return new Uint8Array(await withTimeout(drawn, 30_000, late));
  } finally {
    stop?.();
  }
}
