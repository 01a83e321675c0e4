import { execFileSync, spawnSync } from 'node:child_process';
import { findBrowser } from './browser.ts';

/* Installs Chromium for the tests or, with the argument "others", Firefox and WebKit for `npm run main-road`. */

const wantsOthers = process.argv.includes('others');
const packages = wantsOthers
  ? ['firefox-esr', 'webkit2gtk-driver', 'gjs', 'gir1.2-webkit2-4.1', 'xvfb', 'fonts-noto-cjk']
  : ['chromium', 'fonts-noto-cjk'];
const isInstalled = wantsOthers
  ? spawnSync('dpkg', ['--status', ...packages]).status === 0
  : findBrowser() !== undefined;

if (!isInstalled) {
  const list = packages.join(' ');
  const canInstall = process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0;
  if (!canInstall) {
    console.error(
      `Browsers or a Chinese font are missing. Install them (Debian: apt-get install ${list})` +
        (wantsOthers ? '.' : ', or name the browser in the setting CHROMIUM.'),
    );
    process.exit(1);
  }
  console.log(`Installing ${list} …`);
  const options = { stdio: ['ignore', 'ignore', 'inherit'] as ('ignore' | 'inherit')[] };
  execFileSync('apt-get', ['update'], options);
  execFileSync('apt-get', ['install', '-y', '--no-install-recommends', ...packages], options);
}
