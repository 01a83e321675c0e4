import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mergeProperties, TrackingService } from './analytics.ts';
import type { AnalyticsMethods } from './host/analytics.ts';
import type { DeviceMethods } from './host/device.ts';
import { app, ChannelEnd } from './host/channel.ts';
import { PageStack } from './pageStack.ts';
import { PageViewTracker } from './pageViews.ts';

/** A host that records all calls. */
const told: string[] = [];
const host = new ChannelEnd();
host.connect(app);
app.connect(host);
const note = (...words: readonly unknown[]) => told.push(words.join(' ')) > 0;
host.channel<object, DeviceMethods>('zenva.art/device').answer({
  getPackageInfo: () => ({ version: '1.2.0', buildNumber: '7' }),
});
host.channel<object, AnalyticsMethods>('art.zenva.canvas/umeng_analytics').answer({
  initialize: () => true,
  trackEvent: ({ eventName, properties }) =>
    note(eventName, properties.page_name ?? properties.work_id, properties.duration_seconds ?? ''),
  beginPage: () => true,
  endPage: () => true,
  setUserId: ({ userId }) => note('user', userId),
});

beforeEach(async () => {
  vi.useFakeTimers();
  await TrackingService.ensureUmengInitialized();
  told.length = 0;
});
afterEach(() => vi.useRealTimers());

test('an event has at most 100 properties of 255 characters, and its own override common ones', () => {
  const long = 'x'.repeat(300);
  const given = Object.fromEntries(Array.from({ length: 150 }, (_, index) => [`key${index}`, index]));
  const merged = mergeProperties(
    { platform: 'android', client_version: long },
    { ...given, platform: 'web' },
  );
  expect(Object.keys(merged)).toHaveLength(100);
  expect(merged).toMatchObject({ platform: 'web', client_version: long.slice(0, 255), key97: '97' });
});

test('each work is reported as seen once, until the list is full', () => {
  const { exposureGeneration } = TrackingService;
  TrackingService.trackWorkCardExpose('1');
  TrackingService.trackWorkCardExpose('1');
  expect(told).toEqual(['work_card_expose 1 ']);
  for (let work = 2; work <= 5001; work += 1) TrackingService.trackWorkCardExpose(String(work));
  expect(TrackingService.exposureGeneration).toBe(exposureGeneration + 1);
  TrackingService.trackWorkCardExpose('1');
  expect(told.filter((line) => line === 'work_card_expose 1 ')).toHaveLength(2);
});

test('view time counts only while a page is visible', async () => {
  const stack = new PageStack();
  const tracker = new PageViewTracker();
  stack.observe(tracker);
  stack.push({ name: '/', content: null }, '/');
  vi.advanceTimersByTime(1900);
  const detail = stack.push({ name: '/work-detail/:id', content: null }, '/work-detail/1');
  vi.advanceTimersByTime(3000);
  tracker.setForeground(false);
  vi.advanceTimersByTime(60_000);
  tracker.setForeground(true);
  vi.advanceTimersByTime(900);
  const search = stack.push({ name: '/search', content: null }, '/search');
  search.close();
  detail.close();
  expect(told).toEqual([
    'page_view 首页 ',
    'page_leave 首页 1',
    'page_view 作品详情 ',
    'page_leave 作品详情 3',
    'page_view 作品详情 ',
    'page_leave 作品详情 0',
    'page_view 作品详情 ',
    'page_leave 作品详情 0',
    'page_view 首页 ',
  ]);
});
