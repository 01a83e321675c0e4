import { afterEach, expect, test, vi } from 'vitest';
import { page as screen, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { pages } from '../../../core/navigation.ts';
import { AppScreen } from '../../../ui/AppScreen.tsx';
import { pauseBetweenTaps } from '../../../ui/testTouch.ts';
import '../../../ui/theme.css';
import { showBubbleMenu } from './bubbleMenu.tsx';

afterEach(() => pages.closeAll());

test('a tap outside only closes the menu, but a right click reaches what is there', async () => {
  const like = vi.fn();
  const open = vi.fn();
  pages.push({
    content: (
      <button onClick={like} onContextMenu={open}>
        点赞
      </button>
    ),
  });
  await render(<AppScreen />);
  const button = screen.getByRole('button', { name: '点赞' });
  await expect.element(button).toBeVisible();
  const { x, y } = button.element().getBoundingClientRect();
  void showBubbleMenu([{ label: '复制', act: () => undefined }], { x: 200, y: 400 });
  const menu = screen.getByRole('menu');
  await expect.element(menu).toBeVisible();
  const ground = menu.element().parentElement!;
  await userEvent.click(ground, { position: { x: x + 5, y: y + 5 } });
  await expect.element(menu).not.toBeInTheDocument();
  expect(like).not.toHaveBeenCalled();
  await button.click();
  expect(like).toHaveBeenCalledOnce();

  await pauseBetweenTaps();
  void showBubbleMenu([{ label: '复制', act: () => undefined }], { x: 200, y: 400 });
  await expect.element(menu).toBeVisible();
  const again = menu.element().parentElement!;
  await userEvent.click(again, { button: 'right', position: { x: x + 5, y: y + 5 } });
  await expect.element(menu).not.toBeInTheDocument();
  expect(open).toHaveBeenCalledOnce();
});
