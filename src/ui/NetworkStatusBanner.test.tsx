import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { NetworkStatusBanner } from './NetworkStatusBanner.tsx';

const onLine = vi.spyOn(navigator, 'onLine', 'get');
function connect(isOnline: boolean): void {
  onLine.mockReturnValue(isOnline);
  dispatchEvent(new Event(isOnline ? 'online' : 'offline'));
}

afterEach(() => {
  vi.useRealTimers();
});

test('the banner appears when the network is lost for a while, and for a moment when it is back', async () => {
  await render(<NetworkStatusBanner>首页</NetworkStatusBanner>);
  const banner = page.getByRole('status');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  connect(false);
  vi.advanceTimersByTime(700);
  connect(true);
  vi.advanceTimersByTime(5000);
  await expect.element(banner).not.toBeInTheDocument();

  connect(false);
  vi.advanceTimersByTime(900);
  await expect.element(banner).toHaveTextContent('网络连接已断开');
  connect(true);
  vi.advanceTimersByTime(1900);
  await expect.element(banner).toHaveTextContent('网络已恢复');
  vi.advanceTimersByTime(200);
  await expect.element(banner).not.toBeInTheDocument();
});
