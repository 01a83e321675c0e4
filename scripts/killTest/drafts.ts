import { isCrash, wait, type KillableBrowser } from './killableBrowser.ts';
import { KillRun, type Victim } from './killRun.ts';

declare const drafts: (typeof import('../bench/drafts.page.ts'))['drafts'];
declare const tell: (version: number) => Promise<void>;

/** Edits a post without pause. Saved changes must survive, with all their pictures. */
export class DraftsRun extends KillRun {
  constructor(browser: KillableBrowser, url: string) {
    super(browser, url, 'drafts');
  }

  async run(victim: Victim): Promise<string | undefined> {
    const page = await this.openPage();
    const failures: string[] = [];
    let saved = 0;
    let begin!: () => void;
    const hasBegun = new Promise<void>((resolve) => (begin = resolve));
    await page.exposeFunction('tell', (version: number) => {
      saved = version;
      begin();
    });
    page
      .evaluate(() => drafts.write(tell))
      .catch((error: unknown) => {
        if (!isCrash(error)) failures.push(String(error));
      });
    await hasBegun;
    await wait(Math.random() * 1500);
    await this.kill(victim, page);

    const next = await this.openPage();
    const { version, problem } = await next.evaluate(() => drafts.look());
    if (problem) failures.push(problem);
    if (version < saved) failures.push(`Change ${saved} was saved, but the last one found is ${version}`);
    await next.close();
    return failures.join('\n') || undefined;
  }
}
