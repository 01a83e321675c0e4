import { useState, type ReactNode } from 'react';
import { MdAutoAwesome, MdExpandMore } from 'react-icons/md';
import { isLoggedIn } from '../../account/session/authController.ts';
import { taskTypes } from '../../ai/comfy.ts';
import { generationProvider } from '../../ai/generation.ts';
import {
  effectivePrompt,
  panelSettingsProvider,
  selectedWorkflow,
  strengthOf,
} from '../../ai/panelSettings.ts';
import { useDrawing } from '../../canvas/desk/tool.ts';
import { selectionOf } from '../../canvas/desk/tools/selection.ts';
import { CanvasStorage } from '../../canvas/documents/canvasList.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { container } from '../../core/state.ts';
import { showChoices } from '../../ui/ChoiceSheet.tsx';
import { useSelected, useValue } from '../../ui/hooks.ts';
import { LoadingSpinner } from '../../ui/LoadingSpinner.tsx';
import { RangeStepSlider } from '../../ui/RangeStepSlider.tsx';
import { editPrompt } from './PromptEditor.tsx';
import { ReferenceStrip } from './ReferenceStrip.tsx';
import { runsOf, signIn } from './runs.ts';
import styles from './GenerationSettings.module.css';

export async function loadSettings(canvasId: string, size: Size): Promise<void> {
  // Guests can't load the workflows.
  if (!isLoggedIn()) return;
  const canvas = await CanvasStorage.findCanvasById(canvasId).catch(() => undefined);
  await container.controller(panelSettingsProvider(canvasId)).load(size, canvas?.creationMode);
}

/** Prompt, workflow, strength and reference pictures. */
export function GenerationSettings({ isBusy }: { readonly isBusy: boolean }) {
  const drawing = useDrawing();
  const { canvasId, width, height } = drawing.document;
  const settings = useValue(panelSettingsProvider(canvasId));
  const controller = container.controller(panelSettingsProvider(canvasId));
  const hasSelection = useSelected(selectionOf(drawing), (state) => state.hasSelection);
  const runs = container.controller(runsOf(drawing));
  const workflow = selectedWorkflow(settings);
  if (!isLoggedIn()) {
    return (
      <Message text="登录后，AI 可以为你整理线稿、铺色和修补画面" action="登录" onTap={() => void signIn()} />
    );
  }
  if (settings.isLoading) return <Message text={<LoadingSpinner size={24} label="正在读取模型列表" />} />;
  if (!workflow) {
    return (
      <Message
        text={settings.error ?? '暂无可用模型'}
        action="重试"
        onTap={() => void loadSettings(canvasId, { width, height })}
      />
    );
  }
  const prompt = settings.prompts[workflow.id]?.trim() ?? '';
  const write = async () => {
    const set = (text: string) => controller.setPrompt(text, workflow.id);
    if (await editPrompt(prompt, workflow, set)) runs.settingsChanged();
  };
  const strength = Math.max(1, Math.round(strengthOf(settings) * 100));
  return (
    <div className={styles.settings}>
      <div className={styles.card}>
        {workflow.taskType === taskTypes.referenceImage && <ReferenceStrip />}
        <button className={styles.prompt} aria-label="提示词" onClick={() => void write()}>
          <span data-empty={!prompt || undefined}>
            {effectivePrompt(settings) || '请输入你想要绘制的内容'}
          </span>
        </button>
      </div>
      {workflow.taskType === taskTypes.localInpaint && !hasSelection && (
        <button
          className={styles.hint}
          data-row
          onClick={() => container.controller(selectionOf(drawing)).takeLasso()}
        >
          先圈出要修补的地方<b>打开选区工具</b>
        </button>
      )}
      <div className={styles.row}>
        <WorkflowPicker isBusy={isBusy} />
        {workflow.taskType !== taskTypes.referenceImage && (
          <div className={styles.strength}>
            <span>重绘度</span>
            <RangeStepSlider
              label="重绘度"
              text={`${strength}%`}
              thumbText={String(strength)}
              value={strengthOf(settings)}
              range={[0, 1]}
              step={0.01}
              onChange={(value) => controller.setStrength(value)}
              onChangeEnd={() => runs.settingsChanged()}
            />
          </div>
        )}
      </div>
    </div>
  );
}

function WorkflowPicker({ isBusy }: { readonly isBusy: boolean }) {
  const drawing = useDrawing();
  const { canvasId } = drawing.document;
  const settings = useValue(panelSettingsProvider(canvasId));
  const workflow = selectedWorkflow(settings);
  const [isOpen, setIsOpen] = useState(false);

  const choose = async (button: Element) => {
    setIsOpen(true);
    const choices = settings.workflows.map((value) => ({
      value,
      label: value.name || value.id,
      hint: value.defaultPrompt,
      isSelected: value.id === workflow?.id,
    }));
    const next = await showChoices('模型', choices, button);
    setIsOpen(false);
    if (!next) return;
    container.controller(panelSettingsProvider(canvasId)).select(next.id);
    // The last error was about another workflow.
    container.controller(generationProvider(canvasId)).clearError();
    const runs = container.controller(runsOf(drawing));
    if (!container.read(generationProvider(canvasId)).isRealtime) return;
    if (next.isRealtimeSupported) runs.settingsChanged();
    else void runs.setRealtime(false);
  };
  return (
    <button
      className={styles.picker}
      aria-label={`模型：${workflow?.name ?? ''}`}
      aria-haspopup="dialog"
      aria-expanded={isOpen}
      disabled={isBusy}
      onClick={({ currentTarget }) => void choose(currentTarget)}
    >
      <MdAutoAwesome />
      <span>{workflow?.name || workflow?.id || '请选择模型'}</span>
      <MdExpandMore />
    </button>
  );
}

interface MessageProps {
  readonly text: ReactNode;
  readonly action?: string;
  readonly onTap?: () => void;
}

export function Message({ text, action, onTap }: MessageProps) {
  return (
    <div className={styles.message}>
      {typeof text === 'string' ? <p>{text}</p> : text}
      {action !== undefined && <button onClick={onTap}>{action}</button>}
    </div>
  );
}
