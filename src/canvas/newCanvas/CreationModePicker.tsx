import { useState } from 'react';
import { MdClose } from 'react-icons/md';
import atmosphereCover from '../../assets/mode-atmosphere.svg';
import mangaCover from '../../assets/mode-manga.svg';
import { AppButton } from '../../ui/AppButton.tsx';
import { showDialog, type DialogProps } from '../../ui/dialogs.tsx';
import styles from './CreationModePicker.module.css';

/** Stored with the canvas. It decides how the AI panel starts. */
type CreationMode = 'manga_assistant' | 'atmosphere_painting';

const modes: readonly { readonly mode: CreationMode; readonly label: string; readonly cover: string }[] = [
  { mode: 'manga_assistant', label: '漫画助手', cover: mangaCover },
  { mode: 'atmosphere_painting', label: '氛围绘画', cover: atmosphereCover },
];

/** Preloads the pictures, since the device may be offline when the picker opens. */
export function fetchModePictures(): void {
  for (const { cover } of modes) new Image().src = cover;
}

/** Resolves to undefined if the user closes the picker. */
export function showCreationModePicker(): Promise<CreationMode | undefined> {
  return showDialog(CreationModePicker, {
    barrier: '#00000073',
    motion: { kind: 'pop', in: 220, out: 220 },
  });
}

function CreationModePicker({ close }: DialogProps<CreationMode>) {
  const [selected, select] = useState<CreationMode>('manga_assistant');
  return (
    <div className={styles.picker}>
      <h2>创作模式</h2>
      <button className={styles.close} aria-label="关闭创作模式" onClick={() => close()}>
        <MdClose />
      </button>
      <div className={styles.modes}>
        {modes.map(({ mode, label, cover }) => {
          const isSelected = mode === selected;
          return (
            <button key={mode} className={styles.mode} aria-pressed={isSelected} onClick={() => select(mode)}>
              {/* The fragment starts the animation in the SVG file. */}
              <img src={isSelected ? `${cover}#play` : cover} alt="" />
              <span>{label}</span>
            </button>
          );
        })}
      </div>
      <div className={styles.confirm}>
        <AppButton type="gradient" onTap={() => close(selected)}>
          开始创作
        </AppButton>
      </div>
    </div>
  );
}
