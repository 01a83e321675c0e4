import { layerBox } from '../core/canvasRecords.ts';
import { PersistScheduler } from '../core/deferredWriter.ts';
import { AppLogger } from '../core/log.ts';
import { clamp, type Size } from '../core/pixels/geometry.ts';
import { userMessage } from '../core/problem.ts';
import { Controller, controllerProvider, family } from '../core/state.ts';
import { aiKeyOf, loadAiState } from './aiState.ts';
import { fetchWorkflows, defaultStrength, taskTypes, type AiWorkflow } from './comfy.ts';

interface PanelSettings {
  readonly workflows: readonly AiWorkflow[];
  readonly selectedId: string | undefined;
  readonly isLoading: boolean;
  readonly error: string | undefined;
  /** The user's prompts and strengths, by workflow id. */
  readonly prompts: Readonly<Record<string, string>>;
  readonly strengths: Readonly<Record<string, number>>;
}

export const selectedWorkflow = ({ workflows, selectedId }: PanelSettings): AiWorkflow | undefined =>
  workflows.find(({ id }) => id === selectedId);

/** The user's prompt, or the workflow's default. */
export function effectivePrompt(settings: PanelSettings): string {
  const workflow = selectedWorkflow(settings);
  return (workflow && settings.prompts[workflow.id]?.trim()) || (workflow?.defaultPrompt ?? '');
}

export function strengthOf(settings: PanelSettings): number {
  const workflow = selectedWorkflow(settings);
  return (workflow && settings.strengths[workflow.id]) ?? workflow?.denoise ?? defaultStrength;
}

/** The initial workflow of canvases that were created in these modes. */
const workflowOfMode: Readonly<Record<string, string>> = {
  manga_assistant: '漫画助手',
  atmosphere_painting: '氛围绘画',
};

/** The id of the preferred workflow for reference pictures. */
export const referenceWorkflowId = 'ref-dev';

/** The preferred workflow for reference pictures, or another one that accepts them. */
export const referenceWorkflow = (workflows: readonly AiWorkflow[]) => {
  const fitting = workflows.filter(({ taskType }) => taskType === taskTypes.referenceImage);
  return fitting.find(({ id }) => id === referenceWorkflowId) ?? fitting[0];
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

  /** Loads the workflows for this canvas size, and the stored settings. Does nothing if they are loaded. */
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
      // If the stored workflow isn't available, its replacement gets the prompt.
      const { selectedWorkflowId = '' } = stored;
      const isReplaced = wanted?.id !== selectedWorkflowId;
      const inherited = isReplaced ? [prompts[selectedWorkflowId], prompts[referenceWorkflowId]] : [];
      // Early versions had one prompt for all workflows.
      const old = Object.keys(prompts).length === 0 ? stored.prompt : '';
      const prepared = [...inherited, old].find((text) => text?.trim());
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

  setStrength(strength: number): void {
    const { selectedId, strengths } = this.state;
    if (selectedId) this.#change({ strengths: { ...strengths, [selectedId]: clamp(strength, 0, 1) } });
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

export const panelSettingsProvider = family((canvasId: string) =>
  controllerProvider('aiPanelSettings', () => new PanelSettingsController(canvasId)),
);
