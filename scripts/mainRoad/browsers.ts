import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { freePort } from '../bench/pages.ts';

/* Drives Debian's Firefox and WebKit with WebDriver commands: Firefox over a socket, WebKit over HTTP. */

const windowSize = { width: 1180, height: 820 };

/** The names of each command in Firefox and in WebKit. */
const commands = {
  open: ['WebDriver:Navigate', 'POST url'],
  reload: ['WebDriver:Refresh', 'POST refresh'],
  run: ['WebDriver:ExecuteAsyncScript', 'POST execute/async'],
  act: ['WebDriver:PerformActions', 'POST actions'],
  screenshot: ['WebDriver:TakeScreenshot', 'GET screenshot'],
} as const;

export interface Browser {
  send: (command: keyof typeof commands, parameters?: object) => Promise<unknown>;
  close: () => Promise<void>;
}

/** Starts programs with a temporary home folder, and kills them together with their child processes. */
class Programs {
  readonly home = mkdtempSync(join(tmpdir(), 'zenvo-road-'));
  readonly #running: { readonly id: number; readonly end: Promise<unknown> }[] = [];

  /** Waits until the program's output matches `sign`, and returns its first group. */
  async start(
    command: string,
    args: readonly string[],
    sign = /^/,
    env?: NodeJS.ProcessEnv,
  ): Promise<string> {
    const child = spawn(command, args, {
      detached: true,
      env: { ...process.env, HOME: this.home, XDG_RUNTIME_DIR: this.home, ...env },
    });
    if (child.pid) this.#running.push({ id: child.pid, end: once(child, 'exit') });
    let output = '';
    return new Promise((resolve, reject) => {
      const read = (part: unknown) => {
        output += String(part);
        const found = sign.exec(output);
        if (found) resolve(found[1] ?? '');
      };
      read('');
      child.stdout.on('data', read);
      child.stderr.on('data', read);
      child.once('error', reject);
      child.once('exit', () => reject(new Error(`${command} has exited: ${output}`)));
    });
  }

  async end(): Promise<void> {
    for (const { id, end } of this.#running.toReversed()) {
      try {
        process.kill(-id, 'SIGKILL');
      } catch {
        // It has already exited.
      }
      await end;
    }
    rmSync(this.home, { recursive: true, force: true, maxRetries: 5 });
  }
}

export async function startFirefox(): Promise<Browser> {
  const programs = new Programs();
  // Firefox picks a free port and prints it.
  writeFileSync(join(programs.home, 'user.js'), 'user_pref("marionette.port", 0);\n');
  const port = await programs.start(
    'firefox-esr',
    ['--headless', '--marionette', '--no-remote', '--profile', programs.home],
    /Listening on port (\d+)/,
    { MOZ_HEADLESS_WIDTH: String(windowSize.width), MOZ_HEADLESS_HEIGHT: String(windowSize.height + 86) },
  );
  const socket = connect(Number(port), '127.0.0.1');
  const waiting = new Map<number, (answer: readonly [error: object | null, result: object]) => void>();
  let unread = Buffer.alloc(0);
  socket.on('data', (part) => {
    unread = Buffer.concat([unread, part]);
    for (;;) {
      // Format: length, colon, message.
      const start = unread.indexOf(':') + 1;
      const end = start + Number(unread.subarray(0, start - 1).toString());
      if (start === 0 || unread.length < end) return;
      const message: unknown = JSON.parse(unread.subarray(start, end).toString());
      unread = unread.subarray(end);
      if (Array.isArray(message)) waiting.get(message[1])?.([message[2], message[3]]);
    }
  });
  let count = 0;
  const ask = async (name: string, parameters: object = {}) => {
    const id = (count += 1);
    const text = JSON.stringify([0, id, name, parameters]);
    const [error, result] = await new Promise<readonly [object | null, object]>((resolve) => {
      waiting.set(id, resolve);
      socket.write(`${Buffer.byteLength(text)}:${text}`);
    });
    if (error) throw new Error(`Firefox: ${JSON.stringify(error)}`);
    return (result as { value?: unknown }).value;
  };
  await ask('WebDriver:NewSession');
  return {
    send: (command, parameters) => ask(commands[command][0], parameters),
    async close() {
      socket.destroy();
      await programs.end();
    },
  };
}

/** On by default in Safari, but off in this build. */
const features = ['StorageAPI', 'FileSystem', 'AccessHandle', 'FileSystemWritableStream'];

export async function startWebKit(): Promise<Browser> {
  const programs = new Programs();
  const { width, height } = windowSize;
  const display = await programs.start(
    'Xvfb',
    ['-displayfd', '1', '-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp'],
    /(\d+)\n/,
  );
  const port = await freePort();
  await programs.start('WebKitWebDriver', [`--port=${port}`], undefined, { DISPLAY: `:${display}` });
  const ask = async (command: string, parameters?: object) => {
    const [method, path] = command.split(' ') as [string, string];
    const reply = await fetch(`http://127.0.0.1:${port}/${path}`, {
      method,
      ...(method === 'POST' && { body: JSON.stringify(parameters ?? {}) }),
    });
    const { value } = (await reply.json()) as { value: unknown };
    if (!reply.ok) throw new Error(`WebKit: ${JSON.stringify(value)}`);
    return value;
  };
  while (!(await ask('GET status').catch(() => false))) await new Promise((next) => setTimeout(next, 50));
  const browser = {
    binary: '/usr/bin/gjs',
    args: [
      '-m',
      join(import.meta.dirname, 'webKit.js'),
      programs.home,
      String(width),
      String(height),
      ...features,
    ],
  };
  const { sessionId } = (await ask('POST session', {
    capabilities: { alwaysMatch: { 'webkitgtk:browserOptions': browser } },
  })) as { sessionId: string };
  return {
    send: (command, parameters) =>
      ask(commands[command][1].replace(' ', ` session/${sessionId}/`), parameters),
    close: () => programs.end(),
  };
}
