import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PageStack } from '../core/pageStack.ts';
import { PageStackView } from '../ui/PageStackView.tsx';
import { usePersistedText } from './persistedText.ts';

function Form({ name }: { readonly name: string }) {
  const [text, setText] = usePersistedText('test', 'as it was');
  return <input aria-label={name} value={text} onChange={({ target }) => setText(target.value)} />;
}

test('unsent text survives a reload, and is deleted when the form closes', async () => {
  const stack = new PageStack();
  await render(<PageStackView stack={stack} />);
  const open = (name: string) => stack.push({ content: <Form name={name} />, isOpaque: false });
  // Like a tab that ended: its form was never closed.
  open('ended');
  await page.getByLabelText('ended').fill('half a senten');
  const next = open('next');
  await expect.element(page.getByLabelText('next')).toHaveValue('half a senten');
  next.close();
  // The closed form is still animating out.
  open('last');
  await expect.element(page.getByLabelText('last')).toHaveValue('as it was');
});
