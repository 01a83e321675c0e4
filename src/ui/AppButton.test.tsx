import { expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppButton } from './AppButton.tsx';

test('a second tap right after the first does nothing, also when the button has changed', async () => {
  const first = vi.fn();
  const second = vi.fn();
  const { rerender } = await render(<AppButton onTap={first}>发送</AppButton>);
  /** By a clock of its own: between two real taps, a busy machine lets any time pass. */
  const tap = (time: number) => {
    const click = new MouseEvent('click', { bubbles: true });
    Object.defineProperty(click, 'timeStamp', { value: time });
    screen.getByRole('button', { name: '发送' }).element().dispatchEvent(click);
  };
  tap(1000);
  await rerender(<AppButton onTap={second}>发送</AppButton>);
  tap(1499);
  expect(first).toHaveBeenCalledOnce();
  expect(second).not.toHaveBeenCalled();
  tap(1500);
  expect(second).toHaveBeenCalledOnce();
});
