import { useEffect, useState, type CSSProperties, type ReactNode } from 'react';
import {
  MdAdd,
  MdAutoAwesome,
  MdBolt,
  MdClose,
  MdErrorOutline,
  MdHistory,
  MdPause,
  MdStop,
} from 'react-icons/md';
import type { AiWorkflow } from '../../ai/comfy.ts';
import { generationProvider } from '../../ai/generation.ts';
import { aiHistoryProvider } from '../../ai/history.ts';
import {
  effectivePrompt,
  panelSettingsProvider,
  selectedWorkflow,
  strengthOf,
} from '../../ai/panelSettings.ts';
import { mostReferences, referenceImagesProvider, type ReferenceImage } from '../../ai/references.ts';
import { isLoggedIn } from '../../account/session/authController.ts';
import { selectionOf } from '../../canvas/desk/tools/selection.ts';
import { useDrawing, type PanelFrame } from '../../canvas/desk/tool.ts';
import { CanvasStorage } from '../../canvas/documents/canvasList.ts';
import { container } from '../../core/state.ts';
import { chooseImages } from '../../media/pickMedia.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { FloatingPanel, PanelButton, usePanelsAreSheets } from '../../ui/FloatingPanel.tsx';
import { useSelected, useValue } from '../../ui/hooks.ts';
import { LoadingSpinner } from '../../ui/motion.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import styles from './AiPanel.module.css';
import { usePanelWidth, WidthHandle } from './panelWidth.tsx';
import { editPrompt } from './PromptEditor.tsx';
import { ResultPicture, useCanvasPicture } from './ResultPicture.tsx';
import { runsOf, signIn } from './runs.ts';

/** What is to become of the drawing, and what has come of it. */
export function AiPanel(frame: PanelFrame) {
  const drawing = useDrawing();
  const { canvasId, width, height } = drawing.document;
  const settings = useValue(panelSettingsProvider(canvasId));
  const { status, error, isRealtime } = useValue(generationProvider(canvasId));
  const history = useValue(aiHistoryProvider(canvasId));
  const { isApplying } = useValue(runsOf(drawing));
  const runs = container.controller(runsOf(drawing));
  const [showsHistory, setShowsHistory] = useState(false);
  const [panelWidth, setPanelWidth] = usePanelWidth();
  const isSheet = usePanelsAreSheets();
  useEffect(() => {
    void loadSettings(canvasId, { width, height });
  }, [canvasId, width, height]);

  const workflow = selectedWorkflow(settings);
  // In real time one run follows the other, and nobody waits for them.
  const isBusy = !isRealtime && (status === 'preparing' || status === 'generating');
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
            {isApplying ? '应用中...' : '应用'}
          </button>
        )
      }
      actions={
        <PanelButton label="历史记录" isOn={showsHistory} onTap={() => setShowsHistory(!showsHistory)}>
          <MdHistory />
        </PanelButton>
      }
    >
      <div className={styles.scroll}>
        <div
          className={styles.preview}
          style={{ '--ratio': Math.min(width / height, 16 / 9) } as CSSProperties}
        >
          <ResultPicture item={item} isBusy={isBusy} size={340} />
          {isBusy && <p className={styles.notice}>{workflow?.generationNotice || '正在生成中,请耐心等待'}</p>}
          {status === 'error' && (
            <Failure
              message={error ?? 'AI 生成失败'}
              onClose={() => container.controller(generationProvider(canvasId)).forgetError()}
            />
          )}
        </div>
        {showsHistory ? <HistoryGrid /> : <Settings isBusy={isBusy} />}
      </div>
      <footer className={styles.actions}>
        {workflow?.isRealtimeSupported && (
          <button
            className={styles.realtime}
            aria-pressed={isRealtime}
            onClick={() => void runs.setRealtime(!isRealtime)}
          >
            {isRealtime ? <MdPause /> : <MdBolt />}
            {isRealtime ? '暂停' : '实时绘制'}
          </button>
        )}
        <button
          className={styles.generate}
          aria-label={isBusy ? '中止生成' : '生成'}
          disabled={!isBusy && (!workflow || isRealtime)}
          onClick={() => (isBusy ? runs.abort() : void runs.generate())}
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
    <div className={styles.frame}>
      {panel}
      <WidthHandle width={panelWidth} onChange={setPanelWidth} />
    </div>
  );
}

async function loadSettings(canvasId: string, size: { readonly width: number; readonly height: number }) {
  // A guest has nothing to choose from yet.
  if (!isLoggedIn()) return;
  const canvas = await CanvasStorage.findCanvasById(canvasId).catch(() => undefined);
  await container.controller(panelSettingsProvider(canvasId)).load(size, canvas?.creationMode);
}

function Failure({ message, onClose }: { readonly message: string; readonly onClose: () => void }) {
  return (
    <div className={styles.failure} role="alert">
      <MdErrorOutline />
      <h3>生成失败</h3>
      <p>{message}</p>
      <button onClick={onClose}>知道了</button>
    </div>
  );
}

function Settings({ isBusy }: { readonly isBusy: boolean }) {
  const drawing = useDrawing();
  const { canvasId, width, height } = drawing.document;
  const settings = useValue(panelSettingsProvider(canvasId));
  const controller = container.controller(panelSettingsProvider(canvasId));
  const hasSelection = useSelected(selectionOf(drawing), (state) => state.hasSelection);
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
  const prompt = settings.prompts[workflow.id]?.trim();
  const strength = strengthOf(settings);
  return (
    <>
      <div className={styles.workflows} role="radiogroup" aria-label="模型">
        {settings.workflows.map(({ id, name }) => (
          <button
            key={id}
            role="radio"
            aria-checked={id === workflow.id}
            disabled={isBusy}
            onClick={() => choose(id)}
          >
            {name || id}
          </button>
        ))}
      </div>
      {workflow.taskType === 3 && <ReferenceStrip />}
      {workflow.taskType === 2 && !hasSelection && (
        <button className={styles.hint} onClick={() => container.controller(selectionOf(drawing)).take()}>
          先圈出要修补的地方<b>打开选区工具</b>
        </button>
      )}
      <button
        className={styles.prompt}
        aria-label="提示词"
        onClick={() =>
          void editPrompt(prompt ?? '', workflow.defaultPrompt).then(
            (text) => text !== undefined && controller.setPrompt(text),
          )
        }
      >
        <span data-empty={!prompt || undefined}>{effectivePrompt(settings) || '请输入你想要绘制的内容'}</span>
      </button>
      {workflow.taskType !== 3 && (
        <label className={styles.strength}>
          重绘度
          <input
            type="range"
            min={0}
            max={100}
            value={Math.round(strength * 100)}
            onChange={({ target }) => {
              controller.setStrength(Number(target.value) / 100);
              container.controller(runsOf(drawing)).renew();
            }}
          />
          <output>{Math.max(1, Math.round(strength * 100))}</output>
        </label>
      )}
    </>
  );

  function choose(id: string): void {
    controller.select(id);
    const next: AiWorkflow | undefined = settings.workflows.find((one) => one.id === id);
    const isRealtime = container.read(generationProvider(canvasId)).isRealtime;
    const runs = container.controller(runsOf(drawing));
    if (isRealtime && next?.isRealtimeSupported) runs.renew();
    else if (isRealtime) void runs.setRealtime(false);
  }
}

interface MessageProps {
  readonly text: ReactNode;
  readonly action?: string;
  readonly onTap?: () => void;
}

function Message({ text, action, onTap }: MessageProps) {
  return (
    <div className={styles.message}>
      {typeof text === 'string' ? <p>{text}</p> : text}
      {action !== undefined && <button onClick={onTap}>{action}</button>}
    </div>
  );
}

function HistoryGrid() {
  const { canvasId } = useDrawing().document;
  const { items, selectedPath, isLoading } = useValue(aiHistoryProvider(canvasId));
  const history = container.controller(aiHistoryProvider(canvasId));
  if (isLoading) return <Message text={<LoadingSpinner size={24} label="正在读取历史记录" />} />;
  if (items.length === 0) return <Message text="暂无历史图片" />;
  return (
    <div className={styles.history} aria-label="历史图片">
      {items.map(({ imagePath, prompt }, index) => (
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
          <AppCachedImage url={imagePath} width={80} height={80} />
        </button>
      ))}
    </div>
  );
}

function ReferenceStrip() {
  const drawing = useDrawing();
  const { canvasId } = drawing.document;
  const { images, isRestoring } = useValue(referenceImagesProvider(canvasId));
  const references = container.controller(referenceImagesProvider(canvasId));
  const canvas = useCanvasPicture(drawing, 64);
  const add = async () => {
    const paths = await chooseImages(mostReferences - images.length);
    if ((await references.add(paths)) > 0) showOverlayToast('部分图片无法读取，请换一张');
  };
  return (
    <div className={styles.references} aria-label={`参考图片，共${images.length + 1}张`}>
      <figure>
        {canvas !== undefined && <img src={canvas} alt="" />}
        <figcaption>图片1</figcaption>
      </figure>
      {images.map((image, index) => (
        <Reference
          key={image.id}
          image={image}
          name={`图片${index + 2}`}
          onRemove={() => void references.remove(image.id)}
        />
      ))}
      {images.length < mostReferences && (
        <button
          className={styles.add}
          aria-label="添加参考图"
          disabled={isRestoring}
          onClick={() => void add()}
        >
          <MdAdd />
        </button>
      )}
      {images.length === 0 && <p>添加参考图</p>}
    </div>
  );
}

interface ReferenceProps {
  readonly image: ReferenceImage;
  readonly name: string;
  readonly onRemove: () => void;
}

function Reference({ image, name, onRemove }: ReferenceProps) {
  const { localPath, uploadProgress, uploadError } = image;
  const percent = uploadProgress === undefined ? undefined : Math.round(uploadProgress * 100);
  return (
    <figure
      aria-label={
        uploadError ? `${name}，上传失败` : percent === undefined ? name : `${name}，正在上传${percent}%`
      }
    >
      <AppCachedImage url={localPath} width={64} height={64} />
      <figcaption data-failed={uploadError || undefined}>
        {uploadError ?? (percent === undefined ? name : `${percent}%`)}
      </figcaption>
      <button aria-label={`删除${name}`} onClick={onRemove}>
        <MdClose />
      </button>
    </figure>
  );
}
