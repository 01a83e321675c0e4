import { keyOf, layerBox } from '../core/canvasRecords.ts';
import { folders, joinPath, removeFile } from '../core/files.ts';
import { asJsonMap, mapsIn, textOrEmpty, type JsonMap } from '../core/json.ts';
import { clamp } from '../core/pixels/geometry.ts';
import { preferences } from '../core/storage.ts';

/** The stored AI state of a canvas. Project files contain it, too. */
interface CanvasAiState {
  readonly prompt: string;
  readonly selectedWorkflowId: string | undefined;
  readonly workflowPromptMap: Readonly<Record<string, string>>;
  readonly workflowRedrawMap: Readonly<Record<string, number>>;
  /** The picture's path is in `localPath`. */
  readonly referenceImages: readonly JsonMap[];
  readonly uploadCache: { readonly sourceSignature: string; readonly objectKey: string } | undefined;
  /** The picture's path is in `imagePath`. */
  readonly generatedImages: readonly JsonMap[];
}

const names = {
  prompt: 'ai_prompt',
  selectedWorkflowId: 'ai_selected_workflow',
  workflowPromptMap: 'ai_workflow_prompt',
  workflowRedrawMap: 'ai_workflow_redraw',
  referenceImages: 'ai_reference_images',
  uploadCache: 'ai_upload_cache',
  generatedImages: 'ai_history_images',
} as const satisfies Record<keyof CanvasAiState, string>;

const fields = Object.keys(names) as (keyof CanvasAiState)[];

/** The storage key of a single field. */
export const aiKeyOf = (canvasId: string, field: keyof CanvasAiState) => keyOf(canvasId, names[field]);

export const historyFolderOf = (canvasId: string) => joinPath(folders.documents, 'ai_history', canvasId);

export const referenceFolderOf = (canvasId: string) =>
  joinPath(folders.support, 'new_canvas_ai_reference_images', canvasId.replaceAll(/[^\w-]/g, '_'));

/** The preference with the picture that was viewed last. */
export const lastViewedKeyOf = (canvasId: string) => `ai_panel_last_selected_history_${canvasId}`;

/** Removes files and preferences. The records are deleted with the canvas. */
export async function removeAiFiles(canvasId: string): Promise<void> {
  await removeFile(historyFolderOf(canvasId));
  await removeFile(referenceFolderOf(canvasId));
  preferences.remove(lastViewedKeyOf(canvasId));
}

export async function loadAiState(canvasId: string): Promise<CanvasAiState> {
  const values = await layerBox.getAll(fields.map((field) => aiKeyOf(canvasId, field)));
  return readAiState(Object.fromEntries(fields.map((field, i) => [field, values[i]])));
}

/** Skips empty fields: their stored values stay. */
export async function saveAiState(canvasId: string, state: CanvasAiState): Promise<void> {
  const isFilled = (value: unknown) =>
    value !== undefined && value !== '' && (typeof value !== 'object' || Object.keys(value!).length > 0);
  const records = fields.filter((field) => isFilled(state[field]));
  await layerBox.change(Object.fromEntries(records.map((field) => [aiKeyOf(canvasId, field), state[field]])));
}

/** Reads untrusted data, and drops whatever is invalid. */
export function readAiState(map: JsonMap): CanvasAiState {
  const entries = (value: unknown) => Object.entries(asJsonMap(value) ?? {}).filter(([key]) => key !== '');
  const uploadCache = asJsonMap(map.uploadCache);
  const sourceSignature = textOrEmpty(uploadCache?.sourceSignature);
  const objectKey = textOrEmpty(uploadCache?.objectKey);
  return {
    prompt: textOrEmpty(map.prompt),
    selectedWorkflowId: textOrEmpty(map.selectedWorkflowId) || undefined,
    workflowPromptMap: Object.fromEntries(
      entries(map.workflowPromptMap).map(([key, value]) => [key, textOrEmpty(value)]),
    ),
    workflowRedrawMap: Object.fromEntries(
      entries(map.workflowRedrawMap).flatMap(([key, value]) => {
        const strength = Number(textOrEmpty(value) || Number.NaN);
        return Number.isFinite(strength) ? [[key, clamp(strength, 0, 1)]] : [];
      }),
    ),
    referenceImages: mapsIn(map.referenceImages),
    uploadCache: sourceSignature && objectKey ? { sourceSignature, objectKey } : undefined,
    generatedImages: mapsIn(map.generatedImages),
  };
}
