import { showDialog } from '../../ui/dialogs.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import styles from './PromptEditor.module.css';

/** Has the person write what they wish for. However they leave, their words stay; answers nothing where all is as it was. */
export async function editPrompt(prompt: string, defaultPrompt: string): Promise<string | undefined> {
  let text = prompt;
  const editor = (
    <PromptEditor prompt={prompt} defaultPrompt={defaultPrompt} onChange={(next) => (text = next)} />
  );
  await showDialog(editor, { barrier: '#00000099' });
  return text.trim() === prompt ? undefined : text.trim();
}

interface PromptEditorProps {
  readonly prompt: string;
  readonly defaultPrompt: string;
  readonly onChange: (prompt: string) => void;
}

function PromptEditor({ prompt, defaultPrompt, onChange }: PromptEditorProps) {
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
        placeholder={defaultPrompt || '请输入你想要绘制的内容'}
        defaultValue={prompt}
        onChange={({ target }) => onChange(target.value)}
      />
    </form>
  );
}
