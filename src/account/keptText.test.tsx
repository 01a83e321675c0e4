import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PageStack } from '../core/pageStack.ts';
import { PageStackView } from '../ui/PageStackView.tsx';
import { useKeptText } from './keptText.ts';

function Form({ name }: { readonly name: string }) {
  const [text, setText] = useKeptText('test', 'as it was');
  return <input aria-label={name} value={text} onChange={({ target }) => setText(target.value)} />;
}

test('words of a tab that has ended are there when the form opens again, and go when it closes', async () => {
  const stack = new PageStack();
  await render(<PageStackView stack={stack} />);
  const open = (name: string) => stack.push({ content: <Form name={name} />, isOpaque: false });
  // A tab that ends closes nothing: its form is still there.
  open('ended');
  await page.getByLabelText('ended').fill('half a senten');
  const next = open('next');
  await expect.element(page.getByLabelText('next')).toHaveValue('half a senten');
  next.close();
  // The closed one is still on its way out of the screen.
  open('last');
  await expect.element(page.getByLabelText('last')).toHaveValue('as it was');
});
