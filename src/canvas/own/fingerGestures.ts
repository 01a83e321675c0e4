import { inputOf } from '../../core/drawing/pointerInput.ts';
import { Pointers } from '../../core/drawing/pointers.ts';

type FingerGesture = 'twoFingerTap' | 'threeFingerTap' | 'fingerIgnored';

/**
 * Detects gestures on the engine's view that the engine doesn't report. They can be recognised from the same pointer
 * events.
 */
export function listenForGestures(element: HTMLElement, tell: (gesture: FingerGesture) => void): () => void {
  const pointers = new Pointers({
    beginStroke: () => true,
    extendStroke: () => undefined,
    endStroke: () => undefined,
    cancelStroke: () => undefined,
    holdView: () => undefined,
    moveView: () => undefined,
    // The engine reports taps with one finger itself.
    tap: (fingers) => fingers !== 1 && tell(fingers === 2 ? 'twoFingerTap' : 'threeFingerTap'),
    ignoreFinger: () => tell('fingerIgnored'),
  });
  const phases = {
    pointerdown: 'down',
    pointermove: 'move',
    pointerup: 'up',
    pointercancel: 'cancel',
  } as const;
  const stop = new AbortController();
  for (const [type, phase] of Object.entries(phases)) {
    const hear = (event: Event) => {
      const pointer = event as PointerEvent;
      if (pointer.pointerType === 'mouse') return;
      if (phase === 'move' && pointer.buttons === 0) return;
      pointers.handle(inputOf(pointer, phase, element.getBoundingClientRect()));
    };
    element.addEventListener(type, hear, { signal: stop.signal });
  }
  return () => stop.abort();
}
