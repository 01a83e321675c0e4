/*
 * Measures in a real browser how long exports of a large canvas take, and how a PSD import
 * behaves. One page serves for everything: it creates the canvas, opens it, exports it through the
 * app's own buttons, and imports only after the canvas is closed.
 */
import { median, servePage, withProfile } from './pages.ts';

declare const drawing: (typeof import('./drawing.page.tsx'))['drawing'];

/** Export and import of canvases with 8 full layers of 2048 × 2048. */
export default async function measureFiles() {
  const served = await servePage('drawing.page.tsx');
  try {
    return await withProfile(async (context) => {
      const page = await context.newPage();
      await page.goto(served.url);
      await page.waitForFunction(() => 'drawing' in globalThis);
      const canvasId = await page.evaluate(() => drawing.createLarge());
      // Not awaited here, since the promise settles only after the button 返回 has closed the
      // canvas.
      const closed = page.evaluate((id) => drawing.open(id), canvasId);
      const timesOf = async (label: string) => {
        const times: number[] = [];
        for (let i = 0; i < 5; i += 1) {
          await page.getByRole('button', { name: '设置' }).click();
          const start = performance.now();
          // Listen before the click, or a quick download could start unnoticed. The time ends once
          // the download has begun and been cancelled.
          const download = page.waitForEvent('download');
          await page.getByRole('button', { name: label }).click();
          await (await download).cancel();
          times.push(performance.now() - start);
          // The next round needs the progress message gone, but this wait is not part of the time.
          await page.getByText('正在导出').waitFor({ state: 'hidden' });
        }
        return `${median(times).toFixed(0)} ms`;
      };
      const png = await timesOf('导出 PNG');
      const jpeg = await timesOf('导出 JPEG');
      const project = await timesOf('导出工程文件');
      await page.getByRole('button', { name: '返回' }).click();
      await closed;
      const psd = await page.evaluate(() => drawing.importPsd());
      return {
        'to export a PNG file': png,
        'to export a JPEG file': jpeg,
        'to export a project file': project,
        'size of a PSD file': `${psd.megabytes.toFixed(0)} MB`,
        'to import it': `${psd.time.toFixed(0)} ms`,
        'longest freeze of the page meanwhile': `${psd.longestPause.toFixed(0)} ms`,
      };
    });
  } finally {
    served.stop();
  }
}
