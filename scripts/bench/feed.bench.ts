/*
 * Opens the feed page at the size of a phone, scrolls it, and reports frame rate, late frames,
 * memory growth and the cost of a like. The page does the scrolling and timing itself through
 * `window.feed`; this side adds heap readings before and after the long scroll.
 */
import type { Page } from 'playwright';
import { median, servePage, withBrowser } from './pages.ts';

interface Feed {
  readonly scroll: (distance: number) => Promise<readonly number[]>;
  readonly like: () => readonly { readonly time: number; readonly changed: number }[];
}
type FeedWindow = Window & { feed?: Feed };

/** Scrolling, likes and memory in a feed of 2,000 works on a phone. */
export default async function measureFeed() {
  const page = await servePage('feed.page.tsx');
  try {
    return await withBrowser(async (browser) => {
      const tab = await browser.newPage({ viewport: { width: 390, height: 844 }, deviceScaleFactor: 2 });
      await tab.goto(page.url);
      await tab.waitForFunction(() => (window as FeedWindow).feed !== undefined, undefined, {
        timeout: 120_000,
      });
      const scroll = (distance: number) =>
        tab.evaluate((pixels) => (window as FeedWindow).feed!.scroll(pixels), distance);
      // A first, shorter scroll warms the page up, so that one-time loading counts neither as
      // memory growth nor as late frames.
      await scroll(20_000);
      const before = await heapSizeOf(tab);
      const times = await scroll(200_000);
      const after = await heapSizeOf(tab);
      const likes = await tab.evaluate(() => (window as FeedWindow).feed!.like());
      const total = times.reduce((sum, time) => sum + time, 0);
      // At 60 frames per second a frame takes about 16.7 ms, so 25 ms means one and a half frames.
      const late = times.filter((time) => time > 25).length;
      return {
        'frames per second, scrolling through 1,500 cards': ((1000 * times.length) / total).toFixed(1),
        'late frames': `${late} of ${times.length}`,
        'additional memory after these cards': `${((after - before) / 1024 ** 2).toFixed(1)} MB`,
        'to render a like': `${median(likes.map(({ time }) => time)).toFixed(2)} ms`,
        'cards rendered for a like': String(median(likes.map(({ changed }) => changed))),
      };
    });
  } finally {
    page.stop();
  }
}

async function heapSizeOf(tab: Page): Promise<number> {
  const session = await tab.context().newCDPSession(tab);
  // Garbage is collected first, so that the size reflects objects still in use rather than the
  // moment of the last collection.
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize;
}
