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
const version = 1;

/** The path of a picture of the brush's stroke. It is drawn once for each look that a brush has. */
export async function strokePreview(brush: Brush): Promise<string | null> {
  try {
    const request = await previewRequest(brush);
    const path = joinPath(
      folders.cache,
      'brush_panel_previews',
      `${await fingerprint([version, request])}.png`,
    );
    if (!(await fileExists(path))) await writeFile(path, await drawPreview(request));
    return path;
  } catch (error) {
    logTaggedError('笔刷预览缓存', 'strokePreview', `笔触预览无法绘制 brushId=${brush.brushId}`, error);
    return null;
  }
}

async function previewRequest(brush: Brush) {
  // Fine pens and broad brushes look their part, and all fit in.
  const previewSize = 1 + 5 * Math.sqrt(previewSizeOf(brush));
  // An eraser shows the stroke that it would draw, too.
  const look = { ...brush, currentSize: previewSize, opacity: 1, isUseColor: brush.isUseColor || undefined };
  const { properties } = await prepareBrush(look, 1);
  return { width, height, drawMode: 1, properties: { ...properties, previewSize } };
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
      return new Uint8Array(await inTime(drawn, 10_000, late));
    } finally {
      stop?.();
    }
  });
  drawing = picture.catch(() => undefined);
  return picture;
}
