import type { Page } from 'playwright';
import type { KillRun } from './main.ts';
import { isEnd, wait, type MortalBrowser } from './mortalBrowser.ts';

/** What the page offers. */
declare const drafts: (typeof import('../bench/drafts.page.ts'))['drafts'];
declare const tell: (version: number) => Promise<void>;

/** Writes a post without a pause. What was kept must be there, with all of its pictures. */
export class DraftsRun implements KillRun {
  readonly #browser: MortalBrowser;
  readonly #url: string;
  readonly longestLoss = 0;

  constructor(browser: MortalBrowser, url: string) {
    this.#browser = browser;
    this.#url = url;
  }

  async moment(end: 'tab' | 'browser'): Promise<string | undefined> {
    const page = await this.#open();
    const failures: string[] = [];
    let kept = 0;
    let begin!: () => void;
    const hasBegun = new Promise<void>((resolve) => (begin = resolve));
    await page.exposeFunction('tell', (version: number) => {
      kept = version;
      begin();
    });
    page
      .evaluate(() => drafts.write(tell))
      .catch((error: unknown) => {
        if (!isEnd(error)) failures.push(String(error));
      });
    await hasBegun;
    await wait(Math.random() * 1500);
    if (end === 'browser') await this.#browser.endAll();
    else await this.#browser.endTab(page);

    const next = await this.#open();
    const { version, problem } = await next.evaluate(() => drafts.look());
    if (problem) failures.push(problem);
    if (version < kept) failures.push(`Change ${kept} was kept, and ${version} is the last one there`);
    await next.close();
    return failures.join('\n') || undefined;
  }

  async #open(): Promise<Page> {
    const page = await this.#browser.open(this.#url);
    await page.waitForFunction(() => 'drafts' in globalThis);
    return page;
  }
}
