import { useState } from 'react';
import { AppButton } from '../../ui/AppButton.tsx';
import { showDialog } from '../../ui/dialogs.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import styles from './PromptEditor.module.css';

/** Has the person write what they wish for. Answers nothing when all stays as it is. */
export async function editPrompt(prompt: string, defaultPrompt: string): Promise<string | undefined> {
  const text = (await showDialog(<PromptEditor prompt={prompt} defaultPrompt={defaultPrompt} />)) as
    | string
    | undefined;
  return text === prompt ? undefined : text;
}

function PromptEditor({
  prompt,
  defaultPrompt,
}: {
  readonly prompt: string;
  readonly defaultPrompt: string;
}) {
  const page = usePage();
  const [text, setText] = useState(prompt);
  return (
    <form
      className={styles.editor}
      onSubmit={(event) => {
        event.preventDefault();
        page.close(text.trim());
      }}
    >
      <h2>提示词</h2>
      <textarea
        aria-label="提示词"
        autoFocus
        rows={5}
        maxLength={2000}
        placeholder={defaultPrompt || '请输入你想要绘制的内容'}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <AppButton submits>完成</AppButton>
    </form>
  );
}
