/*
 * Opens the page that likes each of its cards once, and reports the medians of the time and of the
 * cards drawn.
 */
import { median, servePage, withBrowser } from './pages.ts';

type Likes = readonly { readonly time: number; readonly drawn: number }[];

/** What one like costs in a list of 1,000 cards. */
export default async function measureLikes() {
  const page = await servePage('likes.page.tsx');
  try {
    const likes = await withBrowser(async (browser) => {
      const tab = await browser.newPage();
      await tab.goto(page.url);
      // The page sets this value after its last like, so waiting for it means that all
      // measurements are complete.
      const handle = await tab.waitForFunction(() => (window as { likes?: Likes }).likes);
      return (await handle.jsonValue())!;
    });
    return {
      'from a like to the page that shows it': `${median(likes.map(({ time }) => time)).toFixed(2)} ms`,
      'cards drawn again for it': String(median(likes.map(({ drawn }) => drawn))),
    };
  } finally {
    page.stop();
  }
}
