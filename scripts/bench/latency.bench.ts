import type { CDPSession, Page } from 'playwright';
import { MemoryScreen } from './memoryScreen.ts';
import { median, servePage, withProfile } from './pages.ts';

declare const drawing: (typeof import('./drawing.page.tsx'))['drawing'];

const strokes = 20;
const openingCount = 7;
/** The position of the strokes on the screen. */
const [y, left, right] = [430, 400, 700];
/** Between the paint and the controls on the right. */
const rim = 900;
const pointDistance = 4;
const pointsPerSecond = 120;
/** Paint changes a pixel's colours by more than this. */
const leastChange = 60;
const softSize = 300;

type Point = readonly [time: number, x: number];

/**
 * Latency of the pen on a canvas with eight full layers, measured from outside: from each pointer event until the screen
 * shows paint at its position. It can be negative, since the line runs ahead of the pen. Only meaningful on an idle
 * machine.
 */
export default async function measureLatency() {
  const screen = await MemoryScreen.start(1180, 820);
  const served = await servePage('drawing.page.tsx');
  try {
    return {
      ...(await measure(served.url, screen, 'host')),
      ...(await measure(served.url, screen, 'own')),
      ...(await measure(served.url, screen, 'host', softSize)),
      ...(await measureOpening(served.url, screen)),
    };
  } finally {
    screen.stop();
    served.stop();
  }
}

/** Draws with a soft brush of this size or, without a size, with the default pen. */
function measure(url: string, screen: MemoryScreen, place: 'host' | 'own', size?: number) {
  return withProfile(async (context) => {
    const page = await context.newPage();
    await page.goto(url);
    await page.waitForFunction(() => 'drawing' in globalThis);
    const canvasId = await page.evaluate(() => drawing.createLarge());
    await page.evaluate(([id, on]) => void drawing.open(id, on), [canvasId, place] as const);
    await page.waitForSelector('canvas');
    // On the app's own page, this panel starts open and covers the strokes.
    if (place === 'own') await page.getByRole('button', { name: '收起 AI 面板' }).click();
    await page.evaluate(() => drawing.untilStill());
    if (size !== undefined) await page.evaluate((wide) => drawing.chooseSoftBrush(wide), size);
    const pen = await Pen.over(page);
    const delays: number[][] = [];
    for (let stroke = 0; stroke < strokes; stroke += 1) {
      // Start each stroke at a different point within a frame.
      await page.waitForTimeout(150 + ((stroke * 7) % 17));
      delays.push(await pen.draw(screen));
      await page.evaluate(() => drawing.undo());
    }
    // The first strokes also wait for the code to be compiled.
    delays.splice(0, 4);
    const all = delays.flat().toSorted((a, b) => a - b);
    const medians = delays.map(median).toSorted((a, b) => a - b);
    const ms = (value: number | undefined) => `${(value ?? Number.NaN).toFixed(1)} ms`;
    const what =
      (place === 'host' ? '' : ', on the app’s own page') +
      (size === undefined ? '' : `, with a soft brush of ${size} px`);
    return {
      [`from a pen event to the screen, median${what}`]: ms(median(all)),
      [`the same, 95th percentile${what}`]: ms(all[Math.floor(all.length * 0.95)]),
      [`median of the fastest stroke${what}`]: ms(medians[0]),
      [`median of the slowest stroke${what}`]: ms(medians.at(-1)),
    };
  }, screen.display);
}

/** Draws as soon as the tools appear, while other layers are still loading. */
function measureOpening(url: string, screen: MemoryScreen) {
  return withProfile(async (context) => {
    const page = await context.newPage();
    await page.goto(url);
    await page.waitForFunction(() => 'drawing' in globalThis);
    const canvasId = await page.evaluate(() => drawing.createLarge());
    const pen = await Pen.over(page);
    const openings: number[] = [];
    const delays: number[] = [];
    for (let i = 0; i < openingCount; i += 1) {
      const start = now();
      const closed = page.evaluate((id) => drawing.open(id), canvasId);
      await page.evaluate(() => drawing.untilOpen());
      openings.push(now() - start);
      delays.push(await pen.drawFirst(screen));
      await page.evaluate(() => drawing.undo());
      await page.getByRole('button', { name: '返回' }).click();
      await closed;
    }
    return {
      'from opening a canvas to its tools': `${median(openings).toFixed(0)} ms`,
      'from a pen down at that moment to the screen': `${median(delays).toFixed(0)} ms`,
    };
  }, screen.display);
}

const now = () => performance.timeOrigin + performance.now();
const nextTurn = () => new Promise((resolve) => setImmediate(resolve));

/** Returns a function that finds the rightmost pixel that has changed since now. */
function tipOn(screen: MemoryScreen): () => number {
  const before = screen.row(y);
  return () => {
    const row = screen.row(y);
    let x = rim;
    const change = (part: number) => Math.abs(row[x * 4 + part]! - before[x * 4 + part]!);
    while (x > left && change(0) + change(1) < leastChange) x -= 1;
    return x;
  };
}

class Pen {
  readonly #page: Page;
  readonly #session: CDPSession;

  private constructor(page: Page, session: CDPSession) {
    this.#page = page;
    this.#session = session;
  }

  static async over(page: Page): Promise<Pen> {
    await page.evaluate(() => {
      const points: Point[] = [];
      Object.assign(globalThis, { points });
      for (const type of ['pointerdown', 'pointerrawupdate'])
        addEventListener(
          type,
          (event) => points.push([performance.timeOrigin + event.timeStamp, (event as PointerEvent).clientX]),
          true,
        );
    });
    return new Pen(page, await page.context().newCDPSession(page));
  }

  /** Draws a horizontal line; returns the latency of each of its points. */
  async draw(screen: MemoryScreen): Promise<number[]> {
    const tip = tipOn(screen);
    const tips: Point[] = [];
    const watchUntil = async (end: number) => {
      while (now() < end) {
        const x = tip();
        if (x !== tips.at(-1)?.[1]) tips.push([now(), x]);
        await nextTurn();
      }
    };
    await this.#send('mousePressed', left);
    const start = now();
    for (let i = 1; left + i * pointDistance <= right; i += 1) {
      void this.#send('mouseMoved', left + i * pointDistance);
      await watchUntil(start + (i * 1000) / pointsPerSecond);
    }
    await watchUntil(now() + 150);
    await this.#send('mouseReleased', right, false);
    // The brush's cursor would look like paint.
    await this.#send('mouseMoved', 0, false);
    await this.#page.waitForTimeout(200);
    // A wide brush paints beyond the pen's position.
    const reach = tip() - right;
    const points = await this.#page.evaluate(() =>
      (globalThis as unknown as { points: Point[] }).points.splice(0),
    );
    return points.flatMap(([time, x]) => {
      const shown = x >= left && tips.find(([, paint]) => paint >= x + reach);
      return shown ? [shown[0] - time] : [];
    });
  }

  /** Draws a short line; returns the time until it appears. */
  async drawFirst(screen: MemoryScreen): Promise<number> {
    const tip = tipOn(screen);
    const start = now();
    await this.#send('mousePressed', left);
    for (let x = left; x < left + 40; x += pointDistance) void this.#send('mouseMoved', x);
    while (tip() === left) await nextTurn();
    const delay = now() - start;
    await this.#send('mouseReleased', left + 40, false);
    return delay;
  }

  async #send(
    type: 'mousePressed' | 'mouseMoved' | 'mouseReleased',
    x: number,
    isDown = true,
  ): Promise<void> {
    const pen = { pointerType: 'pen', force: 0.9, clickCount: 1, buttons: isDown ? 1 : 0 } as const;
    const button = isDown || type === 'mouseReleased' ? 'left' : 'none';
    await this.#session.send('Input.dispatchMouseEvent', { type, x, y, button, ...pen });
  }
}
