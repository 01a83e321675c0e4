import { useEffect, useState, type CSSProperties } from 'react';
import {
  MdAutoAwesome,
  MdBolt,
  MdCheckCircle,
  MdExpandMore,
  MdHistory,
  MdKeyboardDoubleArrowLeft,
  MdOutlineBrush,
  MdOutlineImage,
  MdPause,
  MdStop,
} from 'react-icons/md';
import { generationProvider, isGenerating } from '../../ai/generation.ts';
import { aiHistoryProvider, type AiHistoryItem } from '../../ai/history.ts';
import { panelSettingsProvider, selectedWorkflow } from '../../ai/panelSettings.ts';
import { useDrawing, type PanelFrame } from '../../canvas/desk/tool.ts';
import { PictureView } from '../../canvas/controls/PictureView.tsx';
import { container } from '../../core/state.ts';
import { isCutOff, networkControllerProvider } from '../../data/network.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { FloatingPanel, PanelButton, usePanelsAreSheets } from '../../ui/FloatingPanel.tsx';
import { useBackOnline, useValue } from '../../ui/hooks.ts';
import { LoadingSpinner } from '../../ui/LoadingSpinner.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import styles from './AiPanel.module.css';
import { FailureCard } from './NoticeCard.tsx';
import { useIsForOtherScreen, usePanelPlace } from './panelPlace.ts';
import { usePanelWidth, WidthHandle } from './panelWidth.tsx';
import { ResultPicture, useCanvasPicture } from './ResultPicture.tsx';
import { runsOf } from './runs.ts';
import { loadSettings, Message, GenerationSettings } from './GenerationSettings.tsx';

/** The settings of the AI and its results. Beside the canvas, it can't be pinned. */
export function AiPanel(frame: Omit<PanelFrame, 'onTogglePinned'> & Partial<PanelFrame>) {
  const drawing = useDrawing();
  const { canvasId, width, height } = drawing.document;
  const workflow = selectedWorkflow(useValue(panelSettingsProvider(canvasId)));
  const generation = useValue(generationProvider(canvasId));
  const { status, error, isRealtime } = generation;
  const history = useValue(aiHistoryProvider(canvasId));
  const { isApplying } = useValue(runsOf(drawing));
  const runs = container.controller(runsOf(drawing));
  /** Shown below the picture. */
  const [below, setBelow] = useState<'settings' | 'history' | 'nothing'>('settings');
  const [panelWidth, setPanelWidth] = usePanelWidth();
  const isSheet = usePanelsAreSheets();
  const { isBeside } = usePanelPlace(drawing);
  const isForOther = useIsForOtherScreen(drawing);
  const finishByHand = async (result: AiHistoryItem) => {
    await runs.apply(result, true);
    frame.onClose();
  };
  useEffect(() => {
    void loadSettings(canvasId, { width, height });
  }, [canvasId, width, height]);
  useBackOnline(() => loadSettings(canvasId, { width, height }));

  // Realtime runs follow each other, and nobody waits for them.
  const isBusy = !isRealtime && isGenerating(generation);
  const isWaiting = isCutOff(useValue(networkControllerProvider));
  const item = history.items.find(({ imagePath }) => imagePath === history.selectedPath);
  const panel = (
    <FloatingPanel
      {...frame}
      title="AI"
      width={panelWidth}
      beside={
        item &&
        !isBusy && (
          <button
            className={styles.apply}
            aria-label={isApplying ? '正在应用 AI 图片' : '应用 AI 图片到新图层'}
            disabled={isApplying}
            onClick={() => void runs.apply(item)}
          >
            <span>{isApplying ? '应用中...' : '应用'}</span>
          </button>
        )
      }
      actions={
        isBeside && (
          <PanelButton label="收起 AI 面板" onTap={frame.onClose}>
            <MdKeyboardDoubleArrowLeft />
          </PanelButton>
        )
      }
    >
      <div className={styles.scroll}>
        <div className={styles.stage}>
          <div
            className={styles.preview}
            style={{ '--ratio': Math.min(width / height, 16 / 9) } as CSSProperties}
            data-alone={below === 'nothing' || undefined}
          >
            <ResultPicture item={item} isBusy={isBusy} size={340} />
          </div>
          {isGenerating(generation) && (isWaiting || !isRealtime) && (
            <p className={styles.notice}>
              {isWaiting
                ? '连接已断开，恢复后会自动继续'
                : workflow?.generationNotice || '正在生成中,请耐心等待'}
            </p>
          )}
          {status === 'error' && (
            <div className={styles.failure}>
              <FailureCard
                message={error ?? 'AI 生成失败'}
                onClose={() => container.controller(generationProvider(canvasId)).clearError()}
              />
            </div>
          )}
        </div>
        {isForOther && item && !isBusy && (
          <button className={styles.byHand} disabled={isApplying} onClick={() => void finishByHand(item)}>
            <MdOutlineBrush />
            放到画布上，接着画
          </button>
        )}
        {below === 'history' && <HistoryGrid />}
        {below === 'settings' && <GenerationSettings isBusy={isBusy} />}
      </div>
      <footer className={styles.actions}>
        <button
          className={styles.round}
          aria-label={below === 'settings' ? '收起输入区' : '展开输入区'}
          aria-expanded={below === 'settings'}
          onClick={() => setBelow(below === 'settings' ? 'nothing' : 'settings')}
        >
          <MdExpandMore />
        </button>
        <button
          className={styles.round}
          aria-label="历史记录"
          aria-pressed={below === 'history'}
          onClick={() => setBelow(below === 'history' ? 'settings' : 'history')}
        >
          <MdHistory />
        </button>
        {workflow?.isRealtimeSupported && (
          <button
            className={styles.realtime}
            aria-pressed={isRealtime}
            onClick={() => void runs.setRealtime(!isRealtime)}
          >
            {isRealtime ? <MdPause /> : <MdBolt />}
            <span>{isRealtime ? '暂停' : '实时绘制'}</span>
          </button>
        )}
        <button
          className={styles.generate}
          aria-label={isBusy ? '中止生成' : '生成'}
          disabled={!isBusy && !workflow}
          aria-disabled={isRealtime || undefined}
          onClick={() => {
            if (isBusy) runs.abort();
            else void runs.generate();
          }}
        >
          {isBusy ? <MdStop /> : <MdAutoAwesome />}
          {isBusy ? '中止' : '生成'}
        </button>
      </footer>
    </FloatingPanel>
  );
  return isSheet ? (
    panel
  ) : (
    <div className={styles.frame} data-beside={isBeside || undefined}>
      {panel}
      <WidthHandle width={panelWidth} isRight={isBeside} onChange={setPanelWidth} />
    </div>
  );
}

function HistoryGrid() {
  const drawing = useDrawing();
  const { canvasId } = drawing.document;
  const { items, selectedPath, isLoading } = useValue(aiHistoryProvider(canvasId));
  const history = container.controller(aiHistoryProvider(canvasId));
  const isAnyOver = items.some(({ liesOverDrawing }) => liesOverDrawing);
  const canvas = useCanvasPicture(drawing, 160, isAnyOver);
  if (isLoading) return <Message text={<LoadingSpinner size={22} label="正在读取历史记录" />} />;
  if (items.length === 0) return <Message text="暂无历史图片" />;
  return (
    <div className={styles.history} aria-label="历史图片">
      {items.map(({ imagePath, prompt, liesOverDrawing }, index) => (
        <button
          key={imagePath}
          aria-label={`第 ${index + 1} 张：${prompt ?? ''}`}
          aria-pressed={imagePath === selectedPath}
          onClick={() => {
            if (container.controller(generationProvider(canvasId)).isBusy)
              showOverlayToast('图片生成中，请等待完成');
            else history.select(imagePath === selectedPath ? undefined : imagePath);
          }}
        >
          {liesOverDrawing && canvas !== undefined && <PictureView picture={canvas} />}
          <AppCachedImage
            url={imagePath}
            decodeWidth={Math.round(120 * devicePixelRatio)}
            placeholder={liesOverDrawing ? null : undefined}
            errorBackground={<MdOutlineImage />}
          />
          {imagePath === selectedPath && <MdCheckCircle className={styles.check} />}
        </button>
      ))}
    </div>
  );
}
