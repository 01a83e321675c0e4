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
import { completeBrush, readBrush } from '../model/brush.ts';
import { brushColors } from '../model/colors.ts';
import { drawingMemory } from '../model/memory.ts';
import { headPicture, prepareBrush } from '../model/payload.ts';
import { drawStrokesFirst, strokePreviews, strokesDrawn } from '../model/previews.ts';
import { drawModes, toolOf } from '../model/tool.ts';
import type { BrushGroup } from './builtIn.ts';
import { BrushLibrary } from './library.ts';

const library = new BrushLibrary();

/** The eraser is an eraser first, where there is one. */
const eraserKind = 11076;
/** It comes with the app: what somebody adds doesn't change a tool that they haven't given a brush. */
const plainBrush = 'export_硬笔_基础';

/** The brush that a tool goes on with: the last one or, where that is gone or was never chosen, a first one. */
async function currentBrush(drawMode: DrawMode) {
  const tool = toolOf(drawMode);
  const lastId = drawingMemory.lastBrush(tool);
  const groups = await library.groups(tool);
  const brushes = groups.flatMap((group) => group.brushes);
  const current =
    brushes.find(({ brushId }) => brushId === lastId) ??
    brushes.find(({ settings }) => tool === 'eraser' && settings.name === eraserKind) ??
    brushes.find(({ brushId }) => brushId === plainBrush) ??
    brushes[0]!;
  return { groups, current };
}

/** The group that somebody draws with. */
export async function groupInHand(): Promise<string> {
  const { groups, current } = await currentBrush(drawModes.brush);
  return groups.find(({ brushes }) => brushes.includes(current))!.groupId;
}

/** What a canvas begins with. */
export async function firstBrush(drawMode: DrawMode): Promise<BrushPayload> {
  const { current } = await currentBrush(drawMode);
  const payload = await prepareBrush(current.settings, drawMode);
  return { ...payload, color: [...rgbFromColor(brushColors.current), 255] };
}

/** The groups as a panel shows them. */
async function showGroups(groups: readonly BrushGroup[]): Promise<readonly BrushCatalogGroup[]> {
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
    })),
  }));
}

/** The page that shows the brushes. */
let lastPage: PageSession | undefined;

/** For an open canvas, where brushes have come in another way than by its panel. It takes up the one that is given. */
export async function tellOfNewBrushes(brushId?: string): Promise<void> {
  if (!lastPage) return;
  const notice = { ...lastPage, ...(brushId !== undefined && { brushId }) };
  // It may have closed.
  await notifyPage('brushCatalogInvalidated', notice).catch(() => undefined);
}

AppEventBus.listen(strokesDrawn, () => void tellOfNewBrushes());

/** Has the engine draw the sample strokes that are missing, before anybody opens the panel. */
export async function warmUpBrushCatalog(): Promise<void> {
  await showGroups(await library.groups());
}

let lastApplied = 0;

const missingId = { ok: false, error: 'brushId 为空' } as const;
const missingColor = { ok: false, error: '缺少 argb' } as const;

/** What the drawing page asks about brushes and colours. */
export const brushRequests: BrushRequests = {
  async loadBrushCatalog({ drawMode, canvasId, sessionId }) {
    lastPage = { canvasId, sessionId };
    const { groups, current } = await currentBrush(drawMode);
    return { ok: true, selectedBrushId: current.brushId, groups: await showGroups(groups) };
  },

  async drawBrushStrokesFirst({ brushIds }) {
    const brushes = (await library.groups()).flatMap((group) => group.brushes);
    const wanted = brushes.filter(({ brushId }) => brushIds.includes(brushId));
    await drawStrokesFirst(wanted.map(({ settings }) => settings));
    return { ok: true };
  },

  /** Of several brushes tapped in a row, only the last one counts. */
  async applySelectedBrush({ brushId, drawMode }) {
    if (!brushId.trim()) return missingId;
    const turn = (lastApplied += 1);
    const tool = toolOf(drawMode);
    const chosen = await library.find(brushId, tool);
    if (!chosen) return { ok: false, error: `未找到笔刷 ${brushId}` };
    const payload = await prepareBrush(chosen.settings, drawMode);
    if (turn !== lastApplied) return { ok: false, stale: true, error: '已被更新的选笔取代' };
    drawingMemory.rememberBrush(tool, brushId);
    return { ok: true, payload };
  },

  /** For pages that choose a brush without asking for it. */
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

  async resolveSidebarBrushHeadPreview({ properties: { brushId } }) {
    const brush = await library.find(String(brushId));
    const headPath = brush && (await headPicture(completeBrush(brush.settings)));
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

  /** Colours are stored at once. */
  flushRecentBrushColors: async () => ({ ok: true }),
};
