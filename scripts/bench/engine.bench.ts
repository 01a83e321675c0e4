/*
 * Runs the engine page in a browser and returns its measurements as formatted text under readable
 * labels. `call` runs methods of the page's `bench` object, Pen sends input through the browser so
 * that it takes the real path of pointer events, and megabytesOf reads process memory from Linux's
 * /proc. All steps share one page, so their order matters: memory is read empty, then full, then
 * after many strokes, and takeDelays empties the lists between phases.
 */
import { readFileSync } from 'node:fs';
import type { CDPSession, Page } from 'playwright';
import type { EngineBench } from './engine.page.ts';
import { median, servePage, withProfile } from './pages.ts';

/** Speed and memory of the drawing engine, with 8 full layers of 2048 × 2048. */
export default async function measureEngine() {
  const served = await servePage('engine.page.ts');
  try {
    return await withProfile(async (context) => {
      const page = await context.newPage();
      await page.goto(served.url);
      await page.waitForFunction(() => 'bench' in globalThis);
      const pen = new Pen(page, await page.context().newCDPSession(page));
      // Types the method name and its arguments from EngineBench. Both travel to the page and the
      // result travels back, so they must be values that Playwright can serialize.
      const call = <M extends keyof EngineBench>(method: M, ...args: Parameters<EngineBench[M]>) =>
        page.evaluate(
          ([name, given]) =>
            (globalThis as unknown as { bench: Record<string, (...all: unknown[]) => unknown> }).bench[name]!(
              ...given,
            ),
          [method as string, args as unknown[]] as const,
        ) as Promise<Awaited<ReturnType<EngineBench[M]>>>;

      await call('openEmpty');
      // Subtracted from `full` later, so that the browser and the engine themselves don't count as
      // memory of the layers.
      const empty = await megabytesOf(page);
      await call('openFull');
      const full = await megabytesOf(page);

      await call('useBrush', 24);
      await pen.strokes(6);
      // Sorted by number because the percentile is picked by position: of 200 delays, index 190 is
      // the 95th percentile. Taking them also empties the page's lists, so the slow strokes below
      // are counted separately.
      const delays = (await call('takeDelays')).toSorted((a, b) => a - b);
      await pen.slow(4);
      await pen.strokes(4);
      const slowDelays = (await call('takeDelays')).toSorted((a, b) => a - b);
      // Back to full speed, or all later timings would be slowed as well.
      await pen.slow(1);

      const undos: number[] = [];
      // Ten strokes have been drawn by now, so eight undos still have strokes to take back.
      for (let i = 0; i < 8; i += 1) undos.push(await call('undo'));
      const reads: number[] = [];
      for (let i = 0; i < 5; i += 1) reads.push(await call('readLayer'));

      const selections: number[] = [];
      for (let i = 0; i < 8; i += 1) selections.push(await call('selectSimilar'));
      const steps = (await call('transform')).toSorted((a, b) => a - b);

      // Discards what the earlier steps recorded, so that the first reading below belongs to its
      // own dot.
      await call('takeDelays');
      const downs: number[] = [];
      for (let i = 0; i < 15; i += 1) {
        await pen.dot(i);
        // The first delay is that of the pen down. If no frame has shown it, the list is empty and
        // NaN marks the gap.
        downs.push((await call('takeDelays'))[0] ?? Number.NaN);
      }
      await pen.strokes(180, 30);
      const remembered = await megabytesOf(page);
      // Creates a document of its own, so it has to follow the memory reading of the eight layers.
      const drops = await call('dropColors');
      // Last, since its garbage would count as the document's memory.
      const frames = await call('frames');

      const ms = (value: number | undefined) => `${(value ?? Number.NaN).toFixed(1)} ms`;
      const mb = (value: number) => `${value.toFixed(0)} MB`;
      return {
        'to draw and compose 8 dabs of 128 pixels': ms(median(frames)),
        'from a pen event to its frame, median': ms(median(delays)),
        'the same, 95th percentile': ms(delays[Math.floor(delays.length * 0.95)]),
        'median with a CPU 4 times slower': ms(median(slowDelays)),
        '95th percentile with a CPU 4 times slower': ms(slowDelays[Math.floor(slowDelays.length * 0.95)]),
        'from pen down to its frame': ms(median(downs)),
        'from undo to its frame': ms(median(undos)),
        'to select with the wand': ms(median(selections)),
        'to find the area of a dropped colour, with 40 layers': ms(median(drops)),
        'between frames of a transform, median': ms(median(steps)),
        'between frames of a transform, 95th percentile': ms(steps[Math.floor(steps.length * 0.95)]),
        'to encode a full layer as PNG': ms(median(reads)),
        'memory of 8 full layers': mb(full - empty),
        'memory of 200 undo steps': mb(remembered - full),
      };
    });
  } finally {
    served.stop();
  }
}

/** Sends pen events at the rate of a real pen. Playwright has no pens, so this uses the DevTools protocol. */
class Pen {
  readonly #page: Page;
  readonly #session: CDPSession;

  constructor(page: Page, session: CDPSession) {
    this.#page = page;
    this.#session = session;
  }

  async slow(rate: number): Promise<void> {
    await this.#session.send('Emulation.setCPUThrottlingRate', { rate });
  }

  async #send(type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number, y: number): Promise<void> {
    const buttons = type === 'mouseReleased' ? 0 : 1;
    const event = {
      type,
      x,
      y,
      button: 'left',
      buttons,
      pointerType: 'pen',
      force: 0.7,
      clickCount: 1,
    } as const;
    await this.#session.send('Input.dispatchMouseEvent', event);
  }

  /**
   * Starting points are spread by the two multipliers: stroke 3 begins at x = 250 + 111 and y =
   * 100 + 183. The moves follow a sine wave to the right, 3 pixels apart.
   */
  async strokes(count: number, length = 120): Promise<void> {
    for (let stroke = 0; stroke < count; stroke += 1) {
      const [x, y] = [250 + ((stroke * 37) % 300), 100 + ((stroke * 61) % 600)];
      await this.#send('mousePressed', x, y);
      const start = performance.now();
      for (let i = 1; i <= length; i += 1) {
        // Not awaited, so that the round trip to the browser doesn't lower the rate of 120 events
        // per second.
        void this.#send('mouseMoved', x + i * 3, y + 30 * Math.sin(i / 12));
        // Counted from the start of the stroke, so a late timer doesn't delay all later events:
        // move 60 is due after 500 ms, whatever happened before. An overdue move follows without a
        // wait.
        const due = start + (i * 1000) / 120;
        await new Promise((resolve) => setTimeout(resolve, Math.max(0, due - performance.now())));
      }
      await this.#send('mouseReleased', x + length * 3, y);
      await this.#page.waitForTimeout(40);
    }
  }

  /**
   * Dots lie 40 pixels apart, so the last of 15 is at x = 810. The pause before the release gives
   * the pen down a frame of its own.
   */
  async dot(index: number): Promise<void> {
    const [x, y] = [250 + index * 40, 400];
    await this.#send('mousePressed', x, y);
    await this.#page.waitForTimeout(80);
    await this.#send('mouseReleased', x, y);
    await this.#page.waitForTimeout(80);
  }
}

/**
 * Waits for memory to settle, then returns the largest renderer process, taken to be the page, as
 * the browser may run several. Pss is given in kB, so 350,000 becomes 350 MB.
 */
async function megabytesOf(page: Page): Promise<number> {
  await page.waitForTimeout(1500);
  const session = await page.context().browser()!.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  const sizes = processInfo
    .filter(({ type }) => type === 'renderer')
    .map(
      ({ id }) =>
        Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))?.[1] ?? 0) / 1000,
    );
  return Math.max(...sizes);
}
