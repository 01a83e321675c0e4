import type { KeyboardEvent } from 'react';

/**
 * Whether the input method handles this key. While someone composes Chinese text, Enter and Escape belong to it.
 * Safari before 26 marks the last key of a word only by its old key code.
 */
export function isComposing({ nativeEvent }: KeyboardEvent): boolean {
  return nativeEvent.isComposing || nativeEvent.keyCode === 229;
}
