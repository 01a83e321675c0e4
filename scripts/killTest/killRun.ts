import type { Page } from 'playwright';
import type { KillableBrowser } from './killableBrowser.ts';

export type Victim = 'tab' | 'browser';

/** Works in the app until it is killed, then checks what is stored. */
export abstract class KillRun {
  readonly #browser: KillableBrowser;
  readonly #url: string;
  /** The page is ready once this global exists. */
  readonly #global: string;
  /** Counts only losses that are allowed. */
  longestLossMs = 0;

  constructor(browser: KillableBrowser, url: string, global: string) {
    this.#browser = browser;
    this.#url = url;
    this.#global = global;
  }

  /** Resolves to what is wrong with the stored data, if anything. */
  abstract run(victim: Victim): Promise<string | undefined>;

  protected async openPage(): Promise<Page> {
    const page = await this.#browser.open(this.#url);
    await page.waitForFunction((name) => name in globalThis, this.#global);
    return page;
  }

  protected async kill(victim: Victim, page: Page): Promise<void> {
    if (victim === 'browser') await this.#browser.kill();
    else await this.#browser.crashTab(page);
  }
}
