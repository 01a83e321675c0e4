import { expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PressScaleWrapper } from './PressScaleWrapper.tsx';

test('a card opens by tap and by keyboard, but not by a tap on a button inside it', async () => {
  const open = vi.fn();
  const like = vi.fn();
  await render(
    <PressScaleWrapper label="作品 晨光" onTap={open}>
      <p>晨光</p>
      <button onClick={like}>喜欢</button>
    </PressScaleWrapper>,
  );
  await screen.getByRole('button', { name: '喜欢' }).click();
  expect(like).toHaveBeenCalledOnce();
  expect(open).not.toHaveBeenCalled();
  await screen.getByText('晨光').click();
  const card = screen.getByRole('button', { name: '作品 晨光' }).element() as HTMLElement;
  card.focus();
  card.click();
  expect(open).toHaveBeenCalledTimes(2);
});
