import type { Reporter, TestModule } from 'vitest/node';

/** Ends a run with one line of counts. On the build machine a skipped test is a failure, and is named. */
export default class ClosingLine implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], unhandledErrors: readonly unknown[]): void {
    const isBuild = process.env.CI === 'true';
    const counts = { passed: 0, failed: unhandledErrors.length, skipped: 0 };
    for (const module of modules) {
      for (const test of module.children.allTests()) {
        const { state } = test.result();
        counts[state === 'pending' ? 'skipped' : state] += 1;
        if (isBuild && state === 'skipped') console.log(`\nSkipped, which fails the build: ${test.fullName}`);
      }
      // A file that could not be read, or whose preparation failed, has no failed test to show for it.
      const isSilent = module.state() === 'failed' && module.children.allTests('failed').next().done;
      if (isSilent) counts.failed += 1;
    }
    console.log(`\n${counts.passed} passed, ${counts.failed} failed, ${counts.skipped} skipped`);
    if (isBuild && counts.skipped > 0) process.exitCode = 1;
  }
}
