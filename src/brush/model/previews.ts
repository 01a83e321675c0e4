import { AppEvent, AppEventBus } from '../../core/events.ts';
import { fileName, folders, isStorageFull, joinPath, listFolder, writeFile } from '../../core/files.ts';
import { logTaggedError } from '../../core/log.ts';
import { wait, withTimeout } from '../../core/wait.ts';
import type { BrushPreviewRequest } from '../../core/host/engine/plugin.ts';
import { brushImageTypes, EnginePluginChannels } from '../../engine/plugin.ts';
import { previewSizeOf, sampleHeight as height, sampleSizeOf, type Brush } from './brush.ts';
import { fingerprint } from './images.ts';
import { prepareBrush } from './payload.ts';
import { drawModes } from './tool.ts';

/** In pixels. The picture is shown at half its size. */
const width = 480;

/** Increase this when the engine draws sample strokes differently. */
const version = 5;

/** Strokes that come with the app, made by `scripts/make-brush-strokes.ts`. Their names match those of the cache. */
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

/** Fired when missing strokes have been drawn. */
export const strokesDrawn = new AppEvent('BrushStrokesDrawnEvent');

/** Returns the paths of the brushes' sample strokes. Missing ones are `null`, and drawn in the background. */
export async function strokePreviews(brushes: readonly Brush[]): Promise<readonly (string | null)[]> {
  const [files, looks] = await Promise.all([
    listFolder(folder).catch((error: unknown) => {
      // Without strokes, the panel still shows the names.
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
  enqueueStrokes(new Map(looks.filter(([path]) => !drawn.has(path))));
  void cachePictures(brushes);
  return looks.map(([path]) => (drawn.has(path) ? path : null));
}

/** Cached, since the panel reloads again and again while strokes are drawn. */
const fileNames = new Map<string, Promise<string>>();

async function pathOf(look: Brush): Promise<string> {
  const origin = JSON.stringify([version, look]);
  const name = fileNames.get(origin) ?? fingerprint([version, look]);
  fileNames.set(origin, name);
  return joinPath(folder, `${await name}.png`);
}

/** The queue of strokes, by the paths of their files. The first is being drawn. */
let queue: ReadonlyMap<string, Brush> = new Map();
/** Stays true during the pause after each stroke. */
let isDrawing = false;

/** New strokes go first, since the user has just created those brushes. */
function enqueueStrokes(wanted: ReadonlyMap<string, Brush>): void {
  const [underWay, ...others] = queue;
  const added = [...wanted].filter(([path]) => !queue.has(path));
  queue = new Map([...(underWay ? [underWay] : []), ...added, ...others]);
  if (!isDrawing) void drawQueue();
}

/** Paths of the strokes that are visible in the panel. */
let visiblePaths: readonly string[] = [];

/** Moves the strokes of these brushes to the front of the queue. */
export async function drawStrokesFirst(brushes: readonly Brush[]): Promise<void> {
  const paths = await Promise.all(brushes.map((brush) => pathOf(lookOf(brush))));
  visiblePaths = paths.filter((path) => queue.has(path));
  const all = [...queue.keys()];
  const ordered = [...all.slice(0, 1), ...visiblePaths, ...all];
  queue = new Map(ordered.map((path) => [path, queue.get(path)!]));
}

/** As many as the panel shows at once. */
const visibleCount = 6;

/** After each stroke, pauses for as long as it took, to leave the engine time for drawing and saving. */
async function drawQueue(): Promise<void> {
  isDrawing = true;
  await copyPackaged([...queue.keys()]);
  let [count, reportAt] = [0, visibleCount];
  for (let [next] = queue; next; [next] = queue) {
    const start = performance.now();
    if (await keepPreview(...next)) count += 1;
    queue = new Map([...queue].slice(1));
    const areVisibleDone = visiblePaths.length > 0 && !visiblePaths.some((path) => queue.has(path));
    if (areVisibleDone) visiblePaths = [];
    // Fired rarely, because every listener reloads all brushes.
    if (count >= reportAt || (count > 0 && (areVisibleDone || queue.size === 0))) {
      AppEventBus.fire(strokesDrawn, undefined);
      [count, reportAt] = [0, reportAt * 2];
    }
    await wait(performance.now() - start);
  }
  isDrawing = false;
}

/** Strokes that come with the app skip the queue. */
async function copyPackaged(paths: readonly string[]): Promise<void> {
  const copied = new Set<string>();
  const copy = async (path: string) => {
    const preview = await packagedPreview(path);
    if (!preview) return;
    await writeFile(path, preview);
    copied.add(path);
  };
  // Those that fail stay in the queue.
  await Promise.allSettled(paths.map(copy));
  if (copied.size === 0) return;
  queue = new Map([...queue].filter(([path]) => !copied.has(path)));
  AppEventBus.fire(strokesDrawn, undefined);
}

/** Resolves to whether a file was written. */
async function keepPreview(path: string, look: Brush): Promise<boolean> {
  try {
    await writeFile(path, (await packagedPreview(path)) ?? (await drawLook(look)));
    return true;
  } catch (error) {
    logFailure('keepPreview', error);
    // The others would fail, too.
    if (isStorageFull(error)) queue = new Map();
    return false;
  }
}

/** The stroke that came with the app, if there is one. */
async function packagedPreview(path: string): Promise<Blob | undefined> {
  const url = packaged.get(fileName(path));
  const response = url === undefined ? undefined : await fetch(url).catch(() => undefined);
  return response?.ok ? response.blob() : undefined;
}

/** Built-in heads and textures that have been cached since the page was loaded. */
const cachedPictures = new Set<string>();

/** Caches the brushes' heads and textures, so that they can be used offline. */
async function cachePictures(brushes: readonly Brush[]): Promise<void> {
  const { head, texture: grain } = brushImageTypes;
  const named = brushes.flatMap(({ image, texture }) => [[image, head] as const, [texture, grain] as const]);
  for (const [name, type] of named) {
    if (name === undefined || cachedPictures.has(name)) continue;
    cachedPictures.add(name);
    try {
      await EnginePluginChannels.resolveBrushImagePath(name, type);
    } catch {
      // Offline, or the device is full. The next call tries again.
      cachedPictures.delete(name);
      return;
    }
  }
}

async function drawLook(look: Brush): Promise<Uint8Array<ArrayBuffer>> {
  const { properties } = await prepareBrush(look, drawModes.brush);
  return drawPreview({ width, height, drawMode: drawModes.brush, properties });
}

const logFailure = (method: string, error: unknown) =>
  logTaggedError('笔刷预览缓存', method, '解析预览失败', error);

/** The sample stroke doesn't depend on the current size and opacity. */
function lookOf(brush: Brush): Brush {
  const size = sampleSizeOf(previewSizeOf(brush));
  return { ...brush, currentSize: size, previewSize: size, opacity: 1 };
}

let lastId = 0;

/** Lets the engine draw a sample stroke. Resolves to a PNG. */
export async function drawPreview(
  request: Omit<BrushPreviewRequest, 'brushId'>,
): Promise<Uint8Array<ArrayBuffer>> {
  // The picture arrives in a notice with this id.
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
