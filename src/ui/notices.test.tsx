import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { NoticeSlot, showOverlayNotice, showOverlayToast } from './notices.tsx';

beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => vi.useRealTimers());

test('one notice shows at a time, and an older one never takes the newer one away', async () => {
  await render(<NoticeSlot />);
  const slot = screen.getByRole('status');
  showOverlayToast('第一条');
  await expect.element(slot).toHaveTextContent('第一条');
  vi.advanceTimersByTime(1900);
  showOverlayNotice('第二条');
  await expect.element(slot).toHaveTextContent(/^第二条$/);
  vi.advanceTimersByTime(2499);
  await expect.element(slot).toHaveTextContent('第二条');
  // Replaced on its way out.
  vi.advanceTimersByTime(100);
  showOverlayToast('第三条');
  vi.advanceTimersByTime(1999);
  await expect.element(slot).toHaveTextContent(/^第三条$/);
  vi.advanceTimersByTime(201);
  await expect.element(slot).toBeEmptyDOMElement();
});
