import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { useKeptText } from './keptText.ts';

function Form({ name }: { readonly name: string }) {
  const [text, setText] = useKeptText('test', 'as it was');
  return <input aria-label={name} value={text} onChange={({ target }) => setText(target.value)} />;
}

test('words of a page that has ended are there when the form opens again, and go when it closes', async () => {
  // A page that ends closes nothing: its form is still there.
  const ended = await render(<Form name="ended" />);
  await ended.getByLabelText('ended').fill('half a senten');
  const next = await render(<Form name="next" />);
  await expect.element(next.getByLabelText('next')).toHaveValue('half a senten');
  await next.unmount();
  const last = await render(<Form name="last" />);
  await expect.element(last.getByLabelText('last')).toHaveValue('as it was');
});
