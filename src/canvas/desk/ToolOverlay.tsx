import { useEffect, useEffectEvent, useRef, type PointerEvent, type ReactNode } from 'react';
import type { Point } from '../../core/pixels/geometry.ts';
import { container } from '../../core/state.ts';
import { useValue } from '../../ui/hooks.ts';
import { inputOf, sampleOf, type PointerInput } from '../../core/drawing/pointerInput.ts';
import { Pointers } from '../../core/drawing/pointers.ts';
import { useShownPanels } from './panelInsets.ts';
import { Panels } from './panels.ts';
import { useDrawing } from './tool.ts';
import styles from './ToolOverlay.module.css';
import { moveByWheel } from '../../core/drawing/wheel.ts';

interface ToolOverlayProps {
  /** A finger, a pen or a mouse has come down, and moved or lifted since. False where it finds nothing to do. */
  readonly onPress: (at: Point) => boolean;
  readonly onDrag?: (at: Point) => void;
  readonly onRelease: () => void;
  /** A second finger came, or the system took the pointer away: it was not meant. */
  readonly onCancel: () => void;
  /** A mouse or a pen that isn't down. */
  readonly onHover?: (at: Point) => void;
  readonly cursor?: string | undefined;
  /** Taps of several fingers take nothing back: that would end what the tool has begun. */
  readonly keepsSteps?: boolean;
  /** Whether a second finger cancels also what has gone on for long. */
  readonly takesBackAll?: boolean;
  readonly children?: ReactNode;
}

/**
 * Takes the pointers of the canvas for a tool. As while people draw, two fingers move the document, taps of several take
 * back, and panels close with the next touch; only the tool's own one stays. Places are those of the engine's view.
 */
export function ToolOverlay({
  onPress,
  onDrag,
  onRelease,
  onCancel,
  onHover,
  keepsSteps = false,
  takesBackAll = false,
  ...look
}: ToolOverlayProps) {
  const { engine, ...drawing } = useDrawing();
  const ground = useRef<HTMLDivElement>(null);
  const press = useEffectEvent((at: Point) => onPress(at));
  const drag = useEffectEvent((places: readonly Point[]) => {
    for (const place of places) onDrag?.(place);
  });
  const release = useEffectEvent(() => onRelease());
  const cancel = useEffectEvent(() => onCancel());
  const { tool } = useValue(drawing.toolbox);
  const panels = useShownPanels(drawing);
  const others = { ...panels, open: panels.open.filter((name) => name !== tool) };
  const holdsTaps = Panels.hasUnpinned(others);
  const closePanels = useEffectEvent(() => {
    if (holdsTaps) container.controller(drawing.toolbox).closePanels();
  });
  const tap = useEffectEvent((fingers: 1 | 2 | 3) => {
    const layers = container.controller(drawing.layers);
    if (fingers === 1) closePanels();
    else if (keepsSteps) return;
    else if (fingers === 2) layers.undo();
    else layers.redo();
  });
  const pointers = useRef<Pointers>(undefined);
  useEffect(() => {
    const own = new Pointers({
      beginStroke([first, ...rest]) {
        closePanels();
        const isPressed = press(first!);
        if (isPressed) drag(rest);
        return isPressed;
      },
      extendStroke: (samples) => drag(samples),
      endStroke: () => release(),
      cancelStroke: () => cancel(),
      holdView: () => undefined,
      moveView: (from, to, factor, turn) => engine.tell('view', 'move', from, to, factor, turn),
      tap: (fingers) => tap(fingers),
    });
    pointers.current = own;
    return () => own.stop();
  }, [engine]);
  useEffect(() => {
    pointers.current!.holdsTaps = holdsTaps;
    pointers.current!.takesBackAll = takesBackAll;
  }, [engine, holdsTaps, takesBackAll]);

  useEffect(() => {
    const element = ground.current!;
    const turn = (event: WheelEvent) =>
      moveByWheel(event, element.getBoundingClientRect(), (...move) => engine.tell('view', 'move', ...move));
    element.addEventListener('wheel', turn, { passive: false });
    return () => element.removeEventListener('wheel', turn);
  }, [engine]);

  const follow = (phase: PointerInput['phase']) => (event: PointerEvent<HTMLElement>) => {
    const { nativeEvent: native, currentTarget } = event;
    if (phase === 'down') {
      if (native.pointerType === 'mouse' && native.button !== 0) return;
      currentTarget.setPointerCapture(native.pointerId);
    }
    const origin = currentTarget.getBoundingClientRect();
    if (phase === 'move' && native.buttons === 0) onHover?.(sampleOf(native, origin));
    else pointers.current?.handle(inputOf(native, phase, origin));
  };
  return (
    <div
      ref={ground}
      className={styles.ground}
      style={{ cursor: look.cursor }}
      onPointerDown={follow('down')}
      onPointerMove={follow('move')}
      onPointerUp={follow('up')}
      onPointerCancel={follow('cancel')}
    >
      {look.children}
    </div>
  );
}
