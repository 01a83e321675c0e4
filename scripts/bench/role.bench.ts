import { figuresOf, type Frames } from './frames.ts';
import { servePage, withProfile } from './pages.ts';

type RoleWindow = Window & { save?: () => Promise<Frames> };

/** Frame times while a role with twelve photos and a video is saved. */
export default async function measureRole() {
  const page = await servePage('role.page.tsx');
  try {
    const frames = await withProfile(async (context) => {
      const tab = await context.newPage();
      await tab.goto(page.url);
      const isReady = () => (window as RoleWindow).save !== undefined;
      await tab.waitForFunction(isReady, undefined, { timeout: 120_000 });
      return tab.evaluate(() => (window as RoleWindow).save!());
    });
    return figuresOf('saving a role', frames);
  } finally {
    page.stop();
  }
}
