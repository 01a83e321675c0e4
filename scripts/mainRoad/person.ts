import { setTimeout as wait } from 'node:timers/promises';
import type { Browser } from './browsers.ts';

interface Point {
  readonly x: number;
  readonly y: number;
}

/** What takes longer on the busiest machine has failed. */
const patience = 60_000;

/** Finds, taps and types what somebody in front of the screen would. */
export class Person {
  readonly #browser: Browser;

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** Runs a function in the page; it can use nothing from outside. */
  async run<A extends readonly unknown[], T>(action: (...args: A) => T, ...args: A): Promise<Awaited<T>> {
    const script = `globalThis.__name = (f) => f; const done = arguments[arguments.length - 1];
      Promise.resolve((${String(action)})(...arguments[0])).then((value) => done([value]), (error) => done(String(error)));`;
    const answer = await this.#browser.send('run', { script, args: [args] });
    if (!Array.isArray(answer)) throw new Error(String(answer));
    return answer[0] as Awaited<T>;
  }

  open(url: string): Promise<unknown> {
    return this.#browser.send('open', { url });
  }

  reload(): Promise<unknown> {
    return this.#browser.send('reload');
  }

  async until<T>(what: string, look: () => Promise<T | undefined | null | false>): Promise<T> {
    const end = Date.now() + patience;
    for (;;) {
      const found = await look();
      if (found) return found;
      if (Date.now() > end) throw new Error(`Nowhere to be seen: ${what}`);
      await wait(100);
    }
  }

  placeOf(name: string): Promise<Point | undefined> {
    return this.run(placeOf, name);
  }

  /** Where something with this name, a regular expression, is on the screen, once it has come to rest and nothing covers it. */
  async find(name: string): Promise<Point> {
    let last: Point | undefined;
    return this.until(name, async () => {
      const place = await this.placeOf(name);
      const isAtRest = place && last?.x === place.x && last.y === place.y;
      last = place ?? undefined;
      return isAtRest && place;
    });
  }

  /** Waits for a text like this. */
  async see(pattern: RegExp): Promise<void> {
    const isThere = () => this.run((text) => new RegExp(text).test(document.body.innerText), pattern.source);
    await this.until(pattern.source, isThere);
  }

  async tap(name: string): Promise<void> {
    await this.drag([await this.find(name)]);
  }

  async type(field: string, text: string): Promise<void> {
    await this.tap(field);
    const keys = text.split('').flatMap((value) => ['keyDown', 'keyUp'].map((type) => ({ type, value })));
    await this.#browser.send('act', { actions: [{ type: 'key', id: 'keys', actions: keys }] });
  }

  async drag([start, ...points]: readonly Point[]): Promise<void> {
    const move = (point: Point, duration: number) => ({
      type: 'pointerMove',
      origin: 'viewport',
      duration,
      x: Math.round(point.x),
      y: Math.round(point.y),
    });
    const actions = [
      move(start!, 0),
      { type: 'pointerDown', button: 0 },
      ...points.map((point) => move(point, 30)),
      { type: 'pointerUp', button: 0 },
    ];
    const pointer = { type: 'pointer', id: 'mouse', parameters: { pointerType: 'mouse' }, actions };
    await this.#browser.send('act', { actions: [pointer] });
  }

  /** The screen as a PNG file. */
  async look(): Promise<Buffer> {
    return Buffer.from((await this.#browser.send('picture')) as string, 'base64');
  }
}

export function placeOf(name: string): Point | undefined {
  const pattern = new RegExp(`^(${name})$`);
  // The innermost: what lies around it may have no other text.
  for (const element of [...document.querySelectorAll('body *')].toReversed()) {
    const names = [element.ariaLabel, (element as HTMLInputElement).placeholder, element.textContent];
    if (!names.some((text) => pattern.test(text?.trim() ?? '')) || element.matches(':disabled')) continue;
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    const hit = document.elementFromPoint(x, y);
    if (hit && (element.contains(hit) || hit.contains(element))) return { x, y };
  }
  return undefined;
}
