import { useEffect } from 'react';
import { MdAutoAwesome, MdClose } from 'react-icons/md';
import { CanvasExternalApplySessionRegistry } from '../../ai/externalApply.ts';
import { generationProvider } from '../../ai/generation.ts';
import { aiHistoryProvider } from '../../ai/history.ts';
import { useDrawing, type DeskTool } from '../../canvas/desk/tool.ts';
import { ToolButton } from '../../canvas/page/ToolCapsule.tsx';
import { container } from '../../core/state.ts';
import { useValue } from '../../ui/hooks.ts';
import { AiPanel } from './AiPanel.tsx';
import styles from './aiTool.module.css';
import { ResultPicture } from './ResultPicture.tsx';
import { runsOf } from './runs.ts';

/** Has a machine vary, colour or repair the drawing, once or after each stroke. */
export const aiTool: DeskTool = { name: 'ai', Button, Panel: AiPanel, Controls: Beside };

function Button() {
  const { hands } = useDrawing();
  return (
    <ToolButton
      label="AI"
      isOn={useValue(hands).panels.open.includes('ai')}
      onTap={() => container.controller(hands).togglePanel('ai')}
    >
      <MdAutoAwesome />
    </ToolButton>
  );
}

const isOpenedForPicture = (canvasId: string) =>
  CanvasExternalApplySessionRegistry.sessionFor(canvasId).then(Boolean, () => false);

/** While the panel is closed: how far a run is, and what has come of it. */
function Beside() {
  const drawing = useDrawing();
  const { canvasId } = drawing.document;
  const hands = container.controller(drawing.hands);
  const isOpen = useValue(drawing.hands).panels.open.includes('ai');
  const { status, isRealtime } = useValue(generationProvider(canvasId));
  const { isNew, isApplying } = useValue(runsOf(drawing));
  const runs = container.controller(runsOf(drawing));
  const { items, selectedPath } = useValue(aiHistoryProvider(canvasId));
  const item = items.find(({ imagePath }) => imagePath === selectedPath);
  useEffect(() => {
    if (isOpen && isNew) runs.markSeen();
  }, [isOpen, isNew, runs]);

  useEffect(() => {
    // Who has come here for a picture finds at hand what makes it.
    void isOpenedForPicture(canvasId).then((isMeant) => {
      if (isMeant && !hands.state.panels.open.includes('ai')) hands.togglePanel('ai');
    });
  }, [canvasId, hands]);

  const isBusy = status === 'preparing' || status === 'generating';
  if (isOpen || (!isBusy && !isRealtime && !isNew && status !== 'error')) return null;
  return (
    <aside className={styles.beside} aria-label="AI 画面">
      <button className={styles.picture} aria-label="打开 AI 面板" onClick={() => hands.togglePanel('ai')}>
        <ResultPicture
          item={isNew || isRealtime ? item : undefined}
          isBusy={isBusy && !(isRealtime && item)}
          size={112}
        />
        {status === 'error' && <span className={styles.failed}>生成失败</span>}
        {isRealtime && <span className={styles.live}>实时</span>}
      </button>
      <div>
        <button
          disabled={!item || (isBusy && !isRealtime) || isApplying}
          onClick={() => item && void runs.apply(item)}
        >
          {isApplying ? '应用中...' : '应用'}
        </button>
        <button
          aria-label={isRealtime ? '暂停实时绘制' : '收起'}
          onClick={() => {
            if (isBusy) runs.abort();
            if (isRealtime) void runs.setRealtime(false);
            container.controller(generationProvider(canvasId)).forgetError();
            runs.markSeen();
          }}
        >
          <MdClose />
        </button>
      </div>
    </aside>
  );
}
