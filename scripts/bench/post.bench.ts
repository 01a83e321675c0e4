import { figuresOf, type Frames } from './frames.ts';
import { servePage, withProfile } from './pages.ts';

type PostWindow = Window & {
  publish?: () => Promise<{ readonly preparing: Frames; readonly sending: Frames }>;
};

/** Frame times while nine canvases of 2048 × 2048 are composed and published. */
export default async function measurePost() {
  const page = await servePage('post.page.tsx');
  try {
    const { preparing, sending } = await withProfile(async (context) => {
      const tab = await context.newPage();
      await tab.goto(page.url);
      const isReady = () => (window as PostWindow).publish !== undefined;
      await tab.waitForFunction(isReady, undefined, { timeout: 120_000 });
      return tab.evaluate(() => (window as PostWindow).publish!());
    });
    return { ...figuresOf('composing the pictures', preparing), ...figuresOf('uploading them', sending) };
  } finally {
    page.stop();
  }
}
