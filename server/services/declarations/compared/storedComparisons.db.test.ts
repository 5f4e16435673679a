/*
 * Stores comparisons in a real database, ages them by SQL and expects `renewComparisons` to
 * restore them from what each row keeps. Setting `compared_by` to 0 is what ages a row, since
 * renewal picks those whose value differs from the current rules.
 */
import { beforeAll, expect, test } from 'vitest';
import { auditFile } from '../../../../test/fixtures/auditFile.ts';
import { d300, d394 } from '../../../../test/fixtures/declarations.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { compareDeclarationWithSaft } from './declarationComparison.ts';
import { comparisonsOf, findComparison, renewComparisons, storeComparison } from './storedComparisons.ts';

beforeAll(migrate);

test('a return that was compared by earlier rules is compared again at the next start', async () => {
  const db = getDatabase();
  const file = auditFile({ start_date: '2025-10-01' });
  // The usual sales have 19 %, which October's return shows in the row of the earlier rate.
  const rows = { R9_1: 0, R9_2: 0, R69_1: 5000, R69_2: 950 };
  const { importId, userId } = await importFixture(db, file);
  const result = await compareDeclarationWithSaft(d300({ luna: 10, root: rows }), importId);
  expect(result.summary).toMatchObject({ total: 4, ok: 4 });
  const compared = { userId, importId, type: 'D300', filename: 'd300.xml' };
  const id = await storeComparison(compared, result);

  const { d300_data, comparatii } = result;
  // A string pattern replaces just the first match, so a single key is renamed.
  const older = JSON.stringify(d300_data).replace('"9.1":', '"69":');
  const wrong = comparatii.map((check) => ({
    ...check,
    valoare_declaratie: 0,
    diferenta: -950,
    status: 'eroare',
  }));
  await db.run(
    `UPDATE declaration_comparisons SET declaration_data = ?, results = ?, error_count = 4, compared_by = 0
     WHERE id = ?`,
    [older, JSON.stringify(wrong), id],
  );
  // The 4 is counted from the checks in `results`, not read from the `error_count` column.
  expect(await comparisonsOf(importId)).toMatchObject([{ id, error_count: 4 }]);
  // A renewal that fails is logged, not thrown, so only the expectations after it can tell.
  await renewComparisons();
  expect(await comparisonsOf(importId)).toMatchObject([{ id, error_count: 0, ok_count: 4 }]);
  // Renewal also recounts the import's errors: 0, not null, because a comparison has succeeded.
  expect(await db.get('SELECT comparison_errors AS errors FROM imports WHERE id = ?', [importId])).toEqual({
    errors: 0,
  });
});

test('a corrected declaration stays the compared one, whatever was uploaded before it', async () => {
  const db = getDatabase();
  const { importId, userId } = await importFixture(db, auditFile());
  const xml = d394({ operations: [{ baza: 5000, tva: 950 }] });
  const result = await compareDeclarationWithSaft(xml, importId);
  const { cui = '' } = result.d394_data ?? {};
  // Same company, month and type as the compared D394, but with sums of 10 and 2 instead of 5000
  // and 950.
  const { lastInsertRowid: older } = await db.run(
    `INSERT INTO d394_imports (filename, data_import, status, user_id, tip_declaratie, cui, luna, an)
     VALUES ('d394.xml', '2025-04-20', 'imported', ?, 'D394', ?, 3, 2025)`,
    [userId, cui],
  );
  await db.run("INSERT INTO d394_operatiuni (import_id, tip, cota, baza, tva) VALUES (?, 'L', 19, 10, 2)", [
    older,
  ]);
  const id = await storeComparison({ userId, importId, type: 'D394', filename: 'd394.xml' }, result);
  // Empty results hold no failure text, so the row still counts as succeeded and is renewed. They
  // would also match the sums of any upload, so only the operations kept by `storeComparison`,
  // which are looked up first, keep the older upload out.
  await db.run("UPDATE declaration_comparisons SET compared_by = 0, results = '[]' WHERE id = ?", [id]);
  await renewComparisons();
  const row = await findComparison(id, userId);
  expect(JSON.parse(row?.results ?? '')).toEqual(result.comparatii);
});
