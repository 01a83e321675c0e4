import { useState } from 'react';
import { MdChevronRight, MdTune } from 'react-icons/md';
import { CanvasSizePresets, type CanvasSizePreset } from '../../canvas/newCanvas/CanvasSizePresets.tsx';
import { showPopover, type DialogProps } from '../../ui/dialogs.tsx';
import { useLeaveGuard } from '../../ui/PageStackView.tsx';
import styles from './CreateCanvasPopover.module.css';

/** The second tap of a double tap must not close the popover again. */
const minOpenMs = 500;

type CanvasSize = CanvasSizePreset | 'custom';

/** Asks for the size of a new canvas. */
export function showCreateCanvasPopover(anchor: Element): Promise<CanvasSize | undefined> {
  return showPopover(CreateCanvasPopover, anchor, { barrier: '#00000042' });
}

function CreateCanvasPopover({ close }: DialogProps<CanvasSize>) {
  const [openedAt] = useState(() => performance.now());
  useLeaveGuard(() => performance.now() - openedAt >= minOpenMs);
  return (
    <div className={styles.popover}>
      <h2>创建画布</h2>
      <button className={styles.custom} onClick={() => close('custom')}>
        <MdTune />
        自定义
        <MdChevronRight />
      </button>
      <CanvasSizePresets onChoose={close} />
    </div>
  );
}
