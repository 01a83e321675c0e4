import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Browser, type Page } from 'playwright';
import { servePage } from './bench/pages.ts';
import type { Picture } from './bench/saves.page.ts';
import { findBrowser, quietBrowserArgs } from './browser.ts';

/*
 * Ends the app at random moments while somebody draws, and looks at what is left: npm run kill-test [MOMENTS]
 * Each time all that was saved must be there, in the picture of one single moment. Mostly the tab ends, every tenth
 * time the whole browser.
 */
const moments = Number(process.argv[2] ?? 200);

/** What the page offers. */
declare const saves: (typeof import('./bench/saves.page.ts'))['saves'];
declare const tell: (event: Told) => Promise<void>;
type Told = Parameters<Parameters<(typeof saves)['draw']>[1]>[0];

/** A browser that can be ended without warning, and started again with what lies on its disk. */
class MortalBrowser {
  readonly #folder = mkdtempSync(join(tmpdir(), 'zenvo-kill-'));
  #process: ChildProcess | undefined;
  #browser: Browser | undefined;

  async open(url: string): Promise<Page> {
    this.#browser ??= await this.#start();
    const page = await this.#browser.contexts()[0]!.newPage();
    await page.goto(url);
    return page;
  }

  async #start(): Promise<Browser> {
    const executable = findBrowser();
    if (!executable) throw new Error('No browser found');
    const args = [
      ...quietBrowserArgs,
      '--headless=new',
      '--no-sandbox',
      '--remote-debugging-port=0',
      `--user-data-dir=${this.#folder}`,
    ];
    // A group of its own, so that all its processes end together.
    const child = spawn(executable, args, { stdio: ['ignore', 'ignore', 'pipe'], detached: true });
    this.#process = child;
    const address = await new Promise<string>((resolve, reject) => {
      let text = '';
      child.stderr.on('data', (part) => {
        text += String(part);
        const found = /ws:\/\/\S+/.exec(text);
        if (found) resolve(found[0]);
      });
      child.once('exit', () => reject(new Error(`The browser has ended: ${text}`)));
    });
    return chromium.connectOverCDP(address);
  }

  async endTab(page: Page): Promise<void> {
    const session = await page.context().newCDPSession(page);
    const end = page.waitForEvent('crash');
    // It never answers.
    session.send('Page.crash').catch(() => undefined);
    await end;
    await page.close();
  }

  async endAll(): Promise<void> {
    const child = this.#process!;
    const end = new Promise((resolve) => child.once('exit', resolve));
    process.kill(-child.pid!, 'SIGKILL');
    await end;
    this.#browser = undefined;
  }

  async remove(): Promise<void> {
    if (this.#browser) await this.endAll();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

const served = await servePage('saves.page.ts');
const browser = new MortalBrowser();
const failures: string[] = [];
try {
  const first = await browser.open(served.url);
  const canvases = await first.evaluate(() => saves.begin());
  const stored = new Map<string, Picture>();
  for (const id of canvases) stored.set(id, await lookAt(first, id).then(({ picture }) => picture));
  await first.close();

  for (let moment = 1; moment <= moments; moment += 1) {
    const canvasId = canvases[moment % canvases.length]!;
    /** The pictures that may be left: the last one that was saved, and what was about to be. */
    let possible = [stored.get(canvasId)!];
    let count = 0;
    const page = await browser.open(served.url);
    page.on('pageerror', (error) => failures.push(`${moment}: ${error.message}`));
    let begin!: () => void;
    const hasBegun = new Promise<void>((resolve) => (begin = resolve));
    await page.exposeFunction('tell', ({ picture, isSaved }: Told) => {
      begin();
      possible = isSaved ? [picture] : [...possible, picture];
      if (isSaved) count += 1;
    });
    void page
      .evaluate((id) => saves.draw(id, tell), canvasId)
      .catch((error: unknown) => {
        if (!/crash|closed/i.test(String(error))) failures.push(`${moment}: ${String(error)}`);
      });
    await hasBegun;
    await new Promise((resolve) => setTimeout(resolve, Math.random() * 1500));
    if (moment % 10 === 0) await browser.endAll();
    else await browser.endTab(page);

    const next = await browser.open(served.url);
    for (const id of canvases) {
      const { picture, notice } = await lookAt(next, id);
      const allowed = id === canvasId ? possible : [stored.get(id)!];
      const isRight = !notice && allowed.some((one) => one.join() === picture.join());
      if (!isRight) {
        failures.push(
          `${moment}: [${picture.join(' ')}] ${notice ?? ''} instead of ${JSON.stringify(allowed)}`,
        );
      }
      stored.set(id, picture);
    }
    await next.close();
    process.stdout.write(
      `\r${moment} of ${moments}, the last after ${count} saves; ${failures.length} failed `,
    );
  }
} finally {
  await browser.remove();
  served.stop();
}
console.log(`\n${failures.join('\n')}`);
process.exitCode = failures.length > 0 ? 1 : 0;

async function lookAt(page: Page, canvasId: string) {
  await page.waitForFunction(() => 'saves' in globalThis);
  return page
    .evaluate((id) => saves.look(id), canvasId)
    .catch((error: unknown) => ({ picture: [] as Picture, notice: String(error) }));
}
