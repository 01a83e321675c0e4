import { useEffect, useState } from 'react';
import { container } from '../core/state.ts';
import { SpUtil } from '../core/storage.ts';
import { currentUserIdProvider } from './session/authController.ts';

/**
 * A text that somebody writes in a form. It goes with the form, whether that was sent or closed; but when the page was
 * reloaded or ended meanwhile, the person finds it where they open the same form again.
 */
export function useKeptText(form: string, initial = ''): readonly [string, (text: string) => void] {
  const [key] = useState(() => `unsent_text.${container.read(currentUserIdProvider) ?? 0}.${form}`);
  const [text, setText] = useState(() => (SpUtil.has(key) ? SpUtil.getString(key) : initial));
  useEffect(() => () => SpUtil.remove(key), [key]);
  const change = (next: string) => {
    setText(next);
    // At once: nobody says when a tab ends.
    if (next === initial) SpUtil.remove(key);
    else SpUtil.set(key, next);
  };
  return [text, change];
}
