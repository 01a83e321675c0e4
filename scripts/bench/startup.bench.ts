import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { chromium } from 'playwright';
import { WebSocket } from 'ws';
import { browserPath, quietBrowserArgs } from '../browser.ts';
import { median, servePage, signIn } from './pages.ts';

const runs = 25;

/**
 * Time until a returning user sees the first tab. The browser cache is empty, but the last feed is stored on the device.
 */
export default async function measureStartup() {
  const [app, bare] = [await servePage(), await servePage('bare.page.tsx')];
  const profile = mkdtempSync(join(tmpdir(), 'zenvo-start-'));
  await signInFor(profile, app.url);
  const browser = await startUnwatchedBrowser(profile);
  try {
    // Storage is separate per origin, so member and guest can share a browser.
    const pages = { member: app.url, guest: app.url.replace('localhost', '127.0.0.1'), bare: bare.url };
    await browser.open(pages.member, feedIsStored);
    await browser.open(pages.guest, feedIsStored);
    const times = { member: [] as number[], guest: [] as number[], bare: [] as number[] };
    let scripts: readonly string[] = [];
    // Take turns, so that other load on the machine affects all pages alike. The first run is a warm-up.
    for (let run = 0; run <= runs; run += 1) {
      for (const name of ['member', 'guest', 'bare'] as const) {
        const opened = await browser.open(pages[name]);
        if (run > 0) times[name].push(opened.time);
        if (name === 'guest') scripts = opened.scripts;
      }
    }
    const sizes = await Promise.all(
      scripts.map(async (url) => gzipSync(await (await fetch(url)).arrayBuffer()).length),
    );
    const bareTime = median(times.bare);
    const figure = (time: number) => `${time.toFixed(0)} ms, ${(time / bareTime).toFixed(2)} ×`;
    return {
      'scripts of the first screen, gzipped': `${(sizes.reduce((a, b) => a + b, 0) / 1024).toFixed(1)} KiB`,
      'until a bare React page renders': `${bareTime.toFixed(0)} ms`,
      'until a guest sees the first tab, and as a multiple of the bare page': figure(median(times.guest)),
      'the same for somebody who is signed in': figure(median(times.member)),
    };
  } finally {
    app.stop();
    bare.stop();
    await browser.stop();
    // The browser's other processes keep writing for a moment.
    await rm(profile, { recursive: true, force: true, maxRetries: 10 });
  }
}

async function signInFor(profile: string, url: string): Promise<void> {
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: browserPath(),
    args: quietBrowserArgs,
  });
  const tab = await context.newPage();
  await tab.addInitScript(watchForTab);
  await tab.goto(url);
  await signIn(tab, '13800000001');
  await context.close();
}

interface Opened {
  readonly time: number;
  /** The scripts loaded before the first tab appeared. */
  readonly scripts: readonly string[];
}

interface Answer {
  readonly id: number;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

/** Runs in the page before its own scripts. */
const watchForTab = `
  localStorage.setItem('zenvo.has_agreed_privacy', 'true');
  globalThis.firstTab = new Promise((resolve) => {
    (function look() {
      if (!document.querySelector('nav')) return requestAnimationFrame(look);
      const time = performance.now();
      const loaded = performance.getEntriesByType('resource').filter(({ responseEnd }) => responseEnd <= time);
      resolve({ time, scripts: loaded.map(({ name }) => name).filter((name) => name.endsWith('.js')) });
    })();
  });`;

/** Resolves once the feed is on the screen, which means that it is stored, too. */
const feedIsStored = `
  new Promise((resolve) => {
    (function look() {
      const hasFeed = [...document.images].some(({ src, complete }) => src.startsWith('blob:') && complete);
      setTimeout(hasFeed ? resolve : look, 1000);
    })();
  })`;

/**
 * Starts a browser without Playwright, which listens to every log line and request of a page. The browser then looks
 * up the source position of each, and that alone doubles the startup time.
 */
async function startUnwatchedBrowser(profile: string) {
  const args = ['--headless=new', '--no-sandbox', '--remote-debugging-port=0', `--user-data-dir=${profile}`];
  const browser = spawn(browserPath(), [...quietBrowserArgs, ...args, '--window-size=390,844'], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  let output = '';
  let address: string | undefined;
  while (!address) {
    output += String((await once(browser.stderr, 'data'))[0]);
    address = /ws:\/\/\S+/.exec(output)?.[0];
  }
  const socket = new WebSocket(address);
  await once(socket, 'open');
  let last = 0;
  const waiting = new Map<number, (answer: Answer) => void>();
  socket.on('message', (message: Buffer) => {
    const answer = JSON.parse(String(message)) as Answer;
    waiting.get(answer.id)?.(answer);
    waiting.delete(answer.id);
  });
  const send = async <T>(method: string, params: object = {}, sessionId?: string): Promise<T> => {
    last += 1;
    const id = last;
    const answering = new Promise<Answer>((resolve) => waiting.set(id, resolve));
    socket.send(JSON.stringify({ id, method, params, sessionId }));
    const { result, error } = await answering;
    if (error) throw new Error(`${method}: ${error.message}`);
    return result as T;
  };
  const newPage = async () => {
    const { targetId } = await send<{ targetId: string }>('Target.createTarget', { url: 'about:blank' });
    const attach = { targetId, flatten: true };
    const { sessionId } = await send<{ sessionId: string }>('Target.attachToTarget', attach);
    return { targetId, sessionId };
  };
  const other = await newPage();
  return {
    async open(url: string, waitFor?: string): Promise<Opened> {
      await send('Network.clearBrowserCache', {}, other.sessionId);
      const { targetId, sessionId } = await newPage();
      await send('Page.enable', {}, sessionId);
      await send('Page.addScriptToEvaluateOnNewDocument', { source: watchForTab }, sessionId);
      await send('Page.navigate', { url }, sessionId);
      const wait = { expression: 'firstTab', awaitPromise: true, returnByValue: true };
      const { result } = await send<{ result: { value: Opened } }>('Runtime.evaluate', wait, sessionId);
      if (waitFor) await send('Runtime.evaluate', { expression: waitFor, awaitPromise: true }, sessionId);
      await send('Target.closeTarget', { targetId });
      return result.value;
    },
    async stop() {
      const ended = once(browser, 'exit');
      await send('Browser.close');
      await ended;
    },
  };
}
