import { useState } from 'react';
import { MdClose } from 'react-icons/md';
import atmosphereCover from '../../assets/mode-atmosphere.svg';
import mangaCover from '../../assets/mode-manga.svg';
import { AppButton } from '../../ui/AppButton.tsx';
import { showDialog } from '../../ui/dialogs.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import styles from './CreationModePicker.module.css';

/** What the canvas is for; it stays with it, and says how its assistant begins. */
export type CreationMode = 'manga_assistant' | 'atmosphere_painting';

const modes: readonly { readonly mode: CreationMode; readonly label: string; readonly cover: string }[] = [
  { mode: 'manga_assistant', label: '漫画助手', cover: mangaCover },
  { mode: 'atmosphere_painting', label: '氛围绘画', cover: atmosphereCover },
];

/** Has the pictures there before somebody is asked, for the line may be gone by then. */
export function fetchModePictures(): void {
  for (const { cover } of modes) new Image().src = cover;
}

/** Answers nothing when the person closes it. */
export async function showCreationModePicker(): Promise<CreationMode | undefined> {
  const answer = await showDialog(<CreationModePicker />, {
    barrier: '#00000073',
    motion: { kind: 'pop', in: 220, out: 220 },
  });
  return answer as CreationMode | undefined;
}

function CreationModePicker() {
  const page = usePage();
  const [selected, select] = useState<CreationMode>('manga_assistant');
  return (
    <div className={styles.picker}>
      <h2>创作模式</h2>
      <button className={styles.close} aria-label="关闭创作模式" onClick={() => page.close()}>
        <MdClose />
      </button>
      <div className={styles.modes}>
        {modes.map(({ mode, label, cover }) => {
          const isSelected = mode === selected;
          return (
            <button key={mode} className={styles.mode} aria-pressed={isSelected} onClick={() => select(mode)}>
              {/* The picture moves where it is asked to. */}
              <img src={isSelected ? `${cover}#play` : cover} alt="" />
              <span>{label}</span>
            </button>
          );
        })}
      </div>
      <div className={styles.confirm}>
        <AppButton type="gradient" onTap={() => page.close(selected)}>
          开始创作
        </AppButton>
      </div>
    </div>
  );
}
