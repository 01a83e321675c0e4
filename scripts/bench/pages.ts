import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { chromium, type Browser } from 'playwright';
import { build } from 'vite';
import { findBrowser, quietBrowserArgs } from '../browser.ts';

const repository = resolve(import.meta.dirname, '../..');

/** Builds the app, or a page that runs just the given script, and serves it as the app is served. */
export async function servePage(script?: string): Promise<{ readonly url: string; stop: () => void }> {
  const folder = mkdtempSync(join(tmpdir(), 'zenvo-bench-'));
  const root = script ? join(repository, 'scripts/bench') : repository;
  const pageFile = join(root, 'index.html');
  if (script) {
    writeFileSync(pageFile, `<div id="root"></div><script type="module" src="./${script}"></script>`);
  }
  try {
    await build({
      root,
      // The app's own settings name its pages.
      ...(script ? { configFile: false, plugins: [react()] } : { configFile: join(root, 'vite.config.ts') }),
      logLevel: 'error',
      build: { target: 'es2023', outDir: join(folder, 'dist') },
    });
  } finally {
    if (script) rmSync(pageFile);
  }
  const port = await freePort();
  const service = spawn(
    process.execPath,
    ['--import', import.meta.resolve('tsx'), join(repository, 'service/main.ts')],
    {
      cwd: folder,
      env: { ...process.env, PORT: String(port), DATA: join(folder, 'data') },
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  await once(service.stdout, 'data');
  return {
    url: `http://localhost:${port}/`,
    stop() {
      service.kill();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0);
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

export async function withBrowser<T>(action: (browser: Browser) => Promise<T>): Promise<T> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('No browser found');
  const browser = await chromium.launch({ executablePath, args: quietBrowserArgs });
  try {
    return await action(browser);
  } finally {
    await browser.close();
  }
}

export function median(numbers: readonly number[]): number {
  return numbers.toSorted((a, b) => a - b)[Math.floor(numbers.length / 2)]!;
}
