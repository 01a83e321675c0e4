import { AppEventBus } from '../../core/events.ts';
import { folders, joinPath, listFolder, writeFile } from '../../core/files.ts';
import { inTime } from '../../core/host.ts';
import { logTaggedError } from '../../core/log.ts';
import { EnginePluginChannels } from '../../engine/plugin.ts';
import { previewSizeOf, type Brush } from './brush.ts';
import { fingerprint } from './images.ts';
import { prepareBrush } from './payload.ts';

/** In pixels of the picture, which is shown at half its size. */
const width = 480;
const height = 112;

/** Raised when the engine draws its sample strokes in another way. */
const version = 2;

export interface StrokePreview {
  /** Missing while the picture isn't there. */
  readonly path: string | null;
  /** Answers once the picture is there, or that it can't be had. */
  readonly drawing?: Promise<boolean>;
}

const folder = joinPath(folders.cache, 'brush_panel_previews');

/** Those that are not there yet, by the paths that they will have. */
const underWay = new Map<string, Promise<boolean>>();
let last: Promise<unknown> = Promise.resolve();

/** Pictures of the brushes' strokes. One is drawn once for each look that a brush has. */
export async function strokePreviews(brushes: readonly Brush[]): Promise<readonly StrokePreview[]> {
  const files = await listFolder(folder).catch((error: unknown) => {
    // Brushes can be chosen by their names.
    logFailure('strokePreviews', error);
    return [];
  });
  const drawn = new Set(files.map(({ path }) => path));
  return Promise.all(
    brushes.map(async (brush) => {
      const look = lookOf(brush);
      const path = joinPath(folder, `${await nameOf(look)}.png`);
      if (drawn.has(path) && !underWay.has(path)) return { path };
      const drawing = underWay.get(path) ?? drawNext(path, look);
      return { path: null, drawing };
    }),
  );
}

/** The list is read again and again while pictures are drawn. */
const names = new Map<string, Promise<string>>();

function nameOf(look: Brush): Promise<string> {
  const origin = JSON.stringify([version, look]);
  const name = names.get(origin) ?? fingerprint([version, look]);
  names.set(origin, name);
  return name;
}

/** One after the other, with as much rest in between: the engine also has strokes to draw, and saves to write. */
function drawNext(path: string, look: Brush): Promise<boolean> {
  const begin = last;
  const drawing = begin.then(() => keepPreview(path, look)).finally(() => underWay.delete(path));
  underWay.set(path, drawing);
  last = begin
    .then(() => performance.now())
    .then(async (start) => {
      await drawing;
      await new Promise((resolve) => setTimeout(resolve, performance.now() - start));
    });
  return drawing;
}

async function keepPreview(path: string, look: Brush): Promise<boolean> {
  try {
    const { properties } = await prepareBrush(look, 1);
    await writeFile(path, await drawPreview({ width, height, drawMode: 1, properties }));
    return true;
  } catch (error) {
    logFailure('keepPreview', error);
    return false;
  }
}

const logFailure = (method: string, error: unknown) =>
  logTaggedError('笔刷预览缓存', method, '解析预览失败', error);

/** What the sample shows, whatever size and opacity the person has set. */
function lookOf(brush: Brush): Brush {
  // Fine pens and broad brushes look their part, and all fit in.
  const size = 1 + 5 * Math.sqrt(previewSizeOf(brush));
  // An eraser shows the stroke that it would draw, too.
  const isUseColor = brush.isUseColor || undefined;
  return { ...brush, currentSize: size, previewSize: size, opacity: 1, isUseColor };
}

let lastId = 0;

/** A stroke that the engine draws of a brush, as PNG. */
export async function drawPreview(request: object): Promise<Uint8Array<ArrayBuffer>> {
  // The picture comes as an event that tells only this of the request, and perhaps too late.
  const brushId = (lastId += 1);
  let stop: (() => void) | undefined;
  const drawn = new Promise<Uint8Array>((resolve) => {
    stop = AppEventBus.listen(EnginePluginChannels.events, ({ type, data }) => {
      if (type !== 'brushPreviewReady' || Number(data.brushId) !== brushId || !data.previewPNG) return;
      resolve(data.previewPNG);
    });
  });
  try {
    await EnginePluginChannels.invoke('observeBrushPreview', { ...request, brushId });
    const late = () => new DOMException('引擎未返回笔触预览', 'TimeoutError');
    return new Uint8Array(await inTime(drawn, 30_000, late));
  } finally {
    stop?.();
  }
}
