import type { CDPSession, Page } from 'playwright';
import sharp from 'sharp';
import { median, servePage, withProfile } from './pages.ts';

declare const drawing: (typeof import('./drawing.page.tsx'))['drawing'];

const strokes = 20;
/** The part of the screen that the strokes fill. */
const [left, length, top, bottom] = [330, 480, 130, 740];
const pointsPerSecond = 120;
const pageWidth = 1180;
/** Ink is darker than this, and paper lighter. */
const inkBrightness = 150;

interface Shot {
  readonly time: number;
  readonly picture: Buffer;
}

type Point = readonly [time: number, x: number];

/**
 * Latency of the pen, measured from outside: from each pointer event to the first screencast frame with ink at its
 * position. Only meaningful on an idle machine.
 */
export default async function measureLatency() {
  const served = await servePage('drawing.page.tsx');
  try {
    return { ...(await measure(served.url, 'host')), ...(await measure(served.url, 'own')) };
  } finally {
    served.stop();
  }
}

function measure(url: string, place: 'host' | 'own') {
  return withProfile(async (context) => {
    const page = await context.newPage();
    await page.goto(url);
    await page.waitForFunction(() => 'drawing' in globalThis);
    const canvasId = await page.evaluate(() => drawing.create());
    await page.evaluate(([id, on]) => void drawing.open(id, on), [canvasId, place] as const);
    await page.waitForSelector('canvas');
    // On the app's own page, this panel starts open and covers the strokes.
    if (place === 'own') await page.getByRole('button', { name: '收起 AI 面板' }).click();
    await page.waitForTimeout(2000);
    const camera = await Camera.start(page);
    const delays: number[][] = [];
    for (let stroke = 0; stroke < strokes; stroke += 1) {
      // Start each stroke at a different point within a frame.
      await page.waitForTimeout(150 + ((stroke * 7) % 17));
      delays.push(await camera.film(top + ((bottom - top) * stroke) / strokes));
    }
    // The first strokes also wait for the code to be compiled.
    delays.splice(0, 4);
    const all = delays.flat().toSorted((a, b) => a - b);
    const medians = delays
      .filter(({ length: count }) => count > 0)
      .map(median)
      .toSorted((a, b) => a - b);
    const ms = (value: number | undefined) => `${(value ?? Number.NaN).toFixed(1)} ms`;
    const where = place === 'host' ? '' : ', on the app’s own page';
    return {
      [`from a pen event to the screen, median${where}`]: ms(median(all)),
      [`the same, 95th percentile${where}`]: ms(all[Math.floor(all.length * 0.95)]),
      [`median of the fastest stroke${where}`]: ms(medians[0]),
      [`median of the slowest stroke${where}`]: ms(medians.at(-1)),
    };
  });
}

class Camera {
  readonly #page: Page;
  readonly #session: CDPSession;
  #shots: Shot[] = [];

  private constructor(page: Page, session: CDPSession) {
    this.#page = page;
    this.#session = session;
  }

  static async start(page: Page): Promise<Camera> {
    const session = await page.context().newCDPSession(page);
    const camera = new Camera(page, session);
    session.on('Page.screencastFrame', ({ data, metadata, sessionId }) => {
      camera.#shots.push({ time: metadata.timestamp! * 1000, picture: Buffer.from(data, 'base64') });
      // The last frame may arrive while the page closes.
      session.send('Page.screencastFrameAck', { sessionId }).catch(() => undefined);
    });
    // Small pictures, since the screencast slows the page down.
    const size = { maxWidth: 590, maxHeight: 410 };
    await session.send('Page.startScreencast', { format: 'jpeg', quality: 50, everyNthFrame: 1, ...size });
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
    return camera;
  }

  /** Draws a horizontal line; returns the latency of each of its points. */
  async film(y: number): Promise<number[]> {
    this.#shots = [];
    await this.#pen('mousePressed', left, y);
    const start = performance.now();
    const count = (length / 4) | 0;
    for (let i = 1; i <= count; i += 1) {
      void this.#pen('mouseMoved', left + i * 4, y);
      const due = start + (i * 1000) / pointsPerSecond;
      await new Promise((resolve) => setTimeout(resolve, Math.max(0, due - performance.now())));
    }
    await this.#pen('mouseReleased', left + length, y);
    await this.#page.waitForTimeout(200);
    const points = await this.#page.evaluate(() =>
      (globalThis as unknown as { points: Point[] }).points.splice(0),
    );
    const tips = await Promise.all(
      this.#shots.map(async ({ time, picture }) => ({ time, x: await tipOf(picture, y) })),
    );
    return points.flatMap(([time, x]) => {
      const shown = tips.find((tip) => tip.x >= x);
      return shown ? [shown.time - time] : [];
    });
  }

  async #pen(type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number, y: number): Promise<void> {
    const buttons = type === 'mouseReleased' ? 0 : 1;
    const pen = { pointerType: 'pen', force: 0.9, button: 'left', buttons, clickCount: 1 } as const;
    await this.#session.send('Input.dispatchMouseEvent', { type, x, y, ...pen });
  }
}

/** The x of the rightmost ink in this row of the page. */
async function tipOf(picture: Buffer, y: number): Promise<number> {
  const { data, info } = await sharp(picture).greyscale().raw().toBuffer({ resolveWithObject: true });
  const scale = info.width / pageWidth;
  const row = Math.round(y * scale) * info.width;
  let x = left + length;
  while (x >= left && data[row + Math.round(x * scale)]! > inkBrightness) x -= 1;
  return x;
}
