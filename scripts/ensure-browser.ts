import { execFileSync, spawnSync } from 'node:child_process';
import { findBrowser } from './browser.ts';

/* Installs the browser that the tests run in or, with the word "others", those of the main road. */

const isForOthers = process.argv.includes('others');
const packages = isForOthers
  ? ['firefox-esr', 'webkit2gtk-driver', 'gjs', 'gir1.2-webkit2-4.1', 'xvfb', 'fonts-noto-cjk']
  : ['chromium', 'fonts-noto-cjk'];
const isThere = isForOthers
  ? spawnSync('dpkg', ['--status', ...packages]).status === 0
  : findBrowser() !== undefined;

if (!isThere) {
  const list = packages.join(' ');
  const canInstall = process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0;
  if (!canInstall) {
    console.error(
      `Browsers or a Chinese font are missing. Install them (Debian: apt-get install ${list})` +
        (isForOthers ? '.' : ', or name the browser in the setting CHROMIUM.'),
    );
    process.exit(1);
  }
  console.log(`Installing ${list} …`);
  const options = { stdio: ['ignore', 'ignore', 'inherit'] as ('ignore' | 'inherit')[] };
  execFileSync('apt-get', ['update'], options);
  execFileSync('apt-get', ['install', '-y', '--no-install-recommends', ...packages], options);
}
