import { writeFileSync } from 'node:fs';
import { relative } from 'node:path';
import type { Reporter, TestModule } from 'vitest/node';

/** Writes the files in which something failed where `scripts/test.mjs` looks for them, to run them once more. */
export default class FailedFiles implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], unhandledErrors: readonly unknown[]): void {
    const list = process.env.FAILED_FILES;
    if (!list) return;
    const failed = modules.filter((module) => module.state() === 'failed').map(({ moduleId }) => moduleId);
    // Of work that failed when its test was over, the runner knows the file alone.
    const late = unhandledErrors.map((error) => (error as { VITEST_TEST_PATH?: string }).VITEST_TEST_PATH);
    const files = [...new Set([...failed, ...late])].map((file) => file && relative(process.cwd(), file));
    writeFileSync(list, JSON.stringify(files.includes(undefined) ? [] : files));
  }
}
