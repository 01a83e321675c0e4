import { useState } from 'react';

/**
 * The document reports each change a moment later. So while a finger is on a control, the control shows its own value
 * instead of the document's.
 */
export function useHeldValue<T>(
  value: T,
  onChange: (value: T, isEnded: boolean) => void,
): readonly [shown: T, change: (next: T) => void, end: () => void] {
  const [given, setGiven] = useState(value);
  const [shown, setShown] = useState(value);
  const [isHeld, setIsHeld] = useState(false);
  if (value !== given) {
    setGiven(value);
    if (!isHeld) setShown(value);
  }
  const change = (next: T) => {
    setIsHeld(true);
    setShown(next);
    onChange(next, false);
  };
  const end = () => {
    // Also called for keys that change nothing, such as undo.
    if (isHeld) onChange(shown, true);
    setIsHeld(false);
  };
  return [shown, change, end];
}
