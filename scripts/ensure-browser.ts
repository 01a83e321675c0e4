import { execFileSync, spawnSync } from 'node:child_process';
import { findBrowser } from './browser.ts';

if (!findBrowser()) {
  const canInstall = process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0;
  if (!canInstall) {
    console.error(
      'The tests need Chromium and a Chinese font. Install them (Debian: apt-get install chromium fonts-noto-cjk), ' +
        'or name the browser in the setting CHROMIUM.',
    );
    process.exit(1);
  }
  console.log('Installing Chromium and a Chinese font for the tests …');
  const options = { stdio: ['ignore', 'ignore', 'inherit'] as ('ignore' | 'inherit')[] };
  execFileSync('apt-get', ['update'], options);
  execFileSync(
    'apt-get',
    ['install', '-y', '--no-install-recommends', 'chromium', 'fonts-noto-cjk'],
    options,
  );
}
