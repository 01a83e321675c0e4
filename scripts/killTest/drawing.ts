import type { Page } from 'playwright';
import { isCrash, wait, type KillableBrowser } from './killableBrowser.ts';
import { KillRun, type Victim } from './killRun.ts';

declare const drawing: (typeof import('../bench/drawing.page.tsx'))['drawing'];

/** The dots form a grid in the document. */
const columns = 20;
const rows = 14;
const gap = 45;
const [left, top] = [72, 60];

interface State {
  /** When the page had handled the input that led to this state. */
  readonly time: number;
  readonly cells: readonly number[];
  readonly layers: number;
}

/** Changes older than this must be saved. It covers the pause between two saves, and the save itself. */
const maxLossMs = 1500 + 5000;

/**
 * Draws dots with pauses, new layers and undo, on either drawing page. The stored canvas must match one of its recent
 * states.
 */
export class DrawingRun extends KillRun {
  #canvasId = '';
  #stored: State = { time: 0, cells: [], layers: 1 };
  #nextCell = 0;

  constructor(browser: KillableBrowser, url: string) {
    super(browser, url, 'drawing');
  }

  async run(victim: Victim): Promise<string | undefined> {
    const page = await this.openPage();
    if (!this.#canvasId || this.#nextCell > columns * rows - 60) {
      this.#canvasId = await page.evaluate(() => drawing.create());
      this.#nextCell = 0;
      this.#stored = { time: 0, cells: [], layers: 1 };
    }
    const place = Math.random() < 0.5 ? 'host' : 'own';
    const closed = page
      .evaluate(([id, on]) => drawing.open(id, on), [this.#canvasId, place] as const)
      .catch((error: unknown) => error);
    const seen: State[] = [this.#stored];
    const work = this.#draw(page, seen).catch((error: unknown) =>
      isCrash(error) ? undefined : String(error),
    );
    await wait(1000 + 14_000 * Math.random() ** 2);
    const killedAt = Date.now();
    await this.kill(victim, page);
    const [problem, answer] = await Promise.all([work, closed]);
    if (problem) return problem;
    if (!isCrash(answer)) return `the page closed without being killed: ${String(answer)}`;

    const next = await this.openPage();
    const { notice, cells, layers } = await this.#look(next);
    await next.close();
    const left = seen.findLastIndex(
      (state) => state.layers === layers && state.cells.join() === cells.join(),
    );
    const safe = seen.findLastIndex((_, i) => seen[i]!.time + maxLossMs < killedAt);
    this.#stored = { time: 0, cells, layers };
    if (left < Math.max(0, safe) || notice) {
      const expected = JSON.stringify(seen.slice(Math.max(0, safe)));
      return `on the ${place} page: ${layers} layers with ${cells.join(' ')} ${notice ?? ''} instead of ${expected}`;
    }
    const firstLost = seen[left + 1];
    if (firstLost) this.longestLossMs = Math.max(this.longestLossMs, killedAt - firstLost.time);
    return undefined;
  }

  async #draw(page: Page, seen: State[]): Promise<undefined> {
    await page.getByRole('button', { name: '画笔' }).waitFor();
    await page.evaluate(() => drawing.untilStill());
    const change = async (state: Omit<State, 'time'>, act: () => Promise<void>) => {
      // The change may be saved before the page reports that it is done.
      const next = { ...state, time: Infinity };
      seen.push(next);
      await act();
      next.time = Date.now();
    };
    const steps = [this.#stored];
    for (;;) {
      const now = steps.at(-1)!;
      const kind = Math.random();
      if (kind < 0.06) await wait(2000 + Math.random() * 3000);
      else if (kind < 0.12 && steps.length > 1) {
        steps.pop();
        await change(steps.at(-1)!, () => page.getByRole('button', { name: '撤销' }).click());
      } else if (kind < 0.16 && now.layers < 6) {
        steps.push({ ...now, layers: now.layers + 1 });
        await page.getByRole('button', { name: '图层', exact: true }).click();
        await change(steps.at(-1)!, () => page.getByRole('button', { name: '新建图层' }).click());
        await page.getByRole('button', { name: '图层', exact: true }).click();
      } else {
        const cell = this.#nextCell;
        this.#nextCell += 1;
        steps.push({ ...now, cells: [...now.cells, cell].toSorted((a, b) => a - b) });
        await change(steps.at(-1)!, () => dot(page, cell));
      }
      await wait(Math.random() * 500);
    }
  }

  async #look(page: Page) {
    const { spots, ...rest } = await page.evaluate((id) => drawing.look(id), this.#canvasId);
    const cells = spots.map((spot) => {
      const [column, row] = [(spot.x - left) / gap, (spot.y - top) / gap];
      const isOff = Math.hypot(column - Math.round(column), row - Math.round(row)) > 0.2;
      return isOff ? Number.NaN : Math.round(row) * columns + Math.round(column);
    });
    return { ...rest, cells: cells.toSorted((a, b) => a - b) };
  }
}

async function dot(page: Page, cell: number): Promise<void> {
  const place = { x: left + (cell % columns) * gap, y: top + Math.floor(cell / columns) * gap };
  const { x, y } = await page.evaluate((point) => drawing.toScreen(point), place);
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 1, y);
  await page.mouse.up();
}
