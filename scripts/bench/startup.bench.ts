import { gzipSync } from 'node:zlib';
import type { Browser } from 'playwright';
import { median, servePage, withBrowser } from './pages.ts';

const runs = 15;

/** How much and how long it takes until somebody who has used the app before, but has no copy of it, sees a tab. */
export default async function measureStartup() {
  const [app, bare] = [await servePage(), await servePage('bare.page.tsx')];
  try {
    return await withBrowser(async (browser) => {
      const [openApp, openBare] = [await visitor(browser, app.url), await visitor(browser, bare.url)];
      const times = { app: [] as number[], bare: [] as number[] };
      let scriptBytes = 0;
      // In turns, so that both meet the same moods of the machine.
      for (let run = 0; run < runs; run += 1) {
        const opened = await openApp();
        scriptBytes = opened.scriptBytes;
        times.app.push(opened.time);
        times.bare.push((await openBare()).time);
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
  // Lines in a console that somebody watches, as the browser's driver does, take their time.
  for (const method of ['debug', 'info', 'warn']) console[method] = () => undefined;
  localStorage.setItem('zenvo.has_agreed_privacy', 'true');
  (function look() {
    if (document.querySelector('nav')) window.firstTab = performance.now();
    else requestAnimationFrame(look);
  })();`;

/** Opens the page once, and then as often as it is asked to. */
async function visitor(browser: Browser, url: string) {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, locale: 'zh-CN' });
  await context.addInitScript({ content: watchForTab });
  const open = async () => {
    const page = await context.newPage();
    const session = await context.newCDPSession(page);
    await session.send('Network.setCacheDisabled', { cacheDisabled: true });
    const scripts: Promise<Buffer>[] = [];
    page.on('response', (response) => {
      if (response.request().resourceType() !== 'script') return;
      const script = response.body();
      // One that begins after the first tab loses its page below, and isn't counted.
      script.catch(() => {});
      scripts.push(script);
    });
    await page.goto(url);
    const time = await page.waitForFunction(() => (window as { firstTab?: number }).firstTab);
    const result = {
      time: (await time.jsonValue())!,
      scriptBytes: (await Promise.all(scripts)).reduce((sum, script) => sum + gzipSync(script).length, 0),
    };
    await page.close();
    return result;
  };
  await open();
  return open;
}
