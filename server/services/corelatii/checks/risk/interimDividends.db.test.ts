/*
 * Runs the whole anti-fraud check on imported audit files and looks at what it says of interim
 * dividends. Books are built month by month, imported in turn for one user, and the check then
 * runs on the last of them, so the files before it serve as the firm's other periods.
 */
import { beforeAll, expect, test } from 'vitest';
import { credit, debit, emptyBooks, type AuditFile } from '../../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf } from '../../../../../test/fixtures/checkResults.ts';
import { createUser, importFixture } from '../../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../../config/database.ts';
import { migrate } from '../../../../migrate/index.ts';
import { verifyAlerteAntifrauda } from './antiFraud.ts';

beforeAll(migrate);

const db = getDatabase();

/** March ends with a profit of 50.000 lei. */
const march = () => {
  // The profit lies on 704 and isn't closed to 121, so the rule has to count open income as well.
  const file = emptyBooks({ start_date: '2025-03-01' });
  file.post([debit('5121', 50_000), credit('704', 50_000)]);
  return file;
};
/**
 * Neither 463 nor 456 is a profit account: sharing raises the balance held against the profit and
 * leaves the profit alone.
 */
const share = (file: AuditFile, amount: number, transaction_date: string) =>
  file.post([debit('463', amount), credit('456', amount)], { transaction_date });
/** What the month adds to the profit when it is closed. */
const earn = (file: AuditFile, amount: number) =>
  file.post(
    amount < 0
      ? [debit('628', -amount), credit('401', -amount)]
      : [debit('5121', amount), credit('704', amount)],
  );

async function said(...files: AuditFile[]) {
  const userId = await createUser(db);
  let importId = 0;
  // The id of the last file stays, so the file to be checked has to be passed last.
  for (const file of files) ({ importId } = await importFixture(db, file, { userId }));
  return (await resultsOf({ check: verifyAlerteAntifrauda }, importId))
    .filter(({ cod_regula }) => cod_regula === 'AFR-008')
    .map(asRow);
}

test('AFR-008: dividends come from the profit of the last quarter, whatever the months after it bring', async () => {
  const april = march().following();
  // April's own profit falls to 30,000, yet 50,000 may be shared because March ended with that
  // much.
  earn(april, -20_000);
  share(april, 50_000, '2025-04-20');
  expect(await said(april)).toEqual([]);

  // Decided before, and less profit now.
  const may = april.following();
  earn(may, -20_000);
  expect(await said(may)).toEqual([]);
  // One ban more brings 463 to 50,000.01, above the 50,000 of March.
  share(may, 0.01, '2025-05-05');
  // The end of March shows in its own file, and where April's begins.
  for (const known of [march(), april]) {
    expect(await said(known, may)).toEqual([
      [
        'AFR-008',
        'eroare',
        'Dividende interimare peste profitul existent',
        expect.stringMatching(
          /^La 05\.05\.2025, .* 50\.000,01 RON.* \(31\.03\.2025\) 50\.000,00 RON.*infracțiune/,
        ),
        50_000,
        50_000.01,
      ],
    ]);
  }
  // With May alone the end of March is unknown: the finding becomes a warning and speaks of no
  // crime.
  const [[, status, title, details] = []] = await said(may);
  expect([status, title]).toEqual([
    'avertisment',
    'Dividende interimare: profitul de la sfârșitul trimestrului nu se cunoaște',
  ]);
  expect(details).not.toContain('infracțiune');
});

test('AFR-008: a file of several months knows its own quarters, and a better day counts', async () => {
  const year = emptyBooks({ start_date: '2025-01-01', end_date: '2025-12-31' });
  year.post([debit('5121', 900), credit('704', 900)], { transaction_date: '2025-03-05' });
  year.post([debit('5121', 100), credit('704', 100)], { transaction_date: '2025-04-05' });
  share(year, 900, '2025-04-10');
  share(year, 100, '2025-05-10');
  expect(await said(year)).toEqual([]);
  // March ended with 900, but by June 1,000 is earned. The better day sets the limit, and 1,001
  // passes it.
  share(year, 1, '2025-06-10');
  expect((await said(year)).map(([, status, , , expected, found]) => [status, expected, found])).toEqual([
    ['eroare', 1000, 1001],
  ]);
});
