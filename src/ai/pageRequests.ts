import { authControllerProvider, isLoggedIn } from '../account/session/authController.ts';
import { endSession } from '../account/session/endSession.ts';
import { notifyPage } from '../core/drawing/pageMessages.ts';
import type { AiPanelState, AiReferences, AiRequests } from '../core/host/drawingPage/ai.ts';
import type { PageSession } from '../core/host/drawingPage/session.ts';
import { fileExists, joinPath, openTemporaryFolder, writeFile } from '../core/files.ts';
import { drawingPage } from '../core/host/drawingPage.ts';
import { toByteList } from '../core/json.ts';
import { HostError, missingHandler } from '../core/host/channel.ts';
import { logTaggedInfo, logTaggedWarning } from '../core/log.ts';
import type { Size } from '../core/pixels/geometry.ts';
import { container } from '../core/state.ts';
import { cutOut } from './cutOut.ts';
import { defaultStrength, taskTypeOf, type AiWorkflow } from './comfy.ts';
import { generationProvider, isGenerating, type Generation } from './generation.ts';
import { aiHistoryProvider } from './history.ts';
import { panelSettingsProvider, selectedWorkflow, strengthOf } from './panelSettings.ts';
import { maxReferences, referenceImagesProvider } from './references.ts';
import type { InpaintMask } from './maskPicture.ts';

/*
 * For hosts whose drawing page has an AI panel of its own: answers its requests, and sends it updates. It shows the
 * same state as the app's panel. Our own drawing pages have the app's panel instead, and send none of these requests.
 */

const tag = '原生AI业务桥';

const isPhoneBound = () => container.read(authControllerProvider).value?.user?.hasBoundPhone === true;

const phoneRefusal = { requiresPhoneBinding: true, error: '请先绑定手机号后再使用该功能' } as const;

const generationOf = (canvasId: string) => container.controller(generationProvider(canvasId));
const settingsOf = (canvasId: string) => container.controller(panelSettingsProvider(canvasId));

/** Sends updates about the current run to the page that has started it. */
let watch: { readonly canvasId: string; readonly requestId: string; readonly stop: () => void } | undefined;

export const aiRequests: AiRequests = {
  async requestAiGeneration({ canvasId, sessionId, requestId = '', ...given }) {
    const { prompt = '', workflowId = '', triggeredByRealtime = false, cfgScale = defaultStrength } = given;
    const picture = toByteList(given.workImageBytes) as Uint8Array<ArrayBuffer> | undefined;
    if (!workflowId || !picture?.length) return { accepted: false, error: '生成参数不完整' };
    if (!triggeredByRealtime && !prompt.trim()) return { accepted: false, error: '请输入提示词' };
    if (!isPhoneBound()) return { accepted: false, ...phoneRefusal };
    const generation = generationOf(canvasId);
    generation.abort();
    sendRunUpdates({ canvasId, sessionId }, requestId);
    const known = settingsOf(canvasId).state.workflows.find(({ id }) => id === workflowId);
    const request = {
      workflow: { ...known, id: workflowId, taskType: taskTypeOf(given.taskType) },
      prompt: prompt.trim() || known?.defaultPrompt || ' ',
      strength: cfgScale,
      isRealtime: triggeredByRealtime,
      source: 'android_native',
    } as const;
    const document = { width: given.documentWidth ?? 1024, height: given.documentHeight ?? 1024 };
    const run = generation.start(request, {
      document,
      picture: async () => picture,
      mask: async () => readSelectionMask(given),
      isolate: async (mask) => {
        await addSelectionLayer({ canvasId, sessionId }, await cutOut(picture, mask, document));
        // The page has no request to remove it again.
        return async () => undefined;
      },
    });
    // Answer when the task has started. The rest is sent as notices.
    const begun = new Promise<void>((resolve) => {
      const stop = container.listen(generationProvider(canvasId), ({ status }) => {
        if (status === 'preparing') return;
        stop();
        resolve();
      });
      void run.then(() => {
        stop();
        resolve();
      });
    });
    await begun;
    const { status, taskId = null, error = null } = generation.state;
    const accepted = status !== 'error' && taskId !== null;
    return { accepted, taskId, error: accepted ? null : (error ?? '生成失败') };
  },

  async cancelAiGeneration({ canvasId, requestId }) {
    if (requestId && watch && watch.requestId !== requestId) return { cancelled: false };
    generationOf(canvasId).abort();
    return { cancelled: true };
  },

  async toggleAiRealtime({ canvasId, enabled, isGenerating = false, workflowId = '' }) {
    const generation = generationOf(canvasId);
    if (!workflowId) return { enabled: false, needDialog: false, error: '实时绘制参数不完整' };
    if (enabled && !isPhoneBound()) return { enabled: false, needDialog: false, ...phoneRefusal };
    const workflow = settingsOf(canvasId).state.workflows.find(({ id }) => id === workflowId);
    if (enabled && !workflow?.isRealtimeSupported) {
      return { enabled: false, needDialog: false, unsupported: true, error: '当前模型不支持实时绘制' };
    }
    if (enabled && isGenerating) return { enabled: false, needDialog: true };
    generation.setRealtime(enabled ? workflowId : undefined);
    return { enabled, needDialog: false };
  },

  async abortAndEnableAiRealtime({ canvasId, workflowId = '' }) {
    if (!workflowId) return { enabled: false, error: '实时绘制参数不完整' };
    if (!isPhoneBound()) return { enabled: false, ...phoneRefusal };
    const generation = generationOf(canvasId);
    generation.abort();
    generation.setRealtime(workflowId);
    return { enabled: true };
  },

  /** The page switches by itself when the run has ended. */
  async switchAiRealtimeAfterComplete() {
    return isPhoneBound() ? { ok: true } : { ok: false, ...phoneRefusal };
  },

  async selectAiWorkflow({ canvasId, workflowId, documentWidth: width = 0, documentHeight: height = 0 }) {
    if (!workflowId) return { ok: false };
    const settings = settingsOf(canvasId);
    if (width > 0 && height > 0) await settings.load({ width, height });
    settings.select(workflowId);
    const { prompt, cfgScale, workflowName, workflows } = settingsPayload(canvasId);
    const answer = { ok: true, workflowId, prompt, cfgScale } as const;
    return width > 0 && height > 0 ? { ...answer, workflowName, workflows } : answer;
  },

  async updateAiPrompt({ canvasId, prompt = '' }) {
    settingsOf(canvasId).setPrompt(prompt);
    return { ok: true };
  },

  async updateAiCfgScale({ canvasId, cfgScale = defaultStrength }) {
    settingsOf(canvasId).setStrength(cfgScale);
    return { ok: true };
  },

  async selectAiHistory({ canvasId, imagePath }) {
    const generation = generationOf(canvasId);
    if (generation.isBusy) {
      return { ok: false, rejected: true, reason: 'generating', message: '图片生成中，请等待完成' };
    }
    container.controller(aiHistoryProvider(canvasId)).select(imagePath || undefined);
    if (imagePath) generation.show(imagePath);
    return { ok: true, imagePath: imagePath ?? null };
  },

  async addAiReferenceImages({ canvasId, localImagePath = '', localImagePaths }) {
    const references = container.controller(referenceImagesProvider(canvasId));
    const answer = (error?: string) => ({
      ok: error === undefined,
      canvasId,
      ...(error !== undefined && { error }),
      ...referencesPayload(canvasId),
    });
    if (references.state.images.length >= maxReferences) return answer();
    const several = Array.isArray(localImagePaths)
      ? localImagePaths.map((path) => String(path ?? '').trim())
      : [];
    const paths = localImagePath.trim() ? [localImagePath.trim()] : several.filter(Boolean);
    if (paths.length === 0) return answer('添加参考图必须由原生页先完成选图');
    const found = await Promise.all(paths.map(fileExists));
    const files = paths.filter((_, index) => found[index]);
    if (files.length === 0) return answer('读取图片失败，请重试');
    await references.add(files);
    return answer();
  },

  async removeAiReferenceImage({ canvasId, imageId }) {
    if (!imageId) return { ok: false, error: '删除参考图参数不完整' };
    await container.controller(referenceImagesProvider(canvasId)).remove(imageId);
    return { ok: true, canvasId, ...referencesPayload(canvasId) };
  },

  async checkPhoneBinding({ canvasId }) {
    const bound = isPhoneBound();
    logTaggedInfo(tag, '_checkPhoneBinding', `AI 操作前检查手机号绑定 canvasId=${canvasId} bound=${bound}`);
    return { bound };
  },

  async refreshBoundUser() {
    await container.controller(authControllerProvider).refreshUserDeduped();
    return { bound: isPhoneBound() };
  },

  async completePhoneBindingLogin() {
    // Not awaited: this saves and closes the page, which is still waiting for the answer.
    void endSession('clear', '/login');
    return { ok: true };
  },
};

async function addSelectionLayer(session: PageSession, selected: Blob): Promise<void> {
  const time = Date.now();
  const folder = await openTemporaryFolder();
  try {
    const pngPath = joinPath(folder.path, `nc_ai_isolation_${session.canvasId}_${time}.png`);
    await writeFile(pngPath, selected);
    await drawingPage.call('createLayerWithImageOnSession', {
      protocolVersion: 1,
      ...session,
      requestId: `isolation_${time}`,
      pngPath,
      uponLayerId: -1,
      layerName: '选区图层',
      switchToLayer: true,
    });
  } finally {
    await folder.release();
  }
}

type MaskRequest = Partial<Parameters<AiRequests['requestAiGeneration']>[0]>;

function readSelectionMask(request: MaskRequest): InpaintMask | undefined {
  const { selectionMaskX: left = 0, selectionMaskY: top = 0 } = request;
  const { selectionMaskW: width = 0, selectionMaskH: height = 0 } = request;
  const pixels = toByteList(request.selectionMaskRgba);
  if (!pixels || width < 1 || height < 1 || pixels.length < width * height * 4) return undefined;
  return {
    left,
    top,
    width,
    height,
    values: Uint8Array.from({ length: width * height }, (_, i) => pixels[i * 4 + 3]!),
  };
}

function settingsPayload(canvasId: string) {
  const { state } = settingsOf(canvasId);
  const workflow = selectedWorkflow(state);
  return {
    workflowsLoading: state.isLoading,
    prompt: (workflow && state.prompts[workflow.id]) ?? '',
    cfgScale: strengthOf(state),
    workflowId: workflow?.id ?? null,
    workflowName: workflow?.name ?? null,
    workflows: state.workflows.map(
      ({ id, name, denoise, isRealtimeSupported, taskType, generationNotice }: AiWorkflow) => ({
        id,
        name,
        denoise,
        isRealtimeSupported,
        taskType,
        generationNotice,
      }),
    ),
  };
}

function referencesPayload(canvasId: string): AiReferences {
  const { images, isRestoring } = container.read(referenceImagesProvider(canvasId));
  return {
    referenceImages: images.map(({ id, localPath, uploadProgress = null, uploadError = null }) => ({
      id,
      localPath,
      uploadProgress,
      uploadError,
    })),
    referenceImagesRestoring: isRestoring,
  };
}

/** The panel's content, as far as it has been loaded. */
function panelOf(canvasId: string): AiPanelState {
  const { imagePath } = generationOf(canvasId).state;
  const { items, selectedPath, isLoading } = container.read(aiHistoryProvider(canvasId));
  return {
    ...settingsPayload(canvasId),
    ...referencesPayload(canvasId),
    historyLoading: isLoading,
    historyItems: items.map((item) => ({ imagePath: item.imagePath, prompt: item.prompt ?? null })),
    selectedHistoryPath: selectedPath ?? null,
    previewImagePath: imagePath ?? selectedPath ?? null,
  };
}

/** The panel's content when the page opens. What is still loading follows in notices. */
export function initialPanelOf(canvasId: string) {
  const { state } = generationOf(canvasId);
  return {
    ...panelOf(canvasId),
    isGenerating: isGenerating(state),
    generationStatus: state.status,
    isRealtimeDrawingEnabled: state.isRealtime,
  };
}

const pushDelayMs = 180;

/** Sends changes of the panel to the page until the returned function is called. */
export function sendPanelUpdates(
  session: PageSession,
  size: Size,
  creationMode: string | undefined,
): () => void {
  const { canvasId } = session;
  let count = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const push = (what: 'initial' | 'ref') => {
    clearTimeout(timer);
    count += 1;
    timer = setTimeout(() => {
      const requestId = `panel_${what}_${count}`;
      const notice = { protocolVersion: 1, requestId, ...session, ...panelOf(canvasId) } as const;
      notifyPage('aiPanelStateChanged', notice).catch(ignoreMissingPanel);
    }, pushDelayMs);
  };
  // This also keeps the state while the app's panel is closed: realtime drawing needs the settings then.
  const stops = [
    container.listen(panelSettingsProvider(canvasId), () => push('initial')),
    container.listen(aiHistoryProvider(canvasId), () => push('initial')),
    container.listen(referenceImagesProvider(canvasId), () => push('ref')),
  ];
  if (isLoggedIn()) void settingsOf(canvasId).load(size, creationMode);
  return () => {
    clearTimeout(timer);
    for (const stop of stops) stop();
    if (watch?.canvasId !== canvasId) return;
    watch.stop();
    watch = undefined;
  };
}

function sendRunUpdates(session: PageSession, requestId: string): void {
  const { canvasId } = session;
  watch?.stop();
  const push = (next: Generation, last?: Generation) => {
    const { status, imagePath, error } = next;
    if (last && status === last.status && imagePath === last.imagePath && error === last.error) return;
    const wasBusy = last !== undefined && isGenerating(last);
    notifyPage('aiGenerationStateChanged', {
      protocolVersion: 1,
      requestId,
      ...session,
      status,
      imageUrl: imagePath ?? null,
      error: error ?? null,
      refreshPanel: wasBusy && status === 'idle' && imagePath !== undefined,
    }).catch(ignoreMissingPanel);
  };
  watch = { canvasId, requestId, stop: container.listen(generationProvider(canvasId), push) };
  push(generationOf(canvasId).state);
}

function ignoreMissingPanel(error: unknown): void {
  // Pages without an AI panel don't listen. A panel that is closed now may open later, so it gets the next change.
  if (error instanceof HostError && error.code === missingHandler) return;
  logTaggedWarning(tag, '_pushGenerationState', `推送 AI 状态失败: ${String(error)}`);
}
