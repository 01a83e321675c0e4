import { readAiState, saveAiState } from '../../../ai/aiState.ts';
import { fetchWorkflows } from '../../../ai/comfy.ts';
import { referenceWorkflow } from '../../../ai/panelSettings.ts';
import { cacheReferenceImage, mostReferences } from '../../../ai/references.ts';
import { makeCanvas, reportCreation, type NewCanvas } from '../../../canvas/documents/canvasLifecycle.ts';
import type { CanvasDocumentMeta } from '../../../canvas/documents/canvasList.ts';
import { resetCanvasLayerStore } from '../../../canvas/layers/layerStore.ts';
import { AppLogger } from '../../../core/log.ts';
import { fetchPicture } from '../../../media/pictureBytes.ts';
import { Refusal } from '../../../ui/submit.ts';

/* Canvases that are opened for a role: they begin with its pictures as references of the AI. */

/** A picture of the role: an address, or the path of a file. */
interface RolePicture {
  readonly source: string;
  readonly objectKey?: string | null;
}

interface RoleCanvas extends NewCanvas {
  readonly pictures: readonly RolePicture[];
  /** What the AI is to make of them, unless the person says otherwise. */
  readonly prompt?: string;
  /** Said where a picture can't be had. */
  readonly missingText: string;
  /** Notes what the canvas is for, in the same step. */
  readonly note: (canvasId: string, referencePath: string) => Promise<void> | void;
}

/** Creates such a canvas: whole, or nothing of it stays. */
export function createRoleCanvas(wanted: RoleCanvas): Promise<CanvasDocumentMeta> {
  const { pictures, prompt = '', missingText, note, source, ...canvas } = wanted;
  const create = async (canvasId: string) => {
    const referenceImages = await cachePictures(canvasId, pictures).catch((error: unknown) => {
      AppLogger.error(`[角色画板][createRoleCanvas] 参考图准备失败 canvasId=${canvasId}`, error);
      throw new Refusal(missingText);
    });
    const workflowId = await referenceWorkflowId(canvas);
    // An AI panel takes the words for "ref-dev" where another model takes its place.
    const workflowPromptMap = prompt ? { [workflowId]: prompt, 'ref-dev': prompt } : {};
    await resetCanvasLayerStore(canvasId);
    await saveAiState(
      canvasId,
      readAiState({ selectedWorkflowId: workflowId, workflowPromptMap, referenceImages }),
    );
    await note(canvasId, referenceImages[0]!.localPath);
    return { ...canvas, preview: undefined };
  };
  return reportCreation(source, canvas, () => makeCanvas(create));
}

async function cachePictures(canvasId: string, pictures: readonly RolePicture[]) {
  const cached = new Map<string, { readonly id: string; readonly localPath: string }>();
  for (const { source, objectKey } of pictures.slice(0, mostReferences)) {
    const picture = await cacheReferenceImage(canvasId, await fetchPicture(source.trim()));
    // The same picture counts once.
    cached.set(picture.id, { ...picture, ...(objectKey?.trim() && { objectKey: objectKey.trim() }) });
  }
  if (cached.size === 0) throw new Error('There is no picture');
  return [...cached.values()];
}

/** Offline, the panel finds out what there is when it can. */
async function referenceWorkflowId(size: NewCanvas | Omit<NewCanvas, 'source'>): Promise<string> {
  const workflows = await fetchWorkflows(size).catch(() => []);
  return referenceWorkflow(workflows)?.id ?? 'ref-dev';
}
