import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import packageFile from './package.json' with { type: 'json' };
import { findBrowser, quietBrowserArgs } from './scripts/browser.ts';

const folders = '{src,host,service}/**';

const nodePackages = /^(@hono|@vitejs|hono$|node-|sharp$|tsx$|vite$|ws$)/;
const appPackages = Object.keys(packageFile.dependencies).filter((name) => !nodePackages.test(name));

export default defineConfig({
  test: {
    reporters: ['default', './scripts/count-reporter.ts'],
    // What a passing test logs hides what a failing one says.
    silent: 'passed-only',
    // On a slow machine the first run takes long to bundle the dependencies, and the browser waits for them.
    browser: { connectTimeout: 300_000 },
    projects: [
      {
        extends: './vite.config.ts',
        test: {
          name: 'node',
          environment: 'node',
          // A busy machine needs long for what takes a moment elsewhere.
          testTimeout: 90_000,
          expect: { poll: { timeout: 30_000 } },
          include: [`${folders}/*.test.ts`],
          exclude: ['**/*.browser.test.ts'],
        },
      },
      {
        extends: './vite.config.ts',
        optimizeDeps: {
          // What is found only while tests run reloads the page under them.
          include: [
            ...appPackages,
            'react-dom/client',
            'react-icons/md',
            'react/jsx-dev-runtime',
            'react/jsx-runtime',
            'vitest-browser-react',
          ],
        },
        test: {
          name: 'browser',
          globalSetup: './scripts/testService.ts',
          setupFiles: './scripts/clearBrowser.ts',
          // On a busy machine seconds are soon over, and a test that draws loads the whole engine first.
          testTimeout: 90_000,
          // A busy machine can spoil a gesture. The run ends with the tests that needed a retry, and why they failed first.
          retry: 1,
          hookTimeout: 60_000,
          // Only failing tests wait this long.
          expect: { poll: { timeout: 30_000 } },
          include: [`${folders}/*.test.tsx`, `${folders}/*.browser.test.ts`],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: { executablePath: findBrowser() ?? 'chromium', args: quietBrowserArgs },
              // Sooner than the test, so that it says what it has waited for.
              actionTimeout: 60_000,
            }),
            instances: [{ browser: 'chromium', viewport: { width: 414, height: 896 } }],
          },
        },
      },
    ],
  },
});
