import type { Reporter, TestModule } from 'vitest/node';

/** Ends a test run with the tests that needed a second try, and one plain line of counts, which CI reads. */
export default class CountReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const repeated: string[] = [];
    const count = { passed: 0, failed: 0, skipped: 0, pending: 0 };
    for (const module of modules) {
      for (const test of module.children.allTests()) {
        count[test.result().state] += 1;
        if (test.diagnostic()?.flaky) repeated.push(`${module.relativeModuleId}: ${test.fullName}`);
      }
      // A file that fails before its first test has no failed test of its own.
      if (module.state() === 'failed' && module.errors().length > 0) count.failed += 1;
    }
    if (repeated.length > 0) console.log(['Passed only at the second try:', ...repeated].join('\n  '));
    console.log(`${count.passed} passed, ${count.failed} failed, ${count.skipped + count.pending} skipped`);
  }
}
