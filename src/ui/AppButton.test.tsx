import { expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppButton } from './AppButton.tsx';
import './theme.css';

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

test("text follows the browser's text size", async () => {
  await render(
    <p style={{ font: 'var(--font-14)' }}>
      作品 <AppButton fontSize={12}>发送</AppButton>
    </p>,
  );
  const root = document.documentElement;
  root.style.fontSize = '200%';
  const sizeOf = (text: string) => getComputedStyle(screen.getByText(text).element()).fontSize;
  expect([sizeOf('作品'), sizeOf('发送')]).toEqual(['28px', '24px']);
  root.style.fontSize = '';
});
