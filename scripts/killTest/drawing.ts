import type { Page } from 'playwright';
import { isCrash, wait, type KillableBrowser } from './killableBrowser.ts';
import { KillRun, type Victim } from './killRun.ts';

declare const drawing: (typeof import('../bench/drawing.page.tsx'))['drawing'];

/** The dots form a grid on the screen, clear of the tools. */
const columns = 20;
const rows = 14;
const gap = 42;
const [left, top] = [180, 140];
const placeOf = (cell: number) => ({
  x: left + (cell % columns) * gap,
  y: top + Math.floor(cell / columns) * gap,
});

/** What the canvas shows at some time. */
interface State {
  readonly time: number;
  readonly cells: readonly number[];
  readonly layers: number;
}

/** Changes older than this must be saved: the pause between two saves, and the time that a save takes. */
const maxLossMs = 1500 + 5000;

/**
 * Draws dots with pauses, new layers and undo, on either drawing page. The stored canvas must match one of its former
 * states, and a recent one.
 */
export class DrawingRun extends KillRun {
  #canvasId = '';
  #stored: State = { time: 0, cells: [], layers: 1 };
  #nextCell = 0;
  #toScreen = (place: { readonly x: number; readonly y: number }) => place;

  constructor(browser: KillableBrowser, url: string) {
    super(browser, url, 'drawing');
  }

  async run(victim: Victim): Promise<string | undefined> {
    const page = await this.openPage();
    if (!this.#canvasId || this.#nextCell > columns * rows - 60) await this.#createCanvas(page);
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
    if (!isCrash(answer)) return `the page has closed by itself: ${String(answer)}`;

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

  /** Creates a canvas, with two dots to find out where it lies on the screen. */
  async #createCanvas(page: Page): Promise<void> {
    this.#canvasId = await page.evaluate(() => drawing.create());
    const closed = page.evaluate((id) => drawing.open(id), this.#canvasId);
    await isReady(page);
    const corners = [placeOf(0), placeOf(columns * rows - 1)] as const;
    for (const corner of corners) await dot(page, corner);
    await page.getByRole('button', { name: '返回' }).click();
    await closed;
    this.#toScreen = (place) => place;
    const { spots } = await page.evaluate((id) => drawing.look(id), this.#canvasId);
    const [first, last] = [spots[0]!, spots.at(-1)!];
    const scale = (corners[1].x - corners[0].x) / (last.x - first.x);
    this.#toScreen = ({ x, y }) => ({
      x: corners[0].x + (x - first.x) * scale,
      y: corners[0].y + (y - first.y) * scale,
    });
    this.#nextCell = 1;
    this.#stored = { time: 0, cells: [0, columns * rows - 1], layers: 1 };
  }

  async #draw(page: Page, seen: State[]): Promise<undefined> {
    await isReady(page);
    // On the app's own page, this panel may be open and shift the canvas.
    const panel = page.getByRole('button', { name: '收起 AI 面板' });
    await panel.click({ timeout: 1500 }).catch(() => undefined);
    await wait(500);
    const steps = [this.#stored];
    for (;;) {
      const now = steps.at(-1)!;
      const kind = Math.random();
      const show = (state: Omit<State, 'time'>) => seen.push({ ...state, time: Date.now() });
      if (kind < 0.06) await wait(2000 + Math.random() * 3000);
      else if (kind < 0.12 && steps.length > 1) {
        steps.pop();
        show(steps.at(-1)!);
        await page.getByRole('button', { name: '撤销' }).click();
      } else if (kind < 0.16 && now.layers < 6) {
        steps.push({ ...now, layers: now.layers + 1 });
        await page.getByRole('button', { name: '图层', exact: true }).click();
        show(steps.at(-1)!);
        await page.getByRole('button', { name: '新建图层' }).click();
        await page.getByRole('button', { name: '图层', exact: true }).click();
      } else {
        const cells = [...now.cells, this.#nextCell].toSorted((a, b) => a - b);
        steps.push({ ...now, cells });
        show(steps.at(-1)!);
        await dot(page, placeOf(this.#nextCell));
        this.#nextCell += 1;
      }
      await wait(Math.random() * 500);
    }
  }

  async #look(page: Page) {
    const { spots, ...rest } = await page.evaluate((id) => drawing.look(id), this.#canvasId);
    const cells = spots.map((spot) => {
      const { x, y } = this.#toScreen(spot);
      const [column, row] = [(x - left) / gap, (y - top) / gap];
      const isOff = Math.hypot(column - Math.round(column), row - Math.round(row)) > 0.2;
      return isOff ? Number.NaN : Math.round(row) * columns + Math.round(column);
    });
    return { ...rest, cells: cells.toSorted((a, b) => a - b) };
  }
}

async function isReady(page: Page): Promise<void> {
  await page.getByRole('button', { name: '画笔' }).waitFor();
}

async function dot(page: Page, { x, y }: { readonly x: number; readonly y: number }): Promise<void> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 1, y);
  await page.mouse.up();
}
