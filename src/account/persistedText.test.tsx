import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PageStack } from '../core/pageStack.ts';
import { PageStackView } from '../ui/PageStackView.tsx';
import { usePersistedText } from './persistedText.ts';

function Form({ name }: { readonly name: string }) {
  const [text, setText, forget] = usePersistedText('test', 'as it was');
  return (
    <>
      <input aria-label={name} value={text} onChange={({ target }) => setText(target.value)} />
      <button onClick={forget}>send {name}</button>
    </>
  );
}

test('unsent text is restored however its form was closed', async () => {
  const stack = new PageStack();
  await render(<PageStackView stack={stack} />);
  const open = (name: string) => stack.push({ content: <Form name={name} />, isOpaque: false });
  const first = open('first');
  await page.getByLabelText('first').fill('half a senten');
  first.close();
  const next = open('next');
  await expect.element(page.getByLabelText('next')).toHaveValue('half a senten');
  await page.getByText('send next').click();
  next.close();
  // The closed form is still animating out.
  open('last');
  await expect.element(page.getByLabelText('last')).toHaveValue('as it was');
});
