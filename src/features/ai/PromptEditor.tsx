import type { AiWorkflow } from '../../ai/comfy.ts';
import { showDialog } from '../../ui/dialogs.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import styles from './PromptEditor.module.css';

/** Lets the user edit the prompt, which is saved while they type. Resolves to whether it has changed. */
export async function editPrompt(
  prompt: string,
  workflow: AiWorkflow,
  onChange: (prompt: string) => void,
): Promise<boolean> {
  let text = prompt;
  const change = (next: string) => {
    text = next.trim();
    onChange(text);
  };
  const editor = <PromptEditor prompt={prompt} workflow={workflow} onChange={change} />;
  await showDialog(editor, { barrier: '#00000099' });
  return text !== prompt;
}

interface PromptEditorProps {
  readonly prompt: string;
  readonly workflow: AiWorkflow;
  readonly onChange: (prompt: string) => void;
}

function PromptEditor({ prompt, workflow, onChange }: PromptEditorProps) {
  const page = usePage();
  return (
    <form
      className={styles.editor}
      onSubmit={(event) => {
        event.preventDefault();
        page.close();
      }}
    >
      <header>
        <h2>提示词</h2>
        <button>完成</button>
      </header>
      <textarea
        aria-label="提示词"
        autoFocus
        maxLength={2000}
        placeholder={workflow.defaultPrompt || '请输入你想要绘制的内容'}
        defaultValue={prompt}
        onChange={({ target }) => onChange(target.value)}
      />
      {workflow.promptHint && <p>{workflow.promptHint}</p>}
    </form>
  );
}
