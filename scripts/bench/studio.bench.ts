import { median, servePage, withBrowser } from './pages.ts';

type StudioWindow = Window & { scrollStudio?: () => Promise<readonly number[]> };

/** Scrolling through a studio with 500 canvases on a phone. */
export default async function measureStudio() {
  const page = await servePage('studio.page.tsx');
  try {
    const times = await withBrowser(async (browser) => {
      const tab = await browser.newPage({ viewport: { width: 390, height: 844 }, deviceScaleFactor: 2 });
      await tab.goto(page.url);
      const isReady = () => (window as StudioWindow).scrollStudio !== undefined;
      await tab.waitForFunction(isReady, undefined, { timeout: 120_000 });
      await tab.waitForTimeout(1000);
      return tab.evaluate(() => (window as StudioWindow).scrollStudio!());
    });
    const total = times.reduce((sum, time) => sum + time, 0);
    const late = times.filter((time) => time > 25).length;
    return {
      'frames per second, scrolling through 500 canvases': ((1000 * times.length) / total).toFixed(1),
      'median frame': `${median(times).toFixed(1)} ms`,
      'late frames': `${late} of ${times.length}`,
    };
  } finally {
    page.stop();
  }
}
