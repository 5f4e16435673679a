/*
 * Checks that findings which depend on earlier months follow when such a month is uploaded,
 * corrected or deleted. The first two tests give a user a later month, change what lies before it
 * and read the later month's rows in verificari again. The last replaces the checks in lookingBack
 * to see how many run at once, and puts the real ones back at its end.
 */
import { setTimeout } from 'node:timers/promises';
import { beforeAll, expect, test, vi } from 'vitest';
import { auditFile, credit, debit, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { lookingBack } from '../corelatii/index.ts';
import { checkImport } from './importChecks.ts';
import { deleteOnRequest } from './importDeletion.ts';
import { importUploaded } from './startedImports.ts';
import { createImport } from './uploadPipeline.ts';

const db = getDatabase();
beforeAll(migrate);

/**
 * importFixture serves here for the file it leaves on disk; its own import goes to a fresh user
 * and so does not count among the months of userId. The upload proper then runs from that path.
 */
async function upload(userId: number, file: AuditFile): Promise<number> {
  const { filePath } = await importFixture(db, file, { userId: await createUser(db) });
  const job = await createImport(userId, 'd406.xml', filePath);
  return (await importUploaded(job, { withEInvoices: false })).import.id;
}

test('the opening balances of a month are compared again when the month before comes, is corrected or goes', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const userId = await createUser(db);
  const march = () => auditFile();
  const { importId: april } = await importFixture(db, march().next(), { userId });
  await checkImport(april);
  // Also holds the error count kept with the import against the rows marked 'eroare', for replaced
  // findings must change both.
  const said = async () => {
    const rows = await db.all<{ cod_regula: string; status: string }>(
      `SELECT cod_regula, status FROM verificari WHERE import_id = ? AND categorie = 'Continuitate solduri'
       ORDER BY id`,
      [april],
    );
    const file = await db.get<{ errors: number; found: number }>(
      `SELECT errors_count AS errors, (SELECT COUNT(*) FROM verificari WHERE import_id = imports.id
         AND status = 'eroare') AS found FROM imports WHERE id = ?`,
      [april],
    );
    expect(file?.errors).toBe(file?.found);
    return rows.map(({ cod_regula, status }) => `${cod_regula} ${status}`);
  };
  const sent = (file: AuditFile) => upload(userId, file);
  expect(await said()).toEqual(['CSI-000 info']);

  const wrong = march();
  // Account 5121 now closes March with 7, which April's opening balance does not match.
  wrong.account('5121').closing_debit_balance = 7;
  await sent(wrong);
  expect(await said()).toEqual(['CSI-001 eroare', 'CSI-002 ok', 'CSI-003 ok']);

  const corrected = await sent(march());
  expect(await said()).toEqual(['CSI-001 ok', 'CSI-002 ok', 'CSI-003 ok']);

  // With the corrected March gone the answer is CSI-000 again, not the error of the wrong one:
  // that upload no longer counts as the month before.
  await deleteOnRequest(corrected);
  expect(await said()).toEqual(['CSI-000 info']);
});

test('limits of the year and dividends during it are judged again when an earlier month comes or goes', async () => {
  const userId = await createUser(db);
  const january = auditFile({ start_date: '2025-01-01', end_date: '2025-01-31' });
  // This income of 42,000 stands against 180 + 30,000 + 100 = 30,280 of costs posted in March;
  // March alone has the costs without it.
  january.post([debit('5121', 42_000), credit('704', 42_000)]);
  const march = january.next().next();
  march.post([debit('6231', 180), credit('5311', 180)]);
  march.post([debit('628', 30_000), credit('401', 30_000)]);
  march.post([debit('6582', 100), credit('5311', 100)]);
  march.post([debit('457', 50), credit('5311', 50)]);
  march.post([debit('463', 90_000), credit('456', 90_000)]);
  const importId = await upload(userId, march);
  const said = async () => {
    const rows = await db.all<{ cod_regula: string; status: string }>(
      `SELECT cod_regula, status FROM verificari WHERE import_id = ?
         AND cod_regula IN ('CDL-001', 'CDL-002', 'AFR-008', 'AFR-013', 'AFR-014') ORDER BY cod_regula`,
      [importId],
    );
    return rows.map(({ cod_regula, status }) => `${cod_regula} ${status}`);
  };
  const alone = [
    'AFR-008 avertisment',
    'AFR-013 avertisment',
    'AFR-014 eroare',
    'CDL-001 avertisment',
    'CDL-002 avertisment',
  ];
  expect(await said()).toEqual(alone);
  const first = await upload(userId, january);
  await upload(userId, january.next());
  expect(await said()).toEqual(['AFR-008 eroare', 'AFR-014 eroare', 'CDL-001 ok', 'CDL-002 info']);
  // February stays, and still March is judged as if it stood alone.
  await deleteOnRequest(first);
  expect(await said()).toEqual(alone);
});

test('the later months are judged two at a time', async () => {
  const userId = await createUser(db);
  const january = auditFile({ start_date: '2025-01-01', end_date: '2025-01-31' });
  let month = january;
  // month moves on inside the call, so February, March and April are stored one after another.
  for (let count = 0; count < 3; count += 1) await importFixture(db, (month = month.next()), { userId });
  let [running, most, judged] = [0, 0, 0];
  for (const one of lookingBack) {
    vi.spyOn(one, 'check').mockImplementation(async () => {
      running += 1;
      // The pause of 20 ms lets checks overlap, and most can only rise: three at once would leave
      // it at 3 for good, and the poll below could not succeed.
      most = Math.max(most, running);
      await setTimeout(20);
      running -= 1;
      judged += 1;
    });
  }
  await upload(userId, january);
  await expect.poll(() => [most, judged]).toEqual([2, 10]);
  vi.restoreAllMocks();
});
