import { useState } from 'react';
import { preferences } from '../core/storage.ts';
import { useValue } from '../ui/hooks.ts';
import { currentUserIdProvider } from './session/authController.ts';

/** The storage keys of a form's text: one for the user, and one for guests, who may sign in to send it. */
export function useFormKeys(form: string): readonly [own: string, guest: string] {
  const userId = useValue(currentUserIdProvider) ?? 0;
  return [`unsent_text.${userId}.${form}`, `unsent_text.0.${form}`];
}

/**
 * State for text that the user types into a form. However the form closes, the text is there again the next time. Call
 * `forget` when it has been sent or discarded.
 */
export function usePersistedText(
  form: string,
  initial = '',
): readonly [text: string, change: (text: string) => void, forget: () => void] {
  const keys = useFormKeys(form);
  const [text, setText] = useState(() => {
    const key = keys.find((name) => preferences.has(name));
    return key === undefined ? initial : preferences.getString(key);
  });
  const forget = () => keys.forEach((key) => preferences.remove(key));
  const change = (next: string) => {
    setText(next);
    // Save right away, since a tab can end at any time.
    forget();
    if (next !== initial) preferences.set(keys[0], next);
  };
  return [text, change, forget];
}
