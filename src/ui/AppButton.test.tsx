import { expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppButton } from './AppButton.tsx';

test('a second tap right after the first does nothing, also when the button has changed', async () => {
  const first = vi.fn();
  const second = vi.fn();
  const { rerender } = await render(<AppButton onTap={first}>发送</AppButton>);
  const button = screen.getByRole('button', { name: '发送' });
  await button.click();
  await rerender(<AppButton onTap={second}>发送</AppButton>);
  await button.click();
  expect(first).toHaveBeenCalledOnce();
  expect(second).not.toHaveBeenCalled();
  await new Promise((resolve) => setTimeout(resolve, 500));
  await button.click();
  expect(second).toHaveBeenCalledOnce();
});
