import { useState } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { RoleText } from './RoleText.tsx';

function Name() {
  const [text, setText] = useState('一二三四');
  return <RoleText label="名字" hint="名字" text={text} limit={5} onChange={setText} />;
}

/** Simulates typing, which leaves the text and the caret like this. */
function type(field: HTMLInputElement, text: string, caret: number, isComposing = false) {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text);
  field.setSelectionRange(caret, caret);
  field.dispatchEvent(new InputEvent('input', { bubbles: true, isComposing }));
}

test('excess characters are cut at the caret, after an input method has finished the word', async () => {
  const screen = await render(<Name />);
  const field = screen.getByRole('textbox').element() as HTMLInputElement;
  type(field, '零👩‍🎨一二三四', '零👩‍🎨'.length);
  await expect.poll(() => field.value).toBe('零一二三四');

  field.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }));
  type(field, '零一二三四ni hao', 11, true);
  await expect.poll(() => field.value).toBe('零一二三四ni hao');
  type(field, '零一二三四你好', 7, true);
  field.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true }));
  await expect.poll(() => field.value).toBe('零一二三四');
});
