import { styleText } from 'node:util';
import type { Reporter, TestModule } from 'vitest/node';

/** Lists the flaky tests at the end of a run, then prints the counts in the format that CI reads. */
export default class CountReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const flaky: string[] = [];
    const count = { passed: 0, failed: 0, skipped: 0, pending: 0 };
    for (const module of modules) {
      for (const test of module.children.allTests()) {
        const { state, errors } = test.result();
        count[state] += 1;
        if (test.diagnostic()?.flaky) {
          flaky.push(`${module.relativeModuleId}: ${test.fullName}\n    ${errors?.[0]?.message}`);
        }
      }
      // A file can fail before its first test, when its imports fail.
      if (module.state() === 'failed' && module.errors().length > 0) count.failed += 1;
    }
    if (flaky.length > 0) {
      const title = `FLAKY: ${flaky.length} failed first and passed on the second try. Each hides a race, here or in the app:`;
      console.log(styleText('red', [title, ...flaky].join('\n  ')));
    }
    console.log(`${count.passed} passed, ${count.failed} failed, ${count.skipped + count.pending} skipped`);
  }
}
