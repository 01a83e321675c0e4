import { gzipSync } from 'node:zlib';
import type { Browser } from 'playwright';
import { median, servePage, withBrowser } from './pages.ts';

const runs = 15;

/** How much and how long it takes until somebody who has used the app before sees its first tab. */
export default async function measureStartup() {
  const [app, bare] = [await servePage(), await servePage('bare.page.tsx')];
  try {
    return await withBrowser(async (browser) => {
      const times = { app: [] as number[], bare: [] as number[] };
      let scriptBytes = 0;
      // In turns, so that both meet the same moods of the machine.
      for (let run = 0; run < runs; run += 1) {
        const opened = await open(browser, app.url);
        scriptBytes = opened.scriptBytes;
        times.app.push(opened.time);
        times.bare.push((await open(browser, bare.url)).time);
      }
      const [appTime, bareTime] = [median(times.app), median(times.bare)];
      return {
        'scripts that the first screen needs, gzipped': `${(scriptBytes / 1024).toFixed(1)} KiB`,
        'from the request to the first tab': `${appTime.toFixed(0)} ms`,
        'the same for a bare React page': `${bareTime.toFixed(0)} ms`,
        'as a multiple': `${(appTime / bareTime).toFixed(2)} ×`,
      };
    });
  } finally {
    app.stop();
    bare.stop();
  }
}

/** As text: what the compiler adds to functions isn't there in the page. */
const watchForTab = `
  localStorage.setItem('zenvo.has_agreed_privacy', 'true');
  localStorage.setItem('zenvo.is_first_run', 'false');
  (function look() {
    if (document.querySelector('nav')) window.firstTab = performance.now();
    else requestAnimationFrame(look);
  })();`;

async function open(browser: Browser, url: string): Promise<{ time: number; scriptBytes: number }> {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, locale: 'zh-CN' });
  const page = await context.newPage();
  const scripts: Promise<Buffer>[] = [];
  page.on('response', (response) => {
    if (response.request().resourceType() === 'script') scripts.push(response.body());
  });
  await page.addInitScript({ content: watchForTab });
  await page.goto(url);
  const time = await page.waitForFunction(() => (window as { firstTab?: number }).firstTab);
  const result = {
    time: (await time.jsonValue())!,
    scriptBytes: (await Promise.all(scripts)).reduce((sum, script) => sum + gzipSync(script).length, 0),
  };
  await context.close();
  return result;
}
