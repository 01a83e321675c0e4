import type { CanvasState } from '../bench/saves.page.ts';
import { isCrash, wait, type KillableBrowser } from './killableBrowser.ts';
import { KillRun, type Victim } from './killRun.ts';

declare const saves: (typeof import('../bench/saves.page.ts'))['saves'];
declare const tell: (event: Told) => Promise<void>;
type Told = Parameters<Parameters<(typeof saves)['draw']>[1]>[0];

/** Saves two canvases in turn, without pause. Each must show a state that was completely saved. */
export class SavesRun extends KillRun {
  readonly #stored = new Map<string, CanvasState>();
  #count = 0;

  constructor(browser: KillableBrowser, url: string) {
    super(browser, url, 'saves');
  }

  async run(victim: Victim): Promise<string | undefined> {
    const page = await this.openPage();
    const failures: string[] = [];
    if (this.#stored.size === 0) {
      for (const id of await page.evaluate(() => saves.begin())) {
        this.#stored.set(id, (await page.evaluate((one) => saves.look(one), id)).state);
      }
    }
    const canvasId = [...this.#stored.keys()][(this.#count += 1) % 2]!;
    // The last saved state, and those being saved.
    let possible = [this.#stored.get(canvasId)!];
    let begin!: () => void;
    const hasBegun = new Promise<void>((resolve) => (begin = resolve));
    await page.exposeFunction('tell', ({ state, isSaved }: Told) => {
      begin();
      possible = isSaved ? [state] : [...possible, state];
    });
    page
      .evaluate((id) => saves.draw(id, tell), canvasId)
      .catch((error: unknown) => {
        if (!isCrash(error)) failures.push(String(error));
      });
    await hasBegun;
    await wait(Math.random() * 1500);
    await this.kill(victim, page);

    const next = await this.openPage();
    for (const [id, before] of this.#stored) {
      const { state, notice } = await next.evaluate((one) => saves.look(one), id);
      const allowed = id === canvasId ? possible : [before];
      const isRight = !notice && allowed.some((one) => one.join() === state.join());
      if (!isRight) failures.push(`${state.join(' ')} ${notice ?? ''} instead of ${JSON.stringify(allowed)}`);
      this.#stored.set(id, state);
    }
    await next.close();
    return failures.join('\n') || undefined;
  }
}
