import { useEffect, useEffectEvent, type RefObject } from 'react';
import { palmWidth } from '../../core/drawing/pointers.ts';

/** While this is open, calls back when the user presses anything outside the element. Ignores resting hands. */
export function usePressElsewhere(
  element: RefObject<Element | null>,
  isOpen: boolean,
  onPress: () => void,
): void {
  const press = useEffectEvent(onPress);
  useEffect(() => {
    if (!isOpen) return undefined;
    const down = ({ target, width, height }: PointerEvent) => {
      if (Math.max(width, height) <= palmWidth && !element.current!.contains(target as Node)) press();
    };
    addEventListener('pointerdown', down, { capture: true });
    return () => removeEventListener('pointerdown', down, { capture: true });
  }, [element, isOpen]);
}
