import { servePage } from '../bench/pages.ts';
import { DraftsRun } from './drafts.ts';
import { DrawingRun } from './drawing.ts';
import { KillableBrowser } from './killableBrowser.ts';
import { SavesRun } from './saves.ts';

/*
 * Kills the app at random moments while it draws, then looks for lost or damaged pictures:
 *
 *   npm run kill-test [COUNT] [saves|drafts]
 *
 * Every tenth time it kills the whole browser, otherwise the tab. "saves" saves canvases without a drawing page;
 * "drafts" edits a post.
 */
const words = process.argv.slice(2);
const count = Number(words.find((word) => Number(word)) ?? 200);
const runs = {
  drawing: ['drawing.page.tsx', DrawingRun],
  saves: ['saves.page.ts', SavesRun],
  drafts: ['drafts.page.ts', DraftsRun],
} as const;
const [pageName, Run] =
  runs[words.includes('saves') ? 'saves' : words.includes('drafts') ? 'drafts' : 'drawing'];

const browsersAtOnce = 4;

const served = await servePage(pageName);
const failures: string[] = [];
let [started, done, longestLossMs] = [0, 0, 0];
const runInBrowser = async () => {
  const browser = new KillableBrowser();
  try {
    const run = new Run(browser, served.url);
    while (started < count) {
      started += 1;
      const name = `run ${started}`;
      const failure = await run.run(started % 10 === 0 ? 'browser' : 'tab');
      if (failure) failures.push(`${name}: ${failure}`);
      done += 1;
      longestLossMs = Math.max(longestLossMs, run.longestLossMs);
      process.stdout.write(`\r${done} of ${count}, ${failures.length} failed `);
    }
  } finally {
    await browser.remove();
  }
};
try {
  await Promise.all(Array.from({ length: browsersAtOnce }, runInBrowser));
} finally {
  served.stop();
}
console.log(`\nAt most the last ${(longestLossMs / 1000).toFixed(1)} s were lost\n${failures.join('\n')}`);
process.exitCode = failures.length > 0 ? 1 : 0;
