import { AppEventBus } from '../../core/events.ts';
import { fileExists, folders, joinPath, writeFile } from '../../core/files.ts';
import { inTime } from '../../core/host.ts';
import { logTaggedError } from '../../core/log.ts';
import { EnginePluginChannels } from '../../engine/plugin.ts';
import { previewSizeOf, type Brush } from './brush.ts';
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
    const path = joinPath(folders.cache, 'brush_panel_previews', `${await hash(request)}.png`);
    if (!(await fileExists(path))) await writeFile(path, await drawPreview(request));
    return path;
  } catch (error) {
    logTaggedError('笔刷预览缓存', 'strokePreview', `笔触预览无法绘制 brushId=${brush.brushId}`, error);
    return null;
  }
}

async function previewRequest(brush: Brush) {
  // Fine pens and broad brushes look their part, and all fit in.
  const previewSize = 4 * Math.sqrt(previewSizeOf(brush));
  const { properties } = await prepareBrush({ ...brush, currentSize: previewSize, opacity: 1 }, 1);
  return { width, height, drawMode: 1, brushId: brush.brushId, properties: { ...properties, previewSize } };
}

async function hash(request: object): Promise<string> {
  const text = new TextEncoder().encode(JSON.stringify([version, request]));
  const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', text));
  return Array.from(bytes.subarray(0, 12), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

let drawing: Promise<unknown> = Promise.resolve();

/** One after the other: the engine's pictures come as events, and strokes go first in between. */
function drawPreview(request: object): Promise<Uint8Array<ArrayBuffer>> {
  const picture = drawing.then(async () => {
    let stop: (() => void) | undefined;
    const drawn = new Promise<Uint8Array>((resolve) => {
      stop = AppEventBus.listen(EnginePluginChannels.events, (event) => {
        if (event.type === 'brushPreviewReady' && event.data.previewPNG) resolve(event.data.previewPNG);
      });
    });
    try {
      await EnginePluginChannels.invoke('observeBrushPreview', request);
      const late = () => new DOMException('引擎未返回笔触预览', 'TimeoutError');
      return new Uint8Array(await inTime(drawn, 5000, late));
    } finally {
      stop?.();
    }
  });
  drawing = picture.catch(() => undefined);
  return picture;
}
