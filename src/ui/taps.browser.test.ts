import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { ignoreQuickTouches } from './taps.ts';

test('a double tap on what closes above a drawing leaves no dot, and the next touch draws', async () => {
  const [drawing, button] = [document.createElement('div'), document.createElement('button')];
  for (const element of [drawing, button]) {
    element.style.cssText = 'position: fixed; inset: 0';
    document.body.append(element);
  }
  const draw = vi.fn();
  drawing.addEventListener('pointerdown', draw);
  button.addEventListener('click', () => {
    ignoreQuickTouches();
    button.remove();
  });
  await userEvent.dblClick(button);
  expect(button.isConnected).toBe(false);
  expect(draw).not.toHaveBeenCalled();
  await userEvent.click(drawing, { position: { x: 5, y: 5 } });
  expect(draw).toHaveBeenCalledOnce();
});
