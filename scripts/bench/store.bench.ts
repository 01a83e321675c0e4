import { median, servePage, withBrowser } from './pages.ts';

declare const measureStore: (typeof import('./saves.page.ts'))['measureStore'];

/** What the stored canvases cost. */
export default async function measure() {
  const served = await servePage('saves.page.ts');
  try {
    return await withBrowser(async (browser) => {
      const page = await browser.newPage();
      await page.goto(served.url);
      await page.waitForFunction(() => 'measureStore' in globalThis);
      const { saving, reading, listing } = await page.evaluate(() => measureStore());
      const ms = (times: readonly number[]) => `${median(times).toFixed(1)} ms`;
      return {
        'to save one of 8 full layers of 2048 × 2048': ms(saving),
        'to read such a canvas, without its pixels': ms(reading),
        'to list 500 canvases': ms(listing),
      };
    });
  } finally {
    served.stop();
  }
}
