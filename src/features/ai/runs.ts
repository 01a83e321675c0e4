import { generationProvider } from '../../ai/generation.ts';
import type { AiHistoryItem } from '../../ai/history.ts';
import {
  effectivePrompt,
  panelSettingsProvider,
  selectedWorkflow,
  strengthOf,
} from '../../ai/panelSettings.ts';
import { requirePhoneBinding } from '../../account/phone/requirePhoneBinding.ts';
import { isLoggedIn } from '../../account/session/authController.ts';
import type { Drawing } from '../../canvas/desk/drawing.ts';
import type { EngineEvent } from '../../core/drawing/engine.ts';
import { addStoredLayer } from '../../canvas/desk/storedLayer.ts';
import { perDrawing } from '../../canvas/desk/tool.ts';
import { closeOpenCanvas } from '../../canvas/opening/engineLock.ts';
import { TrackingService } from '../../core/analytics.ts';
import { joinPath, openTemporaryFolder, writeFile } from '../../core/files.ts';
import { AppLogger } from '../../core/log.ts';
import { goToLogin } from '../../core/navigation.ts';
import { Problem } from '../../core/problem.ts';
import { container, Controller } from '../../core/state.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showFailure, showOverlayToast } from '../../ui/notices.tsx';
import { CanvasSubject } from './canvasSubject.ts';
import { askHowToSwitch } from './NoticeCard.tsx';

interface Runs {
  readonly isApplying: boolean;
  /** A picture that came while the panel was closed. */
  readonly isNew: boolean;
}

/** How long a stroke waits for the next one, in milliseconds. */
const calm = 900;

/** Has pictures made of one open canvas, by hand or after each stroke, and lays them over it. */
class RunController extends Controller<Runs> {
  readonly #drawing: Drawing;
  readonly #canvasId: string;
  readonly #subject: CanvasSubject;
  #isPenDown = false;
  /** Something was drawn or wished for that no run has seen yet. */
  #isBehind = false;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Drawing in real time begins when the current run has ended. */
  #isRealtimeNext = false;

  constructor(drawing: Drawing) {
    super();
    this.#drawing = drawing;
    this.#canvasId = drawing.document.canvasId;
    this.#subject = new CanvasSubject(drawing, () => this.#isPenDown);
  }

  override build(): Runs {
    this.ref.onDispose(this.#drawing.engine.onEvent((event) => this.#followPen(event)));
    this.ref.onDispose(() => clearTimeout(this.#timer));
    return { isApplying: false, isNew: false };
  }

  get #generation() {
    return container.controller(generationProvider(this.#canvasId));
  }

  get #settings() {
    return container.read(panelSettingsProvider(this.#canvasId));
  }

  async generate(): Promise<void> {
    const workflow = selectedWorkflow(this.#settings);
    if (!workflow) return showOverlayToast('请先选择模型');
    // Refused there, and counted.
    if (!effectivePrompt(this.#settings)) return this.#start(false);
    TrackingService.track('canvas_ai_generate_click', {
      canvas_id: this.#canvasId,
      source: 'canvas',
      workflow_id: workflow.id,
    });
    if (!(await mayUseAi())) return;
    const { engine, toolbox } = this.#drawing;
    const isRepair = workflow.taskType === 2 && (await engine.tools.selection.read()) !== undefined;
    // What is being moved is on the picture where it lies now. A repair needs what is selected.
    if (!isRepair) await container.controller(toolbox).finish();
    await this.#start(false);
  }

  async #start(isRealtime: boolean): Promise<void> {
    const { ref } = this;
    const workflow = selectedWorkflow(this.#settings);
    if (!workflow) return;
    this.#isBehind = false;
    const order = {
      workflow,
      prompt: effectivePrompt(this.#settings),
      strength: strengthOf(this.#settings),
      isRealtime,
      source: 'canvas',
    } as const;
    const run = this.#generation.start(order, this.#subject);
    // Unless it was refused.
    if (this.#generation.isBusy) {
      this.#record((frame) => this.#drawing.app.ask('recordPlaybackAiLoading', frame));
    }
    const path = await run;
    if (!ref.isCurrent) return;
    const { status, error } = this.#generation.state;
    if (error && status !== 'error') {
      // It hasn't even begun.
      showOverlayToast(error);
      this.#generation.clearError();
    }
    if (path) {
      this.state = { ...this.state, isNew: true };
      const isOver = workflow.liesOverDrawing;
      this.#record(async (frame) => {
        const folder = await openTemporaryFolder();
        try {
          const imagePath = joinPath(folder.path, 'result.png');
          await writeFile(imagePath, await this.#subject.asShown(path, isOver));
          await this.#drawing.app.ask('recordPlaybackAiResult', { ...frame, imagePath });
        } finally {
          await folder.release();
        }
      });
    }
    if (this.#isRealtimeNext) await this.setRealtime(true);
    // What was wished for meanwhile is to be seen, too.
    else this.#plan();
  }

  abort(): void {
    this.#isRealtimeNext = false;
    if (this.#generation.abort()) showOverlayToast('已中止本次生成');
  }

  async setRealtime(isOn: boolean): Promise<void> {
    const workflow = selectedWorkflow(this.#settings);
    if (!workflow) return;
    if (isOn) {
      if (!workflow.isRealtimeSupported) return showOverlayToast('当前模型不支持实时绘制');
      if (!effectivePrompt(this.#settings)) return showOverlayToast('请输入提示词');
      if (!(await mayUseAi())) return;
      if (this.#generation.isBusy) {
        const choice = await askHowToSwitch();
        if (choice === undefined) return;
        if (choice === 'now') this.#generation.abort();
        else if (this.#generation.isBusy) {
          this.#isRealtimeNext = true;
          return showOverlayToast('当前任务完成后将开启实时绘制');
        }
      }
    }
    this.#isRealtimeNext = false;
    this.#generation.setRealtime(isOn ? workflow.id : undefined);
    // It follows the pen: what was drawn before waits for the next stroke.
    this.#isBehind = false;
    clearTimeout(this.#timer);
  }

  /** What is wished for has changed: in real time, that is seen like a stroke. */
  renew(): void {
    this.#isBehind = true;
    this.#plan();
  }

  /** Fills begin no run, nor do strokes during one: the next stroke brings them along. */
  #followPen({ type, data }: EngineEvent): void {
    if (type === 'strokeStarted' && data.source === undefined) {
      this.#isPenDown = true;
      clearTimeout(this.#timer);
    } else if ((type === 'strokeEnded' && data.source === undefined) || type === 'strokeCancelled') {
      this.#isPenDown = false;
      if (type === 'strokeEnded' && !this.#generation.isBusy) this.#isBehind = true;
      this.#plan();
    }
  }

  #plan(): void {
    clearTimeout(this.#timer);
    const isDue = () =>
      this.#isBehind && !this.#isPenDown && !this.#generation.isBusy && this.#generation.state.isRealtime;
    if (!isDue()) return;
    this.#timer = setTimeout(() => {
      if (isDue()) void this.#start(true);
    }, calm);
  }

  /** Lays a picture over the drawing, as a layer of its own. */
  async apply({ imagePath, taskId = '' }: AiHistoryItem): Promise<void> {
    if (this.state.isApplying) return;
    const { ref } = this;
    this.state = { ...this.state, isApplying: true };
    const { app, engine, document, toolbox } = this.#drawing;
    const size = { documentWidth: document.width, documentHeight: document.height };
    try {
      await container.controller(toolbox).finish();
      const prepared = await app.ask(
        'requestApplyGeneratedImage',
        { imagePath, ...size },
        { timeout: 90_000 },
      );
      if (!prepared.ok) throw new Problem(prepared.error);
      if ('closeAfterApply' in prepared) {
        // The canvas was opened for the picture, and whoever has done so has it now.
        await closeOpenCanvas();
        return;
      }
      const { enhancedImagePath: pngPath, layerName: name } = prepared;
      const layerId = await addStoredLayer(engine, pngPath, name, (sdkLayerId) => {
        document.aiLayers.add(sdkLayerId);
        return app.ask('commitAppliedAiLayer', { sdkLayerId, pngPath, name, ...size });
      });
      TrackingService.track('canvas_ai_apply_success', {
        canvas_id: this.#canvasId,
        task_id: taskId,
        image_id: taskId,
        layer_id: layerId,
        source_step: imagePath === this.#generation.state.imagePath ? 'result_preview' : 'history',
        duration_ms: 0,
      });
      showOverlayToast('AI 图片已应用到新图层');
      if (ref.isCurrent) this.state = { ...this.state, isNew: false };
    } catch (error) {
      showFailure('应用 AI 图片失败', error);
    } finally {
      if (ref.isCurrent) this.state = { ...this.state, isApplying: false };
    }
  }

  /** The person has seen what is new. */
  markSeen(): void {
    if (this.state.isNew) this.state = { ...this.state, isNew: false };
  }

  /** For the film of the work, which shows what the AI has made beside the drawing. Nobody waits for it. */
  #record(tell: (frame: { readonly anchorFrameCount: number }) => Promise<unknown>): void {
    const record = async () => {
      const archive = await this.#drawing.app.ask('ensurePlaybackArchive', {});
      if (archive.ok) await tell({ anchorFrameCount: archive.frameCount });
    };
    record().catch((error: unknown) => AppLogger.error('[AiPanel] 记录回放失败', error));
  }
}

/** Whoever has a machine work for them is signed in, with a phone number. What is missing is asked for. */
async function mayUseAi(): Promise<boolean> {
  if (isLoggedIn()) return requirePhoneBinding();
  await signIn();
  return false;
}

/** A canvas belongs to whoever has opened it, so it closes first. */
export async function signIn(): Promise<void> {
  const goes = await showConfirmDialog({
    title: '登录后使用 AI',
    content: '画布会先保存并关闭，登录后可以从画室继续。',
    confirmText: '去登录',
  });
  if (!goes) return;
  await closeOpenCanvas();
  goToLogin();
}

export const runsOf = perDrawing('aiRuns', (drawing) => new RunController(drawing));
