/*
 * Drives a web page through commands sent to a browser, finding elements by their label or text
 * and working them with a pointer and keys. `find` and `see` poll the page through `until`, which
 * repeats a look until it succeeds or time runs out. The looks run inside the page, where `run`
 * sends them as source text. `tap` waits with `find` and then calls `drag` with a single point,
 * and `type` taps its field first so that the keys go there.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { Browser } from './browsers.ts';

interface Point {
  readonly x: number;
  readonly y: number;
}

/** Enough for the busiest machine. */
const timeoutMs = 60_000;

/** Uses the app like a person: only what is on the screen can be tapped. */
export class Person {
  readonly #browser: Browser;

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** Runs a function in the page. It can't use variables from outside. */
  async run<A extends readonly unknown[], T>(action: (...args: A) => T, ...args: A): Promise<Awaited<T>> {
    // The page gets the function as text, so the helper `__name`, which that text may call, has to
    // exist there too. A result comes back inside an array and a failure as a bare string, so even
    // a result that is itself a string can't be mistaken for a failure.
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
    const end = Date.now() + timeoutMs;
    for (;;) {
      const found = await look();
      if (found) return found;
      if (Date.now() > end) throw new Error(`Timed out waiting for ${what}`);
      await wait(100);
    }
  }

  placeOf(name: string): Promise<Point | undefined> {
    return this.run(placeOf, name);
  }

  /** Waits until this is on the screen, uncovered, and has stopped moving. The name is a regular expression. */
  async find(name: string): Promise<Point> {
    let last: Point | undefined;
    return this.until(name, async () => {
      const place = await this.placeOf(name);
      // Two looks in a row have to give the same coordinates, so this takes at least two rounds of
      // `until`. A look that finds nothing clears `last`, and the comparison starts again.
      const isStill = place && last?.x === place.x && last.y === place.y;
      last = place ?? undefined;
      return isStill && place;
    });
  }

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

  /** Returns a PNG file. */
  async screenshot(): Promise<Buffer> {
    return Buffer.from((await this.#browser.send('screenshot')) as string, 'base64');
  }
}

export function placeOf(name: string): Point | undefined {
  // The group keeps alternatives between the anchors: `Save|Undo` has to match a whole name, not
  // just its start or end.
  const pattern = new RegExp(`^(${name})$`);
  // In reverse, so that the innermost match comes first.
  for (const element of [...document.querySelectorAll('body *')].toReversed()) {
    const names = [element.ariaLabel, (element as HTMLInputElement).placeholder, element.textContent];
    if (!names.some((text) => pattern.test(text?.trim() ?? '')) || element.matches(':disabled')) continue;
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    const hit = document.elementFromPoint(x, y);
    // The point may hit a child, such as an icon, or an ancestor. Anything else there covers the
    // element. Outside the viewport there is no hit at all.
    if (hit && (element.contains(hit) || hit.contains(element))) return { x, y };
  }
  return undefined;
}
