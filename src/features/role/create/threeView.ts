import {
  createTask,
  fetchWorkflows,
  followTask,
  retryWhenReachable,
  uploadComfyImage,
  type AiWorkflow,
} from '../../../ai/comfy.ts';
import { persistThreeView } from '../../../ai/externalApply.ts';
import { referenceWorkflow } from '../../../ai/panelSettings.ts';
import { maxReferences } from '../../../ai/references.ts';
import type { MediaAsset } from '../../../community/roles/roles.ts';
import { TrackingService } from '../../../core/analytics.ts';
import { isLocalFile } from '../../../core/files.ts';
import { AppLogger, logTaggedInfo, logTaggedWarning } from '../../../core/log.ts';
import { Problem } from '../../../core/problem.ts';
import { Controller, controllerProvider } from '../../../core/state.ts';
import { prepareForUpload } from '../../../data/upload.ts';
import { fetchPicture } from '../../../media/pictureBytes.ts';

/* The AI draws one picture of a role from the front, the side and the back, based on the role's pictures. */

export const threeViewSize = { width: 1024, height: 768 };

export const roleThreeViewPrompt =
  '依据上传参考图像，生成角色标准三视图（正视图、侧视图、后视图）。硬性要求：角色外貌、穿搭、色彩、装饰完全复刻参考图，禁止自主修改设计；正交视图，无镜头透视畸变，人物高度三张视图保持一致；纯白色空白背景，不要环境、光影、特效；统一画风，和原图艺术风格完全匹配；三张视图整齐排布在一张画布上。禁止扭曲五官、更改服装、增加道具、景深、阴影、复杂背景、文字、水印。';

export const picturesIn = <T extends Pick<MediaAsset, 'type' | 'source'>>(media: readonly T[]) =>
  media.filter(({ type, source }) => type === 'image' && source.trim() !== '');

const messages = {
  reference_empty: '请先添加角色形象图片',
  reference_missing: '参考图文件不存在，请重新选择',
  reference_load_failed: '参考图加载失败，请重新选择',
  workflow_empty: '参考图生成服务暂不可用，请稍后重试',
  workflow_not_found: '参考图生成服务暂不可用，请稍后重试',
  cancelled: '已取消生成',
  generate_failed: '生成失败，请稍后重试',
  invalid_workflow_template: '参考图生成服务配置异常，请稍后重试',
} as const;

class RoleThreeViewGenerationError extends Problem {
  declare readonly code: keyof typeof messages;

  constructor(code: keyof typeof messages, cause?: unknown) {
    super(messages[code], { cause, code });
  }
}

interface ThreeView {
  readonly imagePath: string;
  readonly taskId: string;
}

const tag = '角色三视图';

const RoleThreeViewGenerationService = {
  /** Progress goes from 0 to 1. */
  async generate(
    media: readonly MediaAsset[],
    signal: AbortSignal,
    onProgress: (progress: number, workflow: AiWorkflow) => void,
  ): Promise<ThreeView> {
    const pictures = picturesIn(media).slice(0, maxReferences + 1);
    if (pictures.length === 0) throw new RoleThreeViewGenerationError('reference_empty');
    logTaggedInfo(tag, 'generate', `开始准备生成，参考图数量: ${pictures.length}`);
    const workflow = await findWorkflow();
    onProgress(0.05, workflow);
    const keys: string[] = [];
    for (const { source } of pictures) {
      const picture = await prepareForUpload(await load(source.trim()), { mayMove: false });
      signal.throwIfAborted();
      const name = `role_three_view_${Date.now()}_${keys.length}.${picture.type.replace('image/', '')}`;
      keys.push(await uploadComfyImage(picture, name, { signal }));
      signal.throwIfAborted();
      onProgress(0.05 + (0.25 * keys.length) / pictures.length, workflow);
    }
    const [objectKey, ...referenceKeys] = keys;
    const order = {
      objectKey: objectKey!,
      referenceKeys,
      workflowId: workflow.id,
      taskType: workflow.taskType,
      prompt: roleThreeViewPrompt,
      size: threeViewSize,
      strength: workflow.denoise,
    };
    const taskId = await createTask(order, signal);
    try {
      const url = await followTask(taskId, signal, (part) => onProgress(0.3 + 0.65 * part, workflow));
      const imagePath = await persistThreeView(await retryWhenReachable(() => fetchPicture(url), signal));
      onProgress(1, workflow);
      return { imagePath, taskId };
    } catch (error) {
      throw signal.aborted ? new RoleThreeViewGenerationError('cancelled') : mapError(error);
    }
  },
};

async function findWorkflow(): Promise<AiWorkflow> {
  const workflows = await fetchWorkflows(threeViewSize);
  if (workflows.length === 0) throw new RoleThreeViewGenerationError('workflow_empty');
  const workflow = referenceWorkflow(workflows);
  if (workflow) return workflow;
  logTaggedWarning(tag, 'findWorkflow', `未找到参考图工作流，可用工作流数量: ${workflows.length}`);
  throw new RoleThreeViewGenerationError('workflow_not_found');
}

async function load(source: string): Promise<Blob> {
  try {
    return await fetchPicture(source);
  } catch (error) {
    const isHere = isLocalFile(source);
    throw new RoleThreeViewGenerationError(isHere ? 'reference_missing' : 'reference_load_failed', error);
  }
}

function mapError(error: unknown): RoleThreeViewGenerationError {
  const isTemplate = /INVALID_WORKFLOW_TEMPLATE|参考图工作流缺少|title=image1/.test(String(error));
  logTaggedWarning(
    tag,
    '_mapError',
    `${isTemplate ? '参考图工作流模板配置' : '生成链路'}异常: ${String(error)}`,
  );
  return new RoleThreeViewGenerationError(
    isTemplate ? 'invalid_workflow_template' : 'generate_failed',
    error,
  );
}

interface RoleThreeViewGenerateState {
  readonly isGenerating: boolean;
  readonly progress: number;
  /** From the service, to be shown with the result. */
  readonly notice?: string | undefined;
  readonly resultPath?: string | undefined;
  readonly errorMessage?: string | undefined;
}

const idle: RoleThreeViewGenerateState = { isGenerating: false, progress: 0 };

class RoleThreeViewGenerateController extends Controller<RoleThreeViewGenerateState> {
  #stop: AbortController | undefined;
  /** A result that the user has not applied. */
  #unused: { readonly taskId: string; readonly seconds: number } | undefined;

  override build(): RoleThreeViewGenerateState {
    this.ref.onDispose(() => {
      this.#stop?.abort();
      if (this.#unused) report('success', this.#unused);
    });
    return idle;
  }

  async generate(media: readonly MediaAsset[]): Promise<void> {
    if (this.state.isGenerating) return;
    if (media.length === 0) {
      this.state = { ...idle, errorMessage: '请先添加角色形象图' };
      return;
    }
    const stop = new AbortController();
    this.#stop = stop;
    this.#unused = undefined;
    this.state = { ...idle, isGenerating: true };
    const begun = performance.now();
    try {
      const made = await RoleThreeViewGenerationService.generate(media, stop.signal, (progress, workflow) => {
        if (!stop.signal.aborted) {
          this.state = { isGenerating: true, progress, notice: workflow.generationNotice };
        }
      });
      if (stop.signal.aborted) return;
      const seconds = Math.trunc((performance.now() - begun) / 1000);
      this.#unused = { taskId: made.taskId, seconds };
      this.state = { ...this.state, isGenerating: false, progress: 1, resultPath: made.imagePath };
      logTaggedInfo(tag, 'generate', `生成完成，任务ID: ${made.taskId}，耗时: ${seconds}秒`);
    } catch (error) {
      if (stop.signal.aborted) return;
      AppLogger.error(`[${tag}][RoleThreeViewGenerateController.generate] 生成失败`, error);
      const isKnown = error instanceof RoleThreeViewGenerationError;
      report('failed', isKnown ? { code: error.code } : {});
      this.state = { ...idle, errorMessage: isKnown ? error.message : messages.generate_failed };
    }
  }

  cancel(): void {
    if (!this.state.isGenerating) return;
    this.#stop?.abort();
    report('cancelled', { code: 'cancelled' });
    this.state = { ...idle, errorMessage: messages.cancelled };
  }

  /** Marks the result as applied. */
  take(): string | undefined {
    this.#unused = undefined;
    return this.state.resultPath;
  }
}

export const roleThreeViewGenerateControllerProvider = controllerProvider(
  'roleThreeViewGenerateControllerProvider',
  () => new RoleThreeViewGenerateController(),
  { lifetime: 'watched' },
);

interface Outcome {
  readonly taskId?: string;
  readonly seconds?: number;
  readonly code?: string;
}

function report(result: 'success' | 'failed' | 'cancelled', { taskId, seconds, code }: Outcome): void {
  TrackingService.track('role_generate_result', {
    ...(taskId !== undefined && { task_id: taskId }),
    ...(seconds !== undefined && { duration_bucket: durationBucket(seconds) }),
    result,
    ...(code !== undefined && { error_code: code }),
    applied: false,
  });
}

function durationBucket(seconds: number): string {
  if (seconds < 15) return '0_14s';
  if (seconds < 30) return '15_29s';
  return seconds > 59 ? '60s_plus' : '30_59s';
}
