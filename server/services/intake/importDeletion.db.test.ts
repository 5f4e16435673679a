/*
 * Deletes imports from a migrated database and counts, table by table, what is left of them and of
 * their neighbours. The counting goes by `importTables`, which the first test holds against the
 * foreign keys that the schema itself declares, so a table forgotten there cannot slip past the
 * other two unseen. All three share one `db`, whose `run` the last test replaces for a while.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { checkImport } from './importChecks.ts';
import { deleteImport, importTables } from './importDeletion.ts';

const db = getDatabase();

beforeAll(migrate);

it('knows every table whose rows go with an import', async () => {
  const referring = await db.all<{ name: string }>(
    db._type === 'mysql'
      ? `SELECT DISTINCT table_name AS name FROM information_schema.key_column_usage
         WHERE table_schema = DATABASE() AND referenced_table_name = 'imports'`
      : `SELECT DISTINCT t.name FROM sqlite_master t, pragma_foreign_key_list(t.name) k
         WHERE t.type = 'table' AND k."table" = 'imports'`,
  );
  // Both sides are sorted because `importTables` stands in the order of deletion. A table that
  // refers to imports but is not listed fails here, and so does a listed one without such a key.
  expect(referring.map(({ name }) => name).sort()).toEqual([...importTables].sort());
});

it('leaves nothing of the import and everything of others, while others are served', async () => {
  const { importId, userId } = await importFixture(db, auditFile());
  const { importId: other } = await importFixture(db, auditFile().next(), { userId });
  const lines: Value[][] = Array.from({ length: 5000 }, (_, i) => [importId, `T${i}`, '401']);
  await db.bulkInsert('transaction_lines', ['import_id', 'transaction_id', 'account_id'], lines);
  const before = await rowsOf(other);

  let isDone = false;
  // Not awaited, so that the loop below can look in between. `finally` ends the loop after a
  // failure too, and the later await then throws it.
  const deletion = deleteImport(importId).finally(() => (isDone = true));
  const seen = new Set<string>();
  while (!isDone) {
    const state = await db.get<{ status: string; total_accounts: number }>(
      'SELECT status, total_accounts FROM imports WHERE id = ?',
      [importId],
    );
    // A set keeps the order of first sight, so its last entry is the newest state seen before the
    // row went.
    if (state) seen.add(`${state.status}, ${state.total_accounts} accounts`);
    await turnOfEventLoop();
  }
  await deletion;

  // What a stop leaves of it must not pass for an import that can be checked again.
  expect([...seen].at(-1)).toBe('error, 0 accounts');
  expect(Object.values(await rowsOf(importId)).every((count) => count === 0)).toBe(true);
  expect(await db.get('SELECT id FROM imports WHERE id = ?', [importId])).toBeNull();
  expect(await rowsOf(other)).toEqual(before);
  // Two payment lines show that the equal counts were not just zeros.
  expect(before).toMatchObject({ rulaje: expect.any(Number), payment_lines: 2 });
});

it('waits for the verification that is going on', async () => {
  const { importId } = await importFixture(db, auditFile());
  const verification = checkImport(importId);
  let found: unknown;
  // Taken before the spy is set; read inside the mock, it would be the mock calling itself.
  const { run } = db;
  vi.spyOn(db, 'run').mockImplementation(async (sql, parameters) => {
    // The first thing that the deletion writes.
    if (sql.startsWith("UPDATE imports SET status = 'error'")) {
      // Read just before the mark is written: had the deletion not waited its turn, the status
      // would not be "verified" yet.
      found = await db.get('SELECT status FROM imports WHERE id = ?', [importId]);
    }
    return run(sql, parameters);
  });
  const deletion = deleteImport(importId);
  await verification;
  await deletion;
  vi.restoreAllMocks();
  expect(found).toEqual({ status: 'verified' });
  expect(Object.values(await rowsOf(importId)).every((count) => count === 0)).toBe(true);
});

async function rowsOf(importId: number): Promise<Record<string, number>> {
  const counts: Record<string, number> = {};
  for (const table of importTables) {
    const row = await db.get<{ n: number }>(`SELECT COUNT(*) AS n FROM ${table} WHERE import_id = ?`, [
      importId,
    ]);
    counts[table] = row?.n ?? 0;
  }
  return counts;
}
