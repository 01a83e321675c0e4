import { layerBox } from '../core/canvasRecords.ts';
import { PersistScheduler } from '../core/deferredWriter.ts';
import { AppLogger } from '../core/log.ts';
import { clamp, type Size } from '../core/pixels/geometry.ts';
import { userMessage } from '../core/problem.ts';
import { Controller, controllerProvider, family } from '../core/state.ts';
import { aiKeyOf, loadAiState } from './aiState.ts';
import { fetchWorkflows, usualStrength, type AiWorkflow } from './comfy.ts';

/** What the AI panel of one canvas is set to. */
export interface PanelSettings {
  readonly workflows: readonly AiWorkflow[];
  readonly selectedId: string | undefined;
  readonly isLoading: boolean;
  readonly error: string | undefined;
  /** As they were typed, by the workflow's id. */
  readonly prompts: Readonly<Record<string, string>>;
  readonly strengths: Readonly<Record<string, number>>;
}

export const selectedWorkflow = ({ workflows, selectedId }: PanelSettings): AiWorkflow | undefined =>
  workflows.find(({ id }) => id === selectedId);

/** What is sent: the person's own words, or else the workflow's. */
export function effectivePrompt(settings: PanelSettings): string {
  const workflow = selectedWorkflow(settings);
  return (workflow && settings.prompts[workflow.id]?.trim()) || (workflow?.defaultPrompt ?? '');
}

export function strengthOf(settings: PanelSettings): number {
  const workflow = selectedWorkflow(settings);
  return (workflow && settings.strengths[workflow.id]) ?? workflow?.denoise ?? usualStrength;
}

/** Canvases that were begun for a purpose open with its workflow. */
const workflowOfMode: Readonly<Record<string, string>> = {
  manga_assistant: '漫画助手',
  atmosphere_painting: '氛围绘画',
};

/** The workflow that is meant for reference pictures. */
export const referenceModel = 'ref-dev';

/** It, or another one that takes them. */
export const referenceWorkflow = (workflows: readonly AiWorkflow[]) => {
  const fitting = workflows.filter(({ taskType }) => taskType === 3);
  return fitting.find(({ id }) => id === referenceModel) ?? fitting[0];
};

class PanelSettingsController extends Controller<PanelSettings> {
  readonly #canvasId: string;
  readonly #writer: PersistScheduler;
  #loading: Promise<void> | undefined;

  constructor(canvasId: string) {
    super();
    this.#canvasId = canvasId;
    this.#writer = new PersistScheduler('AI提示词', 400, () => this.#store());
  }

  override build(): PanelSettings {
    this.ref.onDispose(() => this.#writer.flushInBackground());
    return {
      workflows: [],
      selectedId: undefined,
      isLoading: false,
      error: undefined,
      prompts: {},
      strengths: {},
    };
  }

  /** Gets the list for a canvas of this size, and what was set before. Nothing happens when it is there. */
  load(size: Size, creationMode?: string): Promise<void> {
    if (this.state.workflows.length > 0) return Promise.resolve();
    this.#loading ??= this.#load(size, creationMode).finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  async #load(size: Size, creationMode = ''): Promise<void> {
    const { ref } = this;
    this.state = { ...this.state, isLoading: true, error: undefined };
    try {
      const [workflows, stored] = await Promise.all([fetchWorkflows(size), loadAiState(this.#canvasId)]);
      if (!ref.isCurrent) return;
      const wanted =
        workflows.find(({ id }) => id === stored.selectedWorkflowId) ??
        workflows.find(({ name }) => name === workflowOfMode[creationMode]) ??
        (stored.referenceImages.length > 0 ? referenceWorkflow(workflows) : undefined) ??
        workflows[0];
      const prompts: Record<string, string> = { ...stored.workflowPromptMap };
      // What was prepared for a workflow that isn't offered here is meant for the one in its place.
      const { selectedWorkflowId = '' } = stored;
      const isInPlace = wanted?.id !== selectedWorkflowId;
      const meant = isInPlace ? [prompts[selectedWorkflowId], prompts[referenceModel]] : [];
      // Earlier versions had one text for all of them.
      const old = Object.keys(prompts).length === 0 ? stored.prompt : '';
      const prepared = [...meant, old].find((text) => text?.trim());
      if (wanted && !prompts[wanted.id] && prepared) prompts[wanted.id] = prepared;
      this.state = {
        workflows,
        selectedId: wanted?.id,
        isLoading: false,
        error: undefined,
        prompts,
        strengths: stored.workflowRedrawMap,
      };
    } catch (error) {
      AppLogger.error(`[AI工作流列表][load] 加载失败 canvasId=${this.#canvasId}`, error);
      if (!ref.isCurrent) return;
      const reason = userMessage(error) ?? '请重试';
      this.state = { ...this.state, isLoading: false, error: `获取模型列表失败: ${reason}` };
    }
  }

  select(id: string): void {
    this.#change({ selectedId: id });
  }

  setPrompt(prompt: string, id = this.state.selectedId): void {
    if (id) this.#change({ prompts: { ...this.state.prompts, [id]: prompt } });
  }

  setStrength(strength: number, id = this.state.selectedId): void {
    if (!id) return;
    this.#change({ strengths: { ...this.state.strengths, [id]: clamp(strength, 0, 1) } });
  }

  #change(change: Partial<PanelSettings>): void {
    this.state = { ...this.state, ...change };
    this.#writer.markDirtyAndDebounce();
  }

  async #store(): Promise<void> {
    const { selectedId, prompts, strengths } = this.state;
    const typed = Object.fromEntries(Object.entries(prompts).filter(([, prompt]) => prompt.trim() !== ''));
    await layerBox.change({
      [aiKeyOf(this.#canvasId, 'selectedWorkflowId')]: selectedId,
      [aiKeyOf(this.#canvasId, 'workflowPromptMap')]: typed,
      [aiKeyOf(this.#canvasId, 'workflowRedrawMap')]: strengths,
    });
  }
}

/** By the canvas's id. */
export const panelSettingsProvider = family((canvasId: string) =>
  controllerProvider('aiPanelSettings', () => new PanelSettingsController(canvasId)),
);
