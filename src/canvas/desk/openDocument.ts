import type { InitialSnapshot, OpenCanvasRequest, RestoredLayer } from '../../core/host/drawingPage.ts';
import { AppLogger } from '../../core/log.ts';
import type { DrawingEngine, LayerFile } from '../../core/drawing/engine.ts';
import { currentLayout } from '../../ui/theme.ts';
import type { DeskApp } from './app.ts';
import { placeDocument } from './placeDocument.ts';

export interface OpenDocument {
  readonly canvasId: string;
  readonly name: string;
  readonly width: number;
  readonly height: number;
  /** It has never been saved. */
  readonly isNew: boolean;
  /** The stored ids of the layers, by their engine ids. */
  readonly stableIds: ReadonlyMap<number, string>;
  /** The layer versions that match the stored pictures. */
  readonly versions: ReadonlyMap<number, number>;
  readonly snapshot: InitialSnapshot;
}

/** Loads the stored canvas into the engine. Throws rather than open a painted canvas blank. */
export async function openDocument(
  engine: DrawingEngine,
  app: DeskApp,
  request: OpenCanvasRequest,
): Promise<OpenDocument> {
  const { documentWidth, documentHeight } = request;
  const size = { documentWidth, documentHeight };
  const { document, layers } = engine.tools;
  let snapshot = await app.ask('loadInitialSnapshot', size);
  let stored = snapshot.restoreDocument;
  await document.create(documentWidth, documentHeight);
  // Put the document where the preview is, or the engine's first frame would flash beside it.
  const { x, y, width } = placeDocument(currentLayout(), { width: documentWidth, height: documentHeight });
  engine.tell('view', 'show', { x, y }, width);
  if (stored) {
    const { r, g, b, isHidden } = stored.background;
    const color = [r, g, b].map((part) => Math.round(part * 255)) as [number, number, number];
    await layers.setBackground({ color, isHidden }, 'none');
  }
  const recording = startPlaybackRecording(engine, app);
  const load = () => {
    const { layers: files = [], selectedLayerIndex = files.length - 1 } = stored ?? {};
    return document.load(files.map(fileOf), selectedLayerIndex);
  };
  const ids = await load().catch(async (error: unknown) => {
    // Only the engine reads all pixels, so it is the first to notice some kinds of damage.
    AppLogger.error('[画布][openDocument] 图层无法载入，检查并修复后重试', error);
    snapshot = await app.ask('loadInitialSnapshot', { ...size, checksPixels: true });
    stored = snapshot.restoreDocument;
    return load();
  });
  if (ids.length === 0) await layers.createLayer();
  await recording;
  // Ask for both at once, since the engine is busy blending the picture after the start.
  const [, opened] = await Promise.all([document.start(), document.snapshot()]);
  const named = (stored?.layers ?? []).flatMap(({ stableLayerId }, index) =>
    stableLayerId ? [[ids[index]!, stableLayerId] as const] : [],
  );
  return {
    canvasId: request.canvasId,
    name: request.canvasName ?? '',
    width: documentWidth,
    height: documentHeight,
    isNew: !request.previewBytes,
    stableIds: new Map(named),
    versions: new Map(opened.layers.map(({ layer, version }) => [layer.id, version])),
    snapshot,
  };
}

async function startPlaybackRecording({ tools: { playback } }: DrawingEngine, app: DeskApp): Promise<void> {
  try {
    // The engine may still have the folder of another canvas.
    await playback.setEnabled(false);
    const archive = await app.ask('ensurePlaybackArchive', {});
    if (!archive.ok) return;
    await playback.setFolder(archive.archiveRootPath);
    await playback.setEnabled(true);
  } catch (error) {
    AppLogger.error('[画布][keepPlayback] 作品回放未能开启', error);
  }
}

function fileOf(layer: RestoredLayer): LayerFile {
  const { name, imgPath, offsetX, offsetY, isHidden, isLocked, isAlphaLocked, opacity, isAiGenerated } =
    layer;
  return {
    name,
    ...(imgPath && { path: imgPath }),
    offsetX,
    offsetY,
    isHidden,
    isLocked,
    isAlphaLocked,
    opacity,
    blend: layer.blendMode,
    isClipped: layer.isClipmask,
    isAiGenerated,
  };
}
