import type { BrowserContext } from 'playwright';
import { median, servePage, withProfile } from './pages.ts';

declare const measureStore: (typeof import('./saves.page.ts'))['measureStore'];
declare const drawing: (typeof import('./drawing.page.tsx'))['drawing'];

const ms = (times: readonly number[]) => `${median(times).toFixed(1)} ms`;

/** Times to open and save canvases. */
export default async function measure() {
  return withProfile(async (context) => ({
    ...(await measureDrawing(context)),
    ...(await measureAlone(context)),
  }));
}

/** Runs in the page: from outside, Playwright only looks twice a second. */
async function untilTools(): Promise<number> {
  const start = performance.now();
  while (!document.querySelector('[aria-label="画笔"]'))
    await new Promise((resolve) => setTimeout(resolve, 4));
  return performance.now() - start;
}

async function measureDrawing(context: BrowserContext) {
  const served = await servePage('drawing.page.tsx');
  try {
    const open = async () => {
      const page = await context.newPage();
      await page.goto(served.url);
      await page.waitForFunction(() => 'drawing' in globalThis);
      return page;
    };
    const first = await open();
    const canvasId = await first.evaluate(() => drawing.createLarge());
    await first.close();
    const opening: number[] = [];
    const saving: number[] = [];
    for (let run = 0; run < 5; run += 1) {
      const page = await open();
      const closed = page.evaluate((id) => drawing.open(id), canvasId);
      opening.push(await page.evaluate(untilTools));
      await page.waitForTimeout(3000);
      await page.mouse.move(500, 400);
      await page.mouse.down();
      await page.mouse.move(700, 500, { steps: 10 });
      await page.mouse.up();
      saving.push(await page.evaluate((id) => drawing.untilSaved(id), canvasId));
      await page.getByRole('button', { name: '返回' }).click();
      await closed;
      await page.close();
    }
    return {
      'to open a canvas with 8 full layers of 2048 × 2048': ms(opening),
      'to save a stroke on it': ms(saving),
    };
  } finally {
    served.stop();
  }
}

async function measureAlone(context: BrowserContext) {
  const served = await servePage('saves.page.ts');
  try {
    const page = await context.newPage();
    await page.goto(served.url);
    await page.waitForFunction(() => 'measureStore' in globalThis);
    const { saving, reading, listing } = await page.evaluate(() => measureStore());
    return {
      'to save a full layer, without the drawing page': ms(saving),
      'to read such a canvas': ms(reading),
      'to list 500 canvases': ms(listing),
    };
  } finally {
    served.stop();
  }
}
