import { useEffect, useState } from 'react';
import { SpUtil } from '../core/storage.ts';
import { useValue } from '../ui/hooks.ts';
import { usePage } from '../ui/PageStackView.tsx';
import { currentUserIdProvider } from './session/authController.ts';

/**
 * A text that somebody writes in a form. It goes with the form's page, whether that was sent or closed; but when the tab
 * was reloaded or ended meanwhile, the person finds it where they open the same form again.
 */
export function useKeptText(form: string, initial = ''): readonly [string, (text: string) => void] {
  const page = usePage();
  // A guest may sign in to send it: from then on it is theirs.
  const key = `unsent_text.${useValue(currentUserIdProvider) ?? 0}.${form}`;
  const [text, setText] = useState(() => (SpUtil.has(key) ? SpUtil.getString(key) : initial));
  // At once: the form still moves out of the screen when the same one can open again.
  useEffect(() => void page.result.then(() => SpUtil.remove(key)), [page, key]);
  const change = (next: string) => {
    setText(next);
    // At once: nobody says when a tab ends.
    if (next === initial) SpUtil.remove(key);
    else SpUtil.set(key, next);
  };
  return [text, change];
}
