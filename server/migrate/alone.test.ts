import { spawnSync } from 'node:child_process';
import { symlinkSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, it } from 'vitest';
import { testFolder } from '../../test/setup/environment.ts';

it('runs by itself, also through a link, and says with its exit code whether it succeeded', () => {
  const program = join(testFolder, 'migrate.ts');
  symlinkSync(resolve('server/migrate/index.ts'), program);
  const migrateAlone = (database: string) =>
    spawnSync(process.execPath, ['--import', 'tsx', program], {
      encoding: 'utf8',
      env: { ...process.env, DB_TYPE: 'sqlite', DB_PATH: database },
    });

  const done = migrateAlone(join(testFolder, 'alone.db'));
  expect(done.stdout).toContain('[Migrate] Migrarea s-a finalizat cu succes\n[DB] Conexiune închisă');
  expect(done.status).toBe(0);

  // A folder is no database file.
  const failed = migrateAlone(testFolder);
  expect(failed.stderr).toContain('[Migrate Error]');
  expect(failed.status).toBe(1);
});
