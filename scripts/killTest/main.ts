import { servePage } from '../bench/pages.ts';
import { DraftsRun } from './drafts.ts';
import { DrawingRun } from './drawing.ts';
import { MortalBrowser } from './mortalBrowser.ts';
import { SavesRun } from './saves.ts';

/*
 * Ends the app at random moments while somebody draws, and looks at what is left: npm run kill-test [MOMENTS]
 * Mostly the tab ends, every tenth time the whole browser. With "saves" as another word, only the saves run, without
 * a drawing page, one after the other; with "drafts", a post is written instead.
 */
const words = process.argv.slice(2);
const moments = Number(words.find((word) => Number(word)) ?? 200);
const runs = {
  drawing: ['drawing.page.tsx', DrawingRun],
  saves: ['saves.page.ts', SavesRun],
  drafts: ['drafts.page.ts', DraftsRun],
} as const;
const [pageName, Run] =
  runs[words.includes('saves') ? 'saves' : words.includes('drafts') ? 'drafts' : 'drawing'];

/** So many browsers work at the same time. */
const lanes = 4;

export interface KillRun {
  /** Of work that was rightly not saved yet, in milliseconds. */
  readonly longestLoss: number;
  /** Works on a canvas until the app ends. Answers what is wrong with what is left. */
  moment(end: 'tab' | 'browser'): Promise<string | undefined>;
}

const served = await servePage(pageName);
const failures: string[] = [];
let [begun, done, longestLoss] = [0, 0, 0];
const lane = async () => {
  const browser = new MortalBrowser();
  try {
    const run: KillRun = new Run(browser, served.url);
    while (begun < moments) {
      begun += 1;
      const name = `moment ${begun}`;
      const failure = await run.moment(begun % 10 === 0 ? 'browser' : 'tab');
      if (failure) failures.push(`${name}: ${failure}`);
      done += 1;
      longestLoss = Math.max(longestLoss, run.longestLoss);
      process.stdout.write(`\r${done} of ${moments}, ${failures.length} failed `);
    }
  } finally {
    await browser.remove();
  }
};
try {
  await Promise.all(Array.from({ length: lanes }, lane));
} finally {
  served.stop();
}
console.log(`\nAt most the last ${(longestLoss / 1000).toFixed(1)} s were lost\n${failures.join('\n')}`);
process.exitCode = failures.length > 0 ? 1 : 0;
