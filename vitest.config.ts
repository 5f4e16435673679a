import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

const testsOf = (kind: string) => `{server,bench}/**/*.${kind}.test.ts`;

/** These take longest, and would start last: where no earlier run is known, large files come first. */
const slowest =
  /(oddValues|killedServer|import-onrc|onrcEvents|signIn|server\/index|jobs\/index)\.(db\.)?test\.ts$/;

class SlowestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isSlow = ({ moduleId }: TestSpecification) => slowest.test(moduleId);
    return (await super.sort(files)).sort((a, b) => Number(isSlow(b)) - Number(isSlow(a)));
  }
}

/**
 * `*.db.test.ts` runs on both back ends, `*.sqlite.test.ts` and `*.mariadb.test.ts` on theirs alone,
 * `*.e2e.ts` in the browser, every other test once.
 */
export default defineConfig({
  plugins: [vue()],
  test: {
    reporters: ['default', './test/setup/closingLine.ts', './test/setup/failedFiles.ts'],
    silent: 'passed-only',
    // Long enough for the slowest machine: whoever waits for what never comes hears of it all the same.
    testTimeout: 90_000,
    hookTimeout: 120_000,
    sequence: { sequencer: SlowestFirst },
    // What is awaited comes at once, except on a machine that is busy with the other tests.
    expect: { poll: { timeout: 40_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{server,contract,client/src,bench,test,scripts}/**/*.test.ts'],
          exclude: [testsOf('{db,sqlite,mariadb}')],
          setupFiles: ['test/setup/environment.ts'],
        },
      },
      {
        extends: true,
        test: {
          name: 'sqlite',
          include: [testsOf('{db,sqlite}')],
          setupFiles: ['test/setup/environment.ts', 'test/setup/sqlite.ts'],
        },
      },
      {
        extends: true,
        test: {
          name: 'mariadb',
          include: [testsOf('{db,mariadb}')],
          globalSetup: ['test/setup/mariadbServer.ts'],
          setupFiles: ['test/setup/environment.ts', 'test/setup/mariadb.ts'],
        },
      },
      {
        extends: true,
        test: {
          name: 'browser',
          include: ['test/e2e/**/*.e2e.ts'],
          globalSetup: ['test/setup/clientBuild.ts'],
          setupFiles: ['test/setup/environment.ts'],
          testTimeout: 240_000,
          hookTimeout: 240_000,
          // After the others: a browser wants the machine for itself.
          sequence: { groupOrder: 1 },
          maxWorkers: 2,
        },
      },
    ],
  },
});
