/*
 * Runs the migration in processes of its own on SQLite, once with a usable database path and once
 * with an impossible one, and checks output and exit code.
 */
import { spawnSync } from 'node:child_process';
import { symlinkSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, it } from 'vitest';
import { testFolder } from '../../test/setup/environment.ts';

it('runs by itself, also through a link or by its folder, and says with its exit code whether it succeeded', () => {
  const link = join(testFolder, 'migrate.ts');
  symlinkSync(resolve('server/migrate/index.ts'), link);
  // Waits for the child to end; the overridden variables keep it off the database of the test
  // process.
  const migrateAlone = (program: string, database: string) =>
    spawnSync(process.execPath, ['--import', 'tsx', program], {
      encoding: 'utf8',
      env: { ...process.env, DB_TYPE: 'sqlite', DB_PATH: database },
    });

  const done = migrateAlone(link, join(testFolder, 'alone.db'));
  // Both lines in one text also prove their order.
  expect(done.stdout).toContain('[Migrate] Migrarea s-a finalizat cu succes\n[DB] Conexiune închisă');
  expect(done.status).toBe(0);

  // A folder is no database file.
  const failed = migrateAlone('server/migrate', testFolder);
  expect(failed.stderr).toContain('[Migrate Error]');
  expect(failed.status).toBe(1);
});
