import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AnalyticsMethods } from '../core/host/analytics.ts';
import { app, ChannelEnd } from '../core/host/channel.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('an SDK that hangs or fails doesn’t keep the app from starting', async () => {
  const host = new ChannelEnd();
  host.connect(app);
  app.connect(host);
  const initialize = vi.fn(() => new Promise<boolean>(() => undefined) as unknown as boolean);
  host.channel<object, AnalyticsMethods>('art.zenva.canvas/umeng_analytics').answer({ initialize });
  const { SdkInitService } = await import('./sdkInit.ts');
  const isDone = vi.fn();
  void SdkInitService.ensureInitialized().then(isDone);
  void SdkInitService.ensureInitialized();
  await vi.advanceTimersByTimeAsync(3000);
  expect(isDone).toHaveBeenCalledOnce();
  expect(initialize).toHaveBeenCalledOnce();
});
