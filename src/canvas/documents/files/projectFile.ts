import * as v from 'valibot';
import type { ExportRequests } from '../../../core/host/drawingPage/pictures.ts';
import {
  fileExists,
  fileName,
  folders,
  isPlainName,
  joinPath,
  readBytes,
  readFile,
  removeFile,
  resolveStoredPath,
  writePassingFile,
} from '../../../core/files.ts';
import { Problem, userMessage } from '../../../core/problem.ts';
import type { JsonMap } from '../../../core/json.ts';
import { logTaggedError } from '../../../core/log.ts';
import type { Size } from '../../../core/pixels/geometry.ts';
import { runTask } from '../../../core/task.ts';
import { temporaryFolder } from '../../../media/pickMedia.ts';
import {
  checkpointSlotPath,
  findLayerPng,
  imageFolderOf,
  isLayerPngIntact,
  readFiles,
} from '../../layers/layerImages.ts';
import { LayerInfo, newLayerId } from '../../layers/layerRecord.ts';
import { loadCanvasLayers, resetCanvasLayerStore } from '../../layers/layerStore.ts';
import { loadAiState, readAiState, saveAiState } from '../../../ai/aiState.ts';
import { makeCanvas } from '../canvasLifecycle.ts';
import { CanvasDocumentMeta, CanvasStorage } from '../canvasList.ts';
import { checkImportLimits } from './importLimits.ts';
import type { ArchiveEntry, ArchiveTask, ArchiveTexts, ExtractedFile } from './projectArchive.ts';
// Inline, so that exporting works offline and after an app update.
import ProjectArchive from './projectArchive.ts?worker&inline';

/*
 * Project files take a canvas to another device or account. They are zip archives with the canvas's records, its
 * pictures and the state of its AI panel. The manifest says where each picture is and what it belongs to.
 */

const inArchive = <T = ArchiveTexts>(task: ArchiveTask, signal?: AbortSignal) =>
  runTask<T>(new ProjectArchive(), task, signal);

const manifestName = 'manifest.json';
const previewName = 'entry/preview.png';
/** Files in every archive. The keys are their names in the manifest. */
const records = {
  entry: ['canvas_entry', 'entry/canvas_entry.json'],
  layers: ['layers_json', 'layers/layers.json'],
  ai_panel_state: ['ai_panel_state', 'ai/panel_state.json'],
  ai_history: ['ai_history', 'ai/history.json'],
} as const;

interface ResourceEntry {
  readonly kind: string;
  readonly archivePath: string;
  readonly logicalKey: string;
}

/** Replaces characters that aren't allowed in file names everywhere. */
function exportFileName(name: string): string {
  const safe = name
    .trim()
    .replaceAll(/[\\/:*?"<>|\n\r\t]/g, '_')
    .replaceAll(/_+/g, '_')
    .replaceAll(/^_|_$/g, '');
  return Array.from(safe).slice(0, 80).join('') || '画布';
}

type ProjectRequests = Pick<ExportRequests, 'exportProjectFile'>;

/** The drawing page shares the exported file and then removes it. */
export const projectRequests: ProjectRequests = {
  async exportProjectFile({ canvasId }) {
    if (!canvasId) return { ok: false, error: 'canvasId 为空' };
    try {
      const path = await buildProjectFile(canvasId);
      const fileBytes = (await readFile(path))?.size ?? 0;
      if (fileBytes === 0) return { ok: false, error: '工程文件为空' };
      return { ok: true, filePath: path, fileName: fileName(path), fileBytes };
    } catch (error) {
      logTaggedError('原生设置业务桥', 'exportProjectFile', `导出失败 canvasId=${canvasId}`, error);
      return { ok: false, error: userMessage(error) ?? '工程文件导出失败' };
    }
  },
};

async function buildProjectFile(canvasId: string): Promise<string> {
  const canvas = await CanvasStorage.findCanvasById(canvasId);
  if (!canvas) throw new Problem('作品不存在，无法导出工程文件');
  const path = joinPath(await temporaryFolder(), `${exportFileName(canvas.name)}.zenva`);
  // `readFiles` keeps saves out, so that records and pictures match.
  const archive = await readFiles(canvasId, async () =>
    inArchive<Blob>({ action: 'pack', entries: await entriesOf(canvas) }),
  );
  await writePassingFile(path, archive);
  return path;
}

async function entriesOf(canvas: CanvasDocumentMeta): Promise<readonly ArchiveEntry[]> {
  const stored = await loadCanvasLayers(canvas.id);
  const { generatedImages, ...panel } = await loadAiState(canvas.id);
  const { layers = [], background, selectedLayerId } = stored ?? {};
  // People keep these files as backups, so it must be possible to import them again.
  checkImportLimits(canvas, layers.length, picturesOf(layers), '导出后将无法再次导入，请先合并一些图层');
  const resources: ResourceEntry[] = Object.entries(records).map(([logicalKey, [kind, archivePath]]) => ({
    kind,
    archivePath,
    logicalKey,
  }));
  const files: ArchiveEntry[] = [];
  const add = async (kind: string, logicalKey: string, archivePath: string, stored: unknown) => {
    const from = typeof stored === 'string' && stored.trim() ? resolveStoredPath(stored.trim()) : undefined;
    if (!from || !(await fileExists(from))) return;
    resources.push({ kind, archivePath, logicalKey });
    files.push({ name: archivePath, from });
  };
  const ownFolder = `${imageFolderOf(canvas.id)}/`;
  /** Pictures outside the canvas's folder may have the same name, so theirs includes the layer's id. */
  const placeOf = (path = '', id: string) => {
    const start = path.indexOf(ownFolder);
    return start < 0 ? `${id}/${fileName(path)}` : path.slice(start + ownFolder.length);
  };
  for (const { id, name, imagePath, smartSourcePath } of layers) {
    if (imagePath && !(await isLayerPngIntact(resolveStoredPath(imagePath))))
      throw new Problem(`图层“${name}”的画面已损坏，请重新打开画布进行修复，然后再导出`);
    await add('layer_png', `layer_image:${id}`, `layers/files/${placeOf(imagePath, id)}`, imagePath);
    const smartPlace = `layers/smart_sources/${placeOf(smartSourcePath, id)}`;
    await add('smart_source', `smart_source:${id}`, smartPlace, smartSourcePath);
  }
  await add('preview', 'preview', previewName, canvas.previewImagePath);
  for (const [i, { imagePath }] of generatedImages.entries()) {
    await add('ai_history_image', `ai_history:${i}`, `ai/generated/${i}/${nameIn(imagePath)}`, imagePath);
  }
  for (const [i, { localPath }] of panel.referenceImages.entries()) {
    await add(
      'ai_reference_image',
      `ai_reference:${i}`,
      `ai/references/${i}/${nameIn(localPath)}`,
      localPath,
    );
  }
  const json = (name: string, value: JsonMap) => ({ name, text: JSON.stringify(value) });
  const { name: canvasName, width: canvasWidth, height: canvasHeight } = canvas;
  return [
    json(manifestName, {
      formatVersion: 1,
      canvasName,
      canvasWidth,
      canvasHeight,
      resourceEntries: resources,
    }),
    json(records.entry[1], CanvasDocumentMeta.toJson(canvas)),
    json(records.layers[1], {
      selectedLayerId: selectedLayerId ?? null,
      background: background ? LayerInfo.toJson(background) : null,
      layers: layers.map((layer) => LayerInfo.toJson(layer)),
    }),
    json(records.ai_panel_state[1], {
      ...panel,
      selectedWorkflowId: panel.selectedWorkflowId ?? null,
      uploadCache: panel.uploadCache ?? null,
    }),
    json(records.ai_history[1], { generatedImages }),
    ...files,
  ];
}

const picturesOf = (layers: readonly LayerInfo[]): readonly Size[] =>
  layers.map(({ imageWidth = 0, imageHeight = 0 }) => ({ width: imageWidth, height: imageHeight }));

const nameIn = (path: unknown) => (typeof path === 'string' ? fileName(path) : '');

const map = v.record(v.string(), v.unknown());
const maps = v.array(map);
const text = v.pipe(v.nullish(v.union([v.string(), v.number(), v.boolean()]), ''), v.transform(String));

/** Anything but a list counts as an empty one. */
const anyList = v.pipe(
  v.unknown(),
  v.transform((list) => (Array.isArray(list) ? (list as readonly unknown[]) : [])),
);

const manifestSchema = v.object({
  formatVersion: v.optional(v.number()),
  canvasWidth: v.optional(v.number()),
  canvasHeight: v.optional(v.number()),
  resourceEntries: v.optional(
    v.pipe(anyList, v.array(v.object({ archivePath: text, logicalKey: text }))),
    [],
  ),
});

const layersSchema = v.object({
  selectedLayerId: v.nullish(text),
  background: v.fallback(v.nullish(map), null),
  layers: v.optional(v.pipe(anyList, maps), []),
});

/** Fields may be missing, but a damaged one fails the import. */
const panelSchema = v.object({
  workflowRedrawMap: v.nullish(v.record(v.string(), v.number())),
  referenceImages: v.nullish(maps),
});
const historySchema = v.object({ generatedImages: v.nullish(maps) });

/** Creates a canvas from a project file of any account and resolves to its id. */
export async function importProjectArchive(path: string, signal?: AbortSignal): Promise<string> {
  const names = [manifestName, ...Object.values(records).map(([, name]) => name)];
  const texts = await inArchive({ action: 'read', path, names }, signal);
  if (texts[0] === undefined) throw new Problem('工程文件缺少 manifest.json');
  const [manifest, entry, stack, panel, history] = readRecords(texts);
  const { resourceEntries } = manifest;
  const width = manifest.canvasWidth || entry.width;
  const height = manifest.canvasHeight || entry.height;
  checkImportLimits({ width, height }, stack.layers.length, []);

  const canvas = await makeCanvas(async (id) => {
    const files: ExtractedFile[] = [];
    const take = (logicalKey: string, to?: string): string | undefined => {
      const resource = resourceEntries.find((candidate) => candidate.logicalKey === logicalKey);
      const place = resource && safePlace(resource.archivePath);
      if (!place) return undefined;
      const stored = to ?? `${imageFolderOf(id)}/${place}`;
      files.push({ name: resource.archivePath, to: resolveStoredPath(stored), isLayer: to !== undefined });
      return stored;
    };
    const layers = uniqueLayers(stack.layers).map(({ layer, storedId }) => ({
      ...layer,
      imagePath: take(`layer_image:${storedId}`, checkpointSlotPath(id, layer.id)),
      smartSourcePath: take(`smart_source:${storedId}`),
      tempId: undefined,
    }));
    const withPath = (items: readonly JsonMap[], key: string, field: string) =>
      items.map((item, i) => ({ ...item, [field]: take(`${key}:${i}`) ?? '' }));
    const ai = readAiState({ ...panel, ...history });
    const aiState = {
      ...ai,
      referenceImages: withPath(ai.referenceImages, 'ai_reference', 'localPath'),
      generatedImages: withPath(ai.generatedImages, 'ai_history', 'imagePath'),
    };
    const previewPath = joinPath(folders.documents, imageFolderOf(id), 'preview.png');
    files.push({ name: previewName, to: previewPath });
    await inArchive({ action: 'extract', path, files }, signal);

    const whole = await Promise.all(layers.map(checkPicture));
    checkImportLimits({ width, height }, whole.length, picturesOf(whole));
    const selectedIndex = stack.layers.findIndex(
      ({ id: storedId }) => String(storedId) === stack.selectedLayerId,
    );
    await resetCanvasLayerStore(id, {
      background: stack.background
        ? { ...LayerInfo.fromJson(stack.background), isBackground: true }
        : LayerInfo.createBackground(),
      layers: whole,
      selectedLayerId: whole[selectedIndex]?.id,
    });
    await saveAiState(id, aiState);
    const preview = await readBytes(previewPath);
    await removeFile(previewPath);
    return { name: entry.name, width, height, preview };
  }, signal);
  return canvas.id;
}

function readRecords(texts: readonly (string | undefined)[]) {
  try {
    const [manifest, entry, stack, panel = {}, history = {}] = texts.map(
      (json) => json && (JSON.parse(json) as unknown),
    );
    return [
      v.parse(manifestSchema, manifest),
      CanvasDocumentMeta.fromJson(v.parse(map, entry)),
      v.parse(layersSchema, stack),
      { ...v.parse(map, panel), ...v.parse(panelSchema, panel) },
      { ...v.parse(map, history), ...v.parse(historySchema, history) },
    ] as const;
  } catch (error) {
    throw new Problem('工程文件已损坏，无法导入', { cause: error });
  }
}

/** Undefined for a path that leads out of the canvas's folder. */
function safePlace(archivePath: string): string | undefined {
  const parts = archivePath.trim().replaceAll('\\', '/').split('/').filter(Boolean);
  return parts.length > 0 && !parts.some((part) => part === '.' || part === '..')
    ? parts.join('/')
    : undefined;
}

/** Replaces duplicate ids, and those that aren't safe in paths. */
function uniqueLayers(stored: readonly JsonMap[]) {
  const used = new Set<string>();
  return stored.map((json, i) => {
    const layer = LayerInfo.fromJson(json);
    const id = isPlainName(layer.id) && !used.has(layer.id) ? layer.id : newLayerId(i);
    used.add(id);
    return { layer: { ...layer, id }, storedId: layer.id };
  });
}

/** A layer without a picture in the archive is empty. */
async function checkPicture(layer: LayerInfo): Promise<LayerInfo> {
  const { smartSourcePath } = layer;
  const hasSource = smartSourcePath !== undefined && (await fileExists(resolveStoredPath(smartSourcePath)));
  const kept = { ...layer, ...(!hasSource && { smartSourcePath: undefined, smartSourceLive: false }) };
  const png = await findLayerPng(layer);
  if (!png) return LayerInfo.withoutPixels(kept);
  checkImportLimits(png, 1, [png]);
  return { ...kept, imageWidth: png.width, imageHeight: png.height };
}
