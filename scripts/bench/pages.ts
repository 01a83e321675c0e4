/*
 * Provides what the benchmarks share: a built page behind a running service, browsers to open it,
 * ways to sign in, and the median. servePage builds into a temporary folder and passes it to
 * runService, which starts the service there on a free port. Whoever starts a page or service must
 * call its stop(), whereas the browser helpers clean up by themselves once their action ends, even
 * if it fails.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright';
import { build } from 'vite';
import type { Tokens } from '../../service/sessions.ts';
import { browserPath, quietBrowserArgs } from '../browser.ts';
import { compressed } from '../compressed.ts';
import { TestDevice } from '../testDevice.ts';

const repository = resolve(import.meta.dirname, '../..');

/** Builds and serves the app, or a page that runs only this script. */
export async function servePage(script?: string): Promise<{ readonly url: string; stop: () => void }> {
  const folder = mkdtempSync(join(tmpdir(), 'zenvo-bench-'));
  const root = script ? join(repository, 'scripts/bench') : repository;
  const pageFile = join(root, 'index.html');
  if (script) {
    // The page has to lie beside the script, as its address is relative. It is deleted after the
    // build, even a failed one. Since all scripts use the same file name, two such builds must not
    // overlap.
    writeFileSync(pageFile, `<div id="root"></div><script type="module" src="./${script}"></script>`);
  }
  try {
    await build({
      root,
      // The app's config lists the app's own pages.
      ...(script
        ? { configFile: false, plugins: [react(), compressed()] }
        : { configFile: join(root, 'vite.config.ts') }),
      logLevel: 'error',
      build: { target: 'es2023', outDir: join(folder, 'dist') },
    });
  } finally {
    if (script) rmSync(pageFile);
  }
  const service = await runService(folder);
  return {
    url: service.url,
    stop() {
      service.stop();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Starts the service in this folder, which holds its `dist` and `data`. */
export async function runService(
  folder: string,
): Promise<{ readonly url: string; readonly processId: number; stop: () => void }> {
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
  // The first output is taken as the sign that the service is ready, so it must print nothing
  // before it listens.
  await once(service.stdout, 'data');
  return { url: `http://localhost:${port}/`, processId: service.pid!, stop: () => void service.kill() };
}

/**
 * Port 0 lets the system choose a free port. The server is closed again so that the caller can use
 * that port.
 */
export async function freePort(): Promise<number> {
  const server = createServer().listen(0);
  await once(server, 'listening');
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

export async function withBrowser<T>(action: (browser: Browser) => Promise<T>): Promise<T> {
  const browser = await chromium.launch({ executablePath: browserPath(), args: quietBrowserArgs });
  try {
    // Without this await, the finally block would close the browser while the action is still
    // running.
    return await action(browser);
  } finally {
    await browser.close();
  }
}

/**
 * Uses a profile on disk, as real users have. In incognito windows, file access is much slower. With a `display`, the
 * browser fills that screen.
 */
export async function withProfile<T>(
  action: (context: BrowserContext) => Promise<T>,
  display?: string,
): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'zenvo-profile-'));
  const context = await chromium.launchPersistentContext(folder, {
    executablePath: browserPath(),
    ...(display === undefined
      ? { args: quietBrowserArgs, viewport: { width: 1180, height: 820 } }
      : {
          args: [...quietBrowserArgs, '--kiosk', '--window-position=0,0', '--window-size=1180,820'],
          viewport: null,
          headless: false,
          env: { ...process.env, DISPLAY: display },
        }),
  });
  try {
    return await action(context);
  } finally {
    // The browser keeps its profile in the folder, so it has to close before the folder is
    // deleted.
    await context.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Signs in or registers through the app's own screens, and returns to the home tab. */
export async function signIn(tab: Page, phone: string): Promise<void> {
  // Names must match exactly, since one label may be part of another. If several buttons share a
  // name, the last in the document is clicked.
  const tap = (name: string) => tab.getByRole('button', { name, exact: true }).last().click();
  await tap('我的');
  await tap('手机登录');
  await tab.getByPlaceholder('请输入手机号').fill(phone);
  await tap('获取验证码');
  // The countdown for sending again shows that the code has been requested.
  await tab.getByText(/s后重发/).waitFor();
  await tab.getByPlaceholder('请输入验证码').fill('123456');
  await tap('下一步');
  await tap('同意并进入');
  await tab.getByText('Zenvo号').waitFor();
  await tap('首页');
}

/** Registers somebody through the API, with a test account. */
export async function signInByApi(origin: string, name: string): Promise<TestDevice> {
  const device = new TestDevice(origin);
  const login = await device.call('/auth/login/oauth', { provider: 'WECHAT', token: `test:${name}` });
  const account = await device.call('/auth/register/v2/complete', login as object);
  // A number in place of an object is an error code, so it must not be stored as tokens.
  if (typeof account === 'number') throw new Error(`Signing in failed with code ${account}`);
  device.tokens = account as Tokens;
  return device;
}

/**
 * Sorts a copy and takes the upper of the two middle values if the count is even: 4, 1, 3, 2 gives
 * index 2 of 1, 2, 3, 4, which is 3. An empty list gives undefined, despite the return type.
 */
export function median(numbers: readonly number[]): number {
  return numbers.toSorted((a, b) => a - b)[Math.floor(numbers.length / 2)]!;
}
