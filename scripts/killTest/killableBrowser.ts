import { spawn, type ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Browser, type Page } from 'playwright';
import { browserPath, quietBrowserArgs } from '../browser.ts';

/** A browser that can be killed and then restarted with the same profile. */
export class KillableBrowser {
  readonly #folder = mkdtempSync(join(tmpdir(), 'zenvo-kill-'));
  #process: ChildProcess | undefined;
  #browser: Browser | undefined;

  async open(url: string): Promise<Page> {
    this.#browser ??= await this.#start();
    const page = await this.#browser.contexts()[0]!.newPage();
    await page.setViewportSize({ width: 1180, height: 820 });
    await page.goto(url);
    return page;
  }

  async #start(): Promise<Browser> {
    const args = [
      ...quietBrowserArgs,
      '--headless=new',
      '--no-sandbox',
      '--remote-debugging-port=0',
      `--user-data-dir=${this.#folder}`,
    ];
    // In its own process group, so that all its processes can be killed together.
    const child = spawn(browserPath(), args, { stdio: ['ignore', 'ignore', 'pipe'], detached: true });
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

  async crashTab(page: Page): Promise<void> {
    const session = await page.context().newCDPSession(page);
    const crash = page.waitForEvent('crash');
    // This command never gets an answer.
    session.send('Page.crash').catch(() => undefined);
    await crash;
    await page.close();
  }

  async kill(): Promise<void> {
    const child = this.#process!;
    const end = new Promise((resolve) => child.once('exit', resolve));
    process.kill(-child.pid!, 'SIGKILL');
    await end;
    this.#browser = undefined;
  }

  async remove(): Promise<void> {
    if (this.#browser) await this.kill();
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

export const isCrash = (error: unknown) => /crash|closed|disconnected/i.test(String(error));

export const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time));
