import { useEffect, useRef, useState, type ReactNode, type RefObject } from 'react';
import { container } from '../../core/state.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { usePanelsAreSheets } from '../../ui/FloatingPanel.tsx';
import { useValue } from '../../ui/hooks.ts';
import { hideLoading, showLoading } from '../../ui/loading.tsx';
import { useLeaveGuard, usePage } from '../../ui/PageStackView.tsx';
import { Panels } from '../page/panels.ts';
import { ToolCapsule, TopBar } from '../page/ToolCapsule.tsx';
import styles from './Desk.module.css';
import type { Drawing } from './drawing.ts';
import type { HandController } from './hands.ts';
import { useShortcuts } from './shortcuts.ts';
import { DeskContext, type DeskTool } from './tool.ts';

interface DeskProps {
  readonly drawing: Drawing;
  /** In the order of their buttons. */
  readonly tools: readonly DeskTool[];
}

/** All controls around the canvas, put together from the tools. */
export function Desk({ drawing, tools }: DeskProps) {
  const { engine, saving } = drawing;
  const page = usePage();
  const isSheet = usePanelsAreSheets();
  const all = useValue(drawing.hands).panels;
  const panels = isSheet ? Panels.asSheets(all) : all;
  const hands = container.controller(drawing.hands);
  // Always there: who takes back a stroke at once is quicker than the news that it can be taken back.
  const layers = container.controller(drawing.layers);

  const { isPenDown, lastPress } = useCanvasPress();
  const openCount = panels.open.length;
  const lastOpening = useRef(0);
  useEffect(() => {
    lastOpening.current = performance.now();
  }, [openCount]);

  const holdsTaps = Panels.hasUnpinned(panels);
  useEffect(() => engine.tell('view', 'holdTaps', holdsTaps), [engine, holdsTaps]);
  useEffect(
    () =>
      engine.onEvent(({ type }) => {
        // News of a quick stroke may come when the person has opened a panel since.
        const isNew = lastPress.current > lastOpening.current;
        if (type === 'canvasTapped' || (type === 'strokeStarted' && isNew)) hands.closePanels();
        else if (type === 'twoFingerTap') layers.undo();
        else if (type === 'threeFingerTap') layers.redo();
      }),
    [engine, hands, layers, lastPress],
  );
  useShortcuts({
    'mod+z': () => layers.undo(),
    'mod+shift+z': () => layers.redo(),
    'mod+y': () => layers.redo(),
    'mod+s': () => void container.controller(saving).save(),
    escape: () => {
      hands.borrow(undefined);
      hands.closePanels();
    },
  });

  const isLeaving = useRef(false);
  useLeaveGuard(() => {
    // The phone's way back first closes what covers half of the canvas.
    if (isSheet && panels.open.length > 0 && !isLeaving.current) {
      hands.closePanels();
      return false;
    }
    isLeaving.current = false;
    return leave(drawing);
  });
  useSavingWhenHidden(drawing);

  const buttons = (areApart: boolean) =>
    tools.map(({ name, Button, isApart = false }) => Button && isApart === areApart && <Button key={name} />);
  return (
    <DeskContext value={{ drawing, tools }}>
      {tools.map(({ name, Overlay }) => Overlay && <Overlay key={name} />)}
      <div className={styles.controls} data-resting={isPenDown || undefined}>
        {tools.map(({ name, Controls }) => Controls && <Controls key={name} />)}
        <SaveProblem saving={saving} />
        <TopBar
          onBack={() => {
            isLeaving.current = true;
            page.leave();
          }}
        >
          <h1 className={styles.title}>{drawing.document.name}</h1>
          <ToolCapsule>{buttons(false)}</ToolCapsule>
          {buttons(true)}
        </TopBar>
        <div ref={useSideWidth(hands)} className={styles.side}>
          {tools.map(({ name, Side }) => Side && <Side key={name} />)}
        </div>
        <div ref={usePinnedWidth(panels, hands)} className={styles.panels} data-sheet={isSheet || undefined}>
          {tools.map(
            ({ name, Panel }) =>
              Panel && (
                <PanelPlace
                  key={name}
                  isOpen={panels.open.includes(name)}
                  isPinned={panels.pinned.includes(name)}
                >
                  <Panel
                    isPinned={panels.pinned.includes(name)}
                    onTogglePinned={() => hands.togglePinned(name)}
                    onClose={() => hands.closePanel(name)}
                  />
                </PanelPlace>
              ),
          )}
        </div>
      </div>
    </DeskContext>
  );
}

/**
 * When something last came down on the canvas, and whether a pen is there: then the hand that holds it rests on the
 * screen, and must press no button.
 */
function useCanvasPress() {
  const [id, setId] = useState<number>();
  const lastPress = useRef(0);
  useEffect(() => {
    const down = ({ pointerType, pointerId, target, timeStamp }: PointerEvent) => {
      if ((target as Element).closest(`.${styles.controls}`)) return;
      lastPress.current = timeStamp;
      if (pointerType === 'pen') setId(pointerId);
    };
    const up = ({ pointerId }: PointerEvent) => setId((held) => (held === pointerId ? undefined : held));
    addEventListener('pointerdown', down, { capture: true });
    addEventListener('pointerup', up, { capture: true });
    addEventListener('pointercancel', up, { capture: true });
    return () => {
      removeEventListener('pointerdown', down, { capture: true });
      removeEventListener('pointerup', up, { capture: true });
      removeEventListener('pointercancel', up, { capture: true });
    };
  }, []);
  return { isPenDown: id !== undefined, lastPress };
}

/** Beside each panel, and between them and the edge of the screen. */
const panelGap = 12;
/** In milliseconds: who pulls a panel wider does so in many steps. */
const restTime = 368;

/** The canvas makes room for panels that stay. */
function usePinnedWidth({ open, pinned }: Panels, hands: HandController): RefObject<HTMLDivElement | null> {
  const place = useRef<HTMLDivElement>(null);
  const names = open.filter((name) => pinned.includes(name)).join();
  useEffect(() => {
    const panels = place.current!.querySelectorAll<HTMLElement>(':scope > [data-pinned]:not([data-leaving])');
    const measure = () => {
      const widths = Array.from(panels, ({ offsetWidth }) => offsetWidth + panelGap);
      hands.setTaken({ right: widths.reduce((sum, width) => sum + width, widths.length > 0 ? panelGap : 0) });
    };
    measure();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const resized = new ResizeObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(measure, restTime);
    });
    for (const panel of panels) resized.observe(panel);
    return () => {
      clearTimeout(timer);
      resized.disconnect();
    };
  }, [names, hands]);
  return place;
}

/** Controls at the left edge move aside at once, the canvas when the panel has its width. */
function useSideWidth(hands: HandController): RefObject<HTMLDivElement | null> {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const side = place.current!;
    const page = side.closest(`.${styles.controls}`)!.parentElement!;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const resized = new ResizeObserver(() => {
      const left = side.offsetWidth && side.offsetWidth + panelGap;
      page.style.setProperty('--side', `${left}px`);
      clearTimeout(timer);
      const isSwitched = (left === 0) !== (hands.state.taken.left === 0);
      timer = setTimeout(() => hands.setTaken({ left }), isSwitched ? 0 : restTime);
    });
    resized.observe(side);
    return () => {
      clearTimeout(timer);
      resized.disconnect();
    };
  }, [hands]);
  return place;
}

interface PanelPlaceProps {
  readonly isOpen: boolean;
  readonly isPinned: boolean;
  readonly children: ReactNode;
}

/** Keeps a panel until it has left the screen. */
function PanelPlace({ isOpen, isPinned, children }: PanelPlaceProps) {
  const [isThere, setIsThere] = useState(isOpen);
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isOpen) return undefined;
    const opener = document.activeElement;
    const panel = place.current;
    return () => {
      // What lies in a closing panel loses the focus.
      const { activeElement } = document;
      const isLost = !activeElement || activeElement === document.body || panel?.contains(activeElement);
      if (isLost && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, [isOpen]);
  if (isOpen && !isThere) setIsThere(true);
  if (!isThere) return null;
  return (
    <div
      ref={place}
      className={styles.panel}
      data-leaving={!isOpen || undefined}
      data-pinned={isPinned || undefined}
      inert={!isOpen}
      onAnimationEnd={({ target, currentTarget }) => {
        if (target === currentTarget && !isOpen) setIsThere(false);
      }}
    >
      {children}
    </div>
  );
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

/** Waiting for less isn't worth a word, in milliseconds. */
const patience = 600;

/** Saves, and answers whether the page may close. */
async function leave({ engine, saving, brushes, hands }: Drawing): Promise<boolean> {
  container.controller(brushes).rememberColor();
  for (;;) {
    const timer = setTimeout(() => showLoading('正在保存'), patience);
    // A stroke may still wait for its brush, as when a canvas was opened a moment ago.
    await engine.tools.view.stop().catch(() => undefined);
    await container.controller(hands).finish();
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
