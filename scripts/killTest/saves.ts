import type { Page } from 'playwright';
import type { Picture } from '../bench/saves.page.ts';
import type { KillRun } from './main.ts';
import { isEnd, wait, type MortalBrowser } from './mortalBrowser.ts';

/** What the page offers. */
declare const saves: (typeof import('../bench/saves.page.ts'))['saves'];
declare const tell: (event: Told) => Promise<void>;
type Told = Parameters<Parameters<(typeof saves)['draw']>[1]>[0];

/** Saves two canvases in turns, without a pause. What was saved must be there, in the picture of one moment. */
export class SavesRun implements KillRun {
  readonly #browser: MortalBrowser;
  readonly #url: string;
  readonly #stored = new Map<string, Picture>();
  readonly longestLoss = 0;
  #count = 0;

  constructor(browser: MortalBrowser, url: string) {
    this.#browser = browser;
    this.#url = url;
  }

  async moment(end: 'tab' | 'browser'): Promise<string | undefined> {
    const page = await this.#open();
    const failures: string[] = [];
    if (this.#stored.size === 0) {
      for (const id of await page.evaluate(() => saves.begin())) {
        this.#stored.set(id, (await page.evaluate((one) => saves.look(one), id)).picture);
      }
    }
    const canvasId = [...this.#stored.keys()][(this.#count += 1) % 2]!;
    /** What may be left: what was saved last, and what was about to be. */
    let possible = [this.#stored.get(canvasId)!];
    let begin!: () => void;
    const hasBegun = new Promise<void>((resolve) => (begin = resolve));
    await page.exposeFunction('tell', ({ picture, isSaved }: Told) => {
      begin();
      possible = isSaved ? [picture] : [...possible, picture];
    });
    page
      .evaluate((id) => saves.draw(id, tell), canvasId)
      .catch((error: unknown) => {
        if (!isEnd(error)) failures.push(String(error));
      });
    await hasBegun;
    await wait(Math.random() * 1500);
    if (end === 'browser') await this.#browser.endAll();
    else await this.#browser.endTab(page);

    const next = await this.#open();
    for (const [id, before] of this.#stored) {
      const { picture, notice } = await next.evaluate((one) => saves.look(one), id);
      const allowed = id === canvasId ? possible : [before];
      const isRight = !notice && allowed.some((one) => one.join() === picture.join());
      if (!isRight)
        failures.push(`${picture.join(' ')} ${notice ?? ''} instead of ${JSON.stringify(allowed)}`);
      this.#stored.set(id, picture);
    }
    await next.close();
    return failures.join('\n') || undefined;
  }

  async #open(): Promise<Page> {
    const page = await this.#browser.open(this.#url);
    await page.waitForFunction(() => 'saves' in globalThis);
    return page;
  }
}
