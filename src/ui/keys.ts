import type { KeyboardEvent } from 'react';

/**
 * Whether a key belongs to the input method, which is putting Chinese together: its Enter and Escape mean nothing else.
 * The last one of a word is known in Safari before 26 only by its old code.
 */
export function isForInputMethod({ nativeEvent }: KeyboardEvent): boolean {
  return nativeEvent.isComposing || nativeEvent.keyCode === 229;
}
