import { useEffect, useState } from 'react';
import { SpUtil } from '../core/storage.ts';
import { useValue } from '../ui/hooks.ts';
import { usePage } from '../ui/PageStackView.tsx';
import { currentUserIdProvider } from './session/authController.ts';

/**
 * State for text that the user types into a form. It survives a reload or the end of the tab, and is deleted when the
 * form's page closes.
 */
export function usePersistedText(form: string, initial = ''): readonly [string, (text: string) => void] {
  const page = usePage();
  // If a guest signs in to send it, it moves to their account.
  const key = `unsent_text.${useValue(currentUserIdProvider) ?? 0}.${form}`;
  const [text, setText] = useState(() => (SpUtil.has(key) ? SpUtil.getString(key) : initial));
  // Don't wait for the unmount: the same form can open again while this one animates out.
  useEffect(() => void page.result.then(() => SpUtil.remove(key)), [page, key]);
  const change = (next: string) => {
    setText(next);
    // Save right away, since a tab can end at any time.
    if (next === initial) SpUtil.remove(key);
    else SpUtil.set(key, next);
  };
  return [text, change];
}
