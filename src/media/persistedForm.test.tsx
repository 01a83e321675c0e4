import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { readText, writeFile } from '../core/files.ts';
import { StorageBox } from '../core/storage.ts';
import { usePersistedForm } from './persistedForm.ts';

const box = new StorageBox('unsent_pictures');

function Form() {
  const { images, setImages } = usePersistedForm('test');
  return <button onClick={() => setImages(['/temporary/picked.png'])}>{images.join() || 'empty'}</button>;
}

test('a form keeps its pictures when it closes; those of other forms are deleted after a month', async () => {
  await writeFile('/temporary/picked.png', 'picture');
  const daysAgo = (days: number) => [
    new File(['x'], 'x.png', { lastModified: Date.now() - days * 24 * 60 * 60_000 }),
  ];
  await box.change({ old: daysAgo(31), recent: daysAgo(29) });
  const first = await render(<Form />);
  await page.getByText('empty').click();
  await expect.poll(() => box.get('unsent_text.0.test')).toHaveLength(1);
  await first.unmount();
  expect((await box.entries()).map(([key]) => key)).toEqual(['recent', 'unsent_text.0.test']);

  await render(<Form />);
  const button = page.getByRole('button');
  await expect.element(button).toHaveTextContent(/png$/);
  expect(await readText(button.element().textContent)).toBe('picture');
});
