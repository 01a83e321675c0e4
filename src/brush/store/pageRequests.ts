import { notifyPage } from '../../core/drawing/pageMessages.ts';
import type {
  BrushCatalogGroup,
  BrushPayload,
  BrushRequests,
  DrawMode,
} from '../../core/host/drawingPage/brushes.ts';
import type { PageSession } from '../../core/host/drawingPage/session.ts';
import { AppEventBus } from '../../core/events.ts';
import { rgbFromColor } from '../../core/color.ts';
import { logTaggedError } from '../../core/log.ts';
import { completeBrush, omitSettings, readBrush } from '../model/brush.ts';
import { brushColors } from '../model/colors.ts';
import { drawingMemory } from '../model/memory.ts';
import { headPicture, prepareBrush, wakeBaker } from '../model/payload.ts';
import { drawStrokesFirst, strokePreviews, strokesDrawn } from '../model/previews.ts';
import { drawModes, toolOf } from '../model/tool.ts';
import type { BrushGroup } from './builtIn.ts';
import { BrushLibrary } from './library.ts';

const library = new BrushLibrary();

/** The kind of brush that is the default eraser. */
const defaultEraserKind = 11076;
/** Fixed, so that adding a brush doesn't change the default. */
const defaultBrush = 'export_硬笔_基础';

/** The tool's last brush, or a default. */
async function currentBrush(drawMode: DrawMode) {
  const tool = toolOf(drawMode);
  const lastId = drawingMemory.lastBrush(tool);
  const groups = await library.groups(tool);
  const brushes = groups.flatMap((group) => group.brushes);
  const current =
    brushes.find(({ brushId }) => brushId === lastId) ??
    brushes.find(({ settings }) => tool === 'eraser' && settings.name === defaultEraserKind) ??
    brushes.find(({ brushId }) => brushId === defaultBrush) ??
    brushes[0]!;
  return { groups, current };
}

/** The group of the selected brush. */
export async function selectedGroupId(): Promise<string> {
  const { groups, current } = await currentBrush(drawModes.brush);
  return groups.find(({ brushes }) => brushes.includes(current))!.groupId;
}

/** The brush to begin with on a newly opened canvas. */
export async function loadInitialBrush(drawMode: DrawMode): Promise<BrushPayload> {
  const { current } = await currentBrush(drawMode);
  const payload = await prepareBrush(current.settings, drawMode);
  return { ...payload, color: [...rgbFromColor(brushColors.current), 255] };
}

async function catalogOf(groups: readonly BrushGroup[]): Promise<readonly BrushCatalogGroup[]> {
  const all = groups.flatMap(({ brushes }) => brushes);
  const previews = await strokePreviews(all.map(({ settings }) => settings));
  const paths = new Map(all.map(({ brushId }, i) => [brushId, previews[i]!]));
  return groups.map(({ groupId, title, brushes }) => ({
    groupId,
    title,
    brushes: brushes.map((brush) => ({
      brushId: brush.brushId,
      title: brush.title,
      previewPath: paths.get(brush.brushId)!,
      ...(brush.settings.isUseColor && { isUseColor: true }),
    })),
  }));
}

/** The page that last loaded the catalogue. */
let lastPage: PageSession | undefined;

/** Tells the open drawing page to reload its brushes, and to select `brushId` if given. */
export async function notifyBrushesChanged(brushId?: string): Promise<void> {
  if (!lastPage) return;
  const notice = { ...lastPage, ...(brushId !== undefined && { brushId }) };
  // The page may have closed.
  await notifyPage('brushCatalogInvalidated', notice).catch(() => undefined);
}

AppEventBus.listen(strokesDrawn, () => void notifyBrushesChanged());

/** Draws missing sample strokes before the panel is opened. */
export async function warmUpBrushCatalog(): Promise<void> {
  const { current } = await currentBrush(drawModes.brush);
  wakeBaker();
  await headPicture(completeBrush(current.settings));
  await catalogOf(await library.groups());
}

let lastApplied = 0;

const missingId = { ok: false, error: 'brushId 为空' } as const;
const missingColor = { ok: false, error: '缺少 argb' } as const;

/** Answers the drawing page's requests about brushes and colours. */
export const brushRequests: BrushRequests = {
  async loadBrushCatalog({ drawMode, canvasId, sessionId }) {
    lastPage = { canvasId, sessionId };
    const { groups, current } = await currentBrush(drawMode);
    return { ok: true, drawMode, selectedBrushId: current.brushId, groups: await catalogOf(groups) };
  },

  async drawBrushStrokesFirst({ brushIds }) {
    const brushes = (await library.groups()).flatMap((group) => group.brushes);
    const wanted = brushes.filter(({ brushId }) => brushIds.includes(brushId));
    await drawStrokesFirst(wanted.map(({ settings }) => settings));
    return { ok: true };
  },

  /** If several brushes are tapped in quick succession, only the last one counts. */
  async applySelectedBrush({ brushId, drawMode }) {
    if (!brushId.trim()) return missingId;
    const request = (lastApplied += 1);
    const tool = toolOf(drawMode);
    const chosen = await library.find(brushId, tool);
    if (!chosen) return { ok: false, error: `未找到笔刷 ${brushId}` };
    const payload = await prepareBrush(chosen.settings, drawMode);
    if (request !== lastApplied) return { ok: false, stale: true, error: '已被更新的选笔取代' };
    drawingMemory.rememberBrush(tool, brushId);
    return { ok: true, payload };
  },

  /** For pages that select a brush by themselves. */
  async persistSelectedBrush({ scalars, ...request }) {
    if (!request.brushId.trim()) return missingId;
    drawingMemory.rememberBrush(toolOf(request.drawMode), request.brushId);
    return brushRequests.persistBrushSidebarScalars({ ...request, ...scalars });
  },

  async persistBrushSidebarScalars({ brushId, drawMode, currentSize, previewSize, opacity }) {
    if (!brushId.trim()) return missingId;
    try {
      await library.change(brushId, readBrush({ currentSize, previewSize, opacity }), toolOf(drawMode));
      return { ok: true };
    } catch (error) {
      logTaggedError('原生笔刷落盘', 'persistSidebarScalars', '落盘失败', error);
      return { ok: false, error: '落盘失败' };
    }
  },

  async resolveSidebarBrushHeadPreview({ properties }) {
    if (Object.keys(properties).length === 0) return { ok: false, error: '无笔刷参数' };
    const brush = await library.find(String(properties.brushId));
    const sent = readBrush(properties);
    // The picture that the page got for a stored brush is baked already.
    const changes = brush ? omitSettings(sent, 'image', 'imagePath', 'imagePNGData') : sent;
    const headPath = await headPicture(completeBrush({ ...brush?.settings, ...changes }));
    return headPath ? { ok: true, headPath } : { ok: false, error: '笔头烘焙失败' };
  },

  loadRecentBrushColors: async () => ({ ok: true, colors: brushColors.recent }),

  async pushRecentBrushColor({ argb }) {
    if (!Number.isFinite(argb)) return missingColor;
    brushColors.addRecent(argb);
    return { ok: true };
  },

  async persistBrushColor({ argb }) {
    if (!Number.isFinite(argb)) return missingColor;
    brushColors.current = argb;
    return { ok: true };
  },

  /** Nothing to flush: colours are stored immediately. */
  flushRecentBrushColors: async () => ({ ok: true }),
};
