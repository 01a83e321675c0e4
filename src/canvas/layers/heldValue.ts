import { useState } from 'react';

/**
 * A value of the document while a finger changes it: what is shown, how to change it, and what to do when the finger
 * lifts.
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
    // What the document has comes back a moment later, and must not pull at the finger.
    if (!isHeld) setShown(value);
  }
  const change = (next: T) => {
    setIsHeld(true);
    setShown(next);
    onChange(next, false);
  };
  const end = () => {
    // Keys that change nothing are let go here too, such as those that take a step back.
    if (isHeld) onChange(shown, true);
    setIsHeld(false);
  };
  return [shown, change, end];
}
