import { useState } from 'react';
import { MdChevronRight, MdTune } from 'react-icons/md';
import { CanvasSizePresets, type CanvasSizePreset } from '../../canvas/newCanvas/CanvasSizePresets.tsx';
import { showPopover } from '../../ui/dialogs.tsx';
import { useLeaveGuard, usePage } from '../../ui/PageStackView.tsx';
import styles from './CreateCanvasPopover.module.css';

/** The second tap of a double tap must not close the popover again. */
const minOpenMs = 500;

/** Asks for the size of a new canvas. */
export async function showCreateCanvasPopover(
  anchor: Element,
): Promise<CanvasSizePreset | 'custom' | undefined> {
  const answer = await showPopover(<CreateCanvasPopover />, anchor, { barrier: '#00000042' });
  return answer as CanvasSizePreset | 'custom' | undefined;
}

function CreateCanvasPopover() {
  const page = usePage();
  const [openedAt] = useState(() => performance.now());
  useLeaveGuard(() => performance.now() - openedAt >= minOpenMs);
  const choose = (answer: CanvasSizePreset | 'custom') => page.close(answer);
  return (
    <div className={styles.popover}>
      <h2>创建画布</h2>
      <button className={styles.custom} onClick={() => choose('custom')}>
        <MdTune />
        自定义
        <MdChevronRight />
      </button>
      <CanvasSizePresets onChoose={choose} />
    </div>
  );
}
