import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { BrushControlDrawer } from '../../src/brush/model/BrushControlDrawer.tsx';
import { BrushPanel } from '../../src/brush/model/BrushPanel.tsx';
import { LayerPanel } from '../../src/canvas/layers/LayerPanel.tsx';
import { ColorPanel } from '../../src/canvas/page/ColorPanel.tsx';
import { Panels, type PanelName } from '../../src/canvas/page/panels.ts';
import { ToolCapsule, TopBarBackButton } from '../../src/canvas/page/ToolCapsule.tsx';
import { rgbFromColor } from '../../src/core/format.ts';
import { container } from '../../src/core/state.ts';
import { showConfirmDialog } from '../../src/ui/dialogs.tsx';
import { usePanelsAreSheets } from '../../src/ui/FloatingPanel.tsx';
import { useValue } from '../../src/ui/hooks.ts';
import { hideLoading, showLoading } from '../../src/ui/loading.tsx';
import { showOverlayToast } from '../../src/ui/notices.tsx';
import { useLeaveGuard, usePage } from '../../src/ui/PageStackView.tsx';
import { currentLayout } from '../../src/ui/theme.ts';
import type { Tool } from './brushes.ts';
import { placeDocument } from './CanvasGround.tsx';
import type { Drawing } from './drawing.ts';
import styles from './DrawingPage.module.css';
import { Eyedropper } from './Eyedropper.tsx';
import { LayerThumbnail } from './LayerThumbnail.tsx';
import { useShortcuts } from './shortcuts.ts';
import { useViewport } from './useViewport.ts';
import { ViewHand } from './ViewHand.tsx';
import { ViewStatus } from './ViewStatus.tsx';

/** All controls around the canvas. */
export function Desk({ drawing }: { readonly drawing: Drawing }) {
  const { engine, document } = drawing;
  const page = usePage();
  const isSheet = usePanelsAreSheets();
  const layers = useValue(drawing.layers);
  const brushes = useValue(drawing.brushes);
  const layerBox = container.controller(drawing.layers);
  const brushBox = container.controller(drawing.brushes);
  const [allPanels, setPanels] = useState(Panels.none);
  // Only one sheet has room, and none can be pinned.
  const panels = isSheet ? { open: allPanels.open.slice(-1), pinned: [] } : allPanels;
  const [isPicking, setIsPicking] = useState(false);
  const [hand, setHand] = useState<'move' | 'turn'>();
  const { color, tool } = brushes;

  const toggle = (name: PanelName) => setPanels(Panels.toggle(panels, name));
  const closePanels = () => setPanels(Panels.closeUnpinned(panels));
  const chooseTool = (next: Tool) => {
    brushBox.chooseTool(next);
    if (next === tool) toggle('brushes');
    else closePanels();
  };
  const fit = () => {
    const { x, y, width } = placeDocument(currentLayout(), document);
    engine.tell('view', 'show', { x, y }, width);
  };
  const zoom = (factor: number) => {
    const middle = { x: innerWidth / 2, y: innerHeight / 2 };
    engine.tell('view', 'move', middle, middle, factor, 0);
  };
  // Always there: who takes back a stroke at once is quicker than the news that it can be taken back.
  const undo = () => layerBox.undo();
  const redo = () => layerBox.redo();

  const holdsTaps = Panels.hasUnpinned(panels);
  useEffect(() => engine.tell('view', 'holdTaps', holdsTaps), [engine, holdsTaps]);
  const hear = useEffectEvent((type: string) => {
    if (type === 'canvasTapped' || type === 'strokeStarted') closePanels();
    else if (type === 'twoFingerTap') undo();
    else if (type === 'threeFingerTap') redo();
  });
  useEffect(
    () =>
      engine.onEvent(({ type, data }) => {
        hear(type);
        if (type === 'layerEditBlocked') {
          showOverlayToast(data.reason === 'locked' ? '图层已锁定' : '图层已隐藏，无法绘制');
        }
      }),
    [engine],
  );

  useShortcuts(
    () => page.stack.top === page,
    {
      'mod+z': undo,
      'mod+shift+z': redo,
      'mod+y': redo,
      'mod+s': () => void container.controller(drawing.saving).save(),
      'mod+0': fit,
      'mod+=': () => zoom(1.25),
      'mod+-': () => zoom(0.8),
      b: () => tool !== 'brush' && chooseTool('brush'),
      e: () => tool !== 'eraser' && chooseTool('eraser'),
      i: () => setIsPicking(!isPicking),
      '[': () => brushBox.scaleSize(1 / 1.15),
      ']': () => brushBox.scaleSize(1.15),
      escape: () => {
        setIsPicking(false);
        closePanels();
      },
    },
    {
      ' ': (isHeld) => setHand(isHeld ? 'move' : undefined),
      r: (isHeld) => setHand(isHeld ? 'turn' : undefined),
      alt: setIsPicking,
    },
  );

  const { saving } = drawing;
  const isLeaving = useRef(false);
  useLeaveGuard(() => {
    // The phone's way back first closes what covers half of the canvas.
    if (isSheet && panels.open.length > 0 && !isLeaving.current) {
      setPanels(Panels.none);
      return false;
    }
    isLeaving.current = false;
    return leave(drawing);
  });
  useSavingWhenHidden(drawing);

  const panel = (name: PanelName, content: (props: PanelProps) => ReactNode) => (
    <PanelPlace isOpen={panels.open.includes(name)}>
      {content({
        isPinned: panels.pinned.includes(name),
        onTogglePinned: () => setPanels(Panels.togglePinned(panels, name)),
        onClose: () => setPanels(Panels.close(panels, name)),
      })}
    </PanelPlace>
  );
  return (
    <>
      {hand && <ViewHand engine={engine} action={hand} />}
      <Eyedropper
        engine={engine}
        isOn={isPicking}
        color={color}
        onColor={(next) => brushBox.setColor(next)}
        onEnd={() => setIsPicking(false)}
      />
      <div className={styles.drawer}>
        <Drawer
          drawing={drawing}
          isPickingColor={isPicking}
          onPickColor={() => setIsPicking(!isPicking)}
          onUndo={layers.canUndo ? undo : undefined}
          onRedo={layers.canRedo ? redo : undefined}
        />
      </div>
      <ViewStatus engine={engine} onFit={fit} />
      <SaveProblem saving={saving} />
      <div className={styles.bar}>
        <TopBarBackButton
          onTap={() => {
            isLeaving.current = true;
            page.leave();
          }}
        />
        <ToolCapsule
          color={color}
          tool={tool}
          isColorActive={isPicking || panels.open.includes('color')}
          isLayerPanelOpen={panels.open.includes('layers')}
          onColor={() => toggle('color')}
          onDropColor={(x, y) => void pour(drawing, x, y)}
          onBrush={() => chooseTool('brush')}
          onEraser={() => chooseTool('eraser')}
          onLayers={() => toggle('layers')}
        />
      </div>
      <div className={styles.panels} data-sheet={isSheet || undefined}>
        {panel('color', (props) => (
          <ColorPanel
            {...props}
            color={color}
            recentColors={brushes.recentColors}
            onChange={(next) => brushBox.setColor(next)}
            onPick={(next) => {
              brushBox.setColor(next);
              brushBox.rememberColor();
              props.onClose();
            }}
          />
        ))}
        {panel('brushes', (props) => (
          <BrushPanel
            {...props}
            title={tool === 'brush' ? '笔刷' : '橡皮擦'}
            groups={brushes[tool].catalog?.groups}
            selectedBrushId={brushes[tool].catalog?.selectedBrushId ?? undefined}
            onSelect={(brushId) => brushBox.chooseBrush(brushId)}
          />
        ))}
        {panel('layers', (props) => (
          <LayerPanel
            {...props}
            layers={layers.layers}
            selectedId={layers.selectedId}
            background={layers.background}
            actions={layerBox}
            thumbnail={({ id }) => (
              <LayerThumbnail
                engine={engine}
                document={document}
                layerId={id}
                version={layers.versions.get(id) ?? 0}
              />
            )}
          />
        ))}
      </div>
    </>
  );
}

interface PanelProps {
  readonly isPinned: boolean;
  readonly onTogglePinned: () => void;
  readonly onClose: () => void;
}

/** Keeps a panel until it has left the screen. */
function PanelPlace({ isOpen, children }: { readonly isOpen: boolean; readonly children: ReactNode }) {
  const [isThere, setIsThere] = useState(isOpen);
  if (isOpen && !isThere) setIsThere(true);
  if (!isThere) return null;
  return (
    <div
      className={styles.panel}
      data-leaving={!isOpen || undefined}
      inert={!isOpen}
      onAnimationEnd={({ target, currentTarget }) => {
        if (target === currentTarget && !isOpen) setIsThere(false);
      }}
    >
      {children}
    </div>
  );
}

interface DrawerProps {
  readonly drawing: Drawing;
  readonly isPickingColor: boolean;
  readonly onPickColor: () => void;
  readonly onUndo: (() => void) | undefined;
  readonly onRedo: (() => void) | undefined;
}

function Drawer({ drawing, ...props }: DrawerProps) {
  const { tool, ...brushes } = useValue(drawing.brushes);
  const box = container.controller(drawing.brushes);
  const { properties } = brushes[tool];
  return (
    <BrushControlDrawer
      {...props}
      properties={properties}
      tipPath={useTip(drawing, properties.brushId)}
      scale={useViewport(drawing.engine)?.scale ?? 1}
      onChange={(value) => box.setValue(value)}
      onChangeEnd={() => box.endValue()}
    />
  );
}

/** The path of a picture of the brush's tip. */
function useTip({ app }: Drawing, brushId: unknown): string | undefined {
  const [tip, setTip] = useState<{ readonly brushId: unknown; readonly path: string }>();
  useEffect(() => {
    const show = async () => {
      const answer = await app.ask('resolveSidebarBrushHeadPreview', { properties: { brushId } });
      if (answer.ok) setTip({ brushId, path: answer.headPath });
    };
    // The drawer does without one.
    show().catch(() => undefined);
  }, [app, brushId]);
  return tip?.brushId === brushId ? tip?.path : undefined;
}

/** Says that the work isn't safe, for as long as that is so. */
function SaveProblem({ saving }: Pick<Drawing, 'saving'>) {
  const { problem } = useValue(saving);
  if (problem === undefined) return null;
  return (
    <div className={styles.problem} role="alert">
      <span>{problem}</span>
      <button onClick={() => void container.controller(saving).save()}>重试</button>
    </div>
  );
}

/** Pours the colour out where it was dropped. On an empty layer, what other layers show makes the edges. */
async function pour({ engine, brushes }: Drawing, clientX: number, clientY: number): Promise<void> {
  const { left, top } = engine.view!.origin;
  const [x, y] = await engine.tools.view.toDocument(clientX - left, clientY - top);
  const { activeId, layers: stack } = await engine.tools.document.snapshot();
  const isEmpty = !stack.find(({ layer }) => layer.id === activeId)?.bounds;
  const color = rgbFromColor(container.read(brushes).color);
  await engine.tools.fill.fill(activeId, x, y, { color, tolerance: 32, growth: 0, seesAll: isEmpty });
}

/** Waiting for less isn't worth a word, in milliseconds. */
const patience = 600;

/** Saves, and answers whether the page may close. */
async function leave({ engine, saving, brushes }: Drawing): Promise<boolean> {
  container.controller(brushes).rememberColor();
  for (;;) {
    const timer = setTimeout(() => showLoading('正在保存'), patience);
    // A stroke may still wait for its brush, as when a canvas was opened a moment ago.
    await engine.tools.view.stop().catch(() => undefined);
    const isSaved = await container.controller(saving).save();
    clearTimeout(timer);
    hideLoading();
    if (isSaved) return true;
    const answer = await showConfirmDialog({
      title: '作品还没有保存',
      content: container.read(saving).problem ?? '保存未完成，请重试',
      confirmText: '重试',
      cancelText: '不保存离开',
    });
    if (answer !== true) return answer === false;
  }
}

/** A hidden page may never be seen again. Who closes or reloads it before all is saved is asked first. */
function useSavingWhenHidden({ app, brushes, saving }: Drawing): void {
  useEffect(() => {
    const save = () => {
      if (document.visibilityState !== 'hidden') return;
      container.controller(brushes).rememberColor();
      app.ask('flushForLifecycle', {}).catch(() => undefined);
      void container.controller(saving).save('requestFlushFast');
    };
    const ask = (event: Event) => {
      if (!container.controller(saving).isSafe) event.preventDefault();
    };
    document.addEventListener('visibilitychange', save);
    addEventListener('beforeunload', ask);
    return () => {
      document.removeEventListener('visibilitychange', save);
      removeEventListener('beforeunload', ask);
    };
  }, [app, brushes, saving]);
}
