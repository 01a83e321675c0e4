import { useEffect, useEffectEvent, useRef, type PointerEvent, type ReactNode } from 'react';
import type { Point } from '../../core/pixels/geometry.ts';
import { container } from '../../core/state.ts';
import { inputOf, Pointers, sampleOf, type PointerInput } from './pointers.ts';
import { useDrawing } from './tool.ts';
import styles from './ToolGround.module.css';
import { moveByWheel } from './wheel.ts';

interface ToolGroundProps {
  /** A finger, a pen or a mouse has come down, and moved or lifted since. False where it finds nothing to do. */
  readonly onPress: (at: Point) => boolean;
  readonly onDrag?: (at: Point) => void;
  readonly onRelease: () => void;
  /** A second finger came, or the system took the pointer away: it was not meant. */
  readonly onCancel: () => void;
  /** A mouse or a pen that isn't down. */
  readonly onHover?: (at: Point) => void;
  readonly cursor?: string | undefined;
  readonly children?: ReactNode;
}

/**
 * Takes the pointers of the canvas for a tool. Two fingers still move the document, and taps of several take back, as
 * they do while people draw. Places are those of the engine's view.
 */
export function ToolGround({ onPress, onDrag, onRelease, onCancel, onHover, ...look }: ToolGroundProps) {
  const { engine, ...drawing } = useDrawing();
  const ground = useRef<HTMLDivElement>(null);
  const press = useEffectEvent((at: Point) => onPress(at));
  const drag = useEffectEvent((places: readonly Point[]) => {
    for (const place of places) onDrag?.(place);
  });
  const release = useEffectEvent(() => onRelease());
  const cancel = useEffectEvent(() => onCancel());
  const pointers = useRef<Pointers>(undefined);
  useEffect(() => {
    const layers = container.controller(drawing.layers);
    const own = new Pointers({
      beginStroke([first, ...rest]) {
        const isPressed = press(first!);
        if (isPressed) drag(rest);
        return isPressed;
      },
      extendStroke: (samples) => drag(samples),
      endStroke: () => release(),
      cancelStroke: () => cancel(),
      holdView: () => undefined,
      moveView: (from, to, factor, turn) => engine.tell('view', 'move', from, to, factor, turn),
      tap: (fingers) => (fingers === 2 ? layers.undo() : layers.redo()),
    });
    pointers.current = own;
    return () => own.stop();
  }, [engine, drawing.layers]);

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
