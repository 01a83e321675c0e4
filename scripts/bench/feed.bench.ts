import type { Page } from 'playwright';
import { median, servePage, withBrowser } from './pages.ts';

interface Feed {
  readonly scroll: (distance: number) => Promise<readonly number[]>;
  readonly like: () => readonly { readonly time: number; readonly changed: number }[];
}
type FeedWindow = Window & { feed?: Feed };

/** What a feed of 2,000 works costs on a phone: to scroll, to like, to keep. */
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
      await scroll(20_000);
      const before = await memoryOf(tab);
      const times = await scroll(200_000);
      const after = await memoryOf(tab);
      const likes = await tab.evaluate(() => (window as FeedWindow).feed!.like());
      const total = times.reduce((sum, time) => sum + time, 0);
      const late = times.filter((time) => time > 25).length;
      return {
        'frames a second, scrolling through 1,500 cards': ((1000 * times.length) / total).toFixed(1),
        'frames that came too late': `${late} of ${times.length}`,
        'more memory after these cards': `${((after - before) / 1024 ** 2).toFixed(1)} MB`,
        'from a like to the page that shows it': `${median(likes.map(({ time }) => time)).toFixed(2)} ms`,
        'cards that change for it': String(median(likes.map(({ changed }) => changed))),
      };
    });
  } finally {
    page.stop();
  }
}

/** What the page holds once nothing is left that nobody needs, in bytes. */
async function memoryOf(tab: Page): Promise<number> {
  const session = await tab.context().newCDPSession(tab);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return usedSize;
}
