import { expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppButton } from './AppButton.tsx';

test('the second tap of a double tap does nothing, also when the button has changed', async () => {
  const first = vi.fn();
  const second = vi.fn();
  const { rerender } = await render(<AppButton onTap={first}>发送</AppButton>);
  /** Clicks with a fixed time stamp, since real taps can be any time apart on a busy machine. */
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
