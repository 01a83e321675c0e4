import { AppEventBus } from '../../core/events.ts';
import { fileExists, folders, joinPath, writeFile } from '../../core/files.ts';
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

const underWay = new Map<string, Promise<boolean>>();

/** A picture of the brush's stroke. It is drawn once for each look that a brush has. */
export async function strokePreview(brush: Brush): Promise<StrokePreview> {
  try {
    const look = lookOf(brush);
    const name = await fingerprint([version, look]);
    const path = joinPath(folders.cache, 'brush_panel_previews', `${name}.png`);
    if (!underWay.has(path) && (await fileExists(path))) return { path };
    const drawing = underWay.get(path) ?? keepPreview(path, look).finally(() => underWay.delete(path));
    underWay.set(path, drawing);
    return { path: null, drawing };
  } catch (error) {
    // The brush can be chosen by its name.
    logFailure('strokePreview', error);
    return { path: null };
  }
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
let drawing: Promise<unknown> = Promise.resolve();

/** One after the other, so that strokes of the person get their turn in between. */
function drawPreview(request: object): Promise<Uint8Array<ArrayBuffer>> {
  const picture = drawing.then(async () => {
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
  });
  drawing = picture.catch(() => undefined);
  return picture;
}
