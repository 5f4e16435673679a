/*
 * Runs the continuity check against a real database: closing balances of one month must be the
 * opening balances of the next. The tests build audit files in memory, change a few balances,
 * import them and compare the rows that the check returns for one import. Most go through
 * rowsOfLast, which imports under a new user; the test of how the previous import is chosen
 * arranges users, dates and states itself and calls rowsOf. Imports stay in the shared database
 * between tests, so separate users keep them apart.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, emptyBooks, type AuditFile } from '../../../../test/fixtures/auditFile.ts';
import { asRow, resultsOf } from '../../../../test/fixtures/checkResults.ts';
import { createUser, importFixture } from '../../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { verifyContinuitateSolduri } from './continuity.ts';

// The tables must exist before the first user or file is stored.
beforeAll(migrate);

const db = getDatabase();

/** The rows of the last of a user's files, imported one after another. */
async function rowsOfLast(...files: AuditFile[]) {
  // A new user for each call hides the files of earlier calls, which lets a test import the same
  // file again as if nothing came before it.
  const userId = await createUser(db);
  const ids = [];
  // One at a time and in the given order, because the id of the last file is the one to be
  // checked.
  for (const file of files) ids.push((await importFixture(db, file, { userId })).importId);
  return rowsOf(ids.at(-1) ?? 0);
}

async function rowsOf(importId: number) {
  return (await resultsOf({ check: verifyContinuitateSolduri }, importId)).map(asRow);
}

/**
 * Expected rows when everything matches. A count left out of the array drops its row, whereas 0
 * keeps it: [2, 1] expects accounts and suppliers but no customers, [0] expects accounts alone.
 */
const allClear = (closed: string, opened: string, [accounts, suppliers, customers]: number[]) =>
  [
    ['CSI-001', 'Conturile GLA din ambele fișiere', accounts, 'conturi din planul de conturi'],
    ['CSI-002', 'Furnizorii din ambele fișiere', suppliers, suppliers === 1 ? 'furnizor' : 'furnizori'],
    ['CSI-003', 'Clienții din ambele fișiere', customers, 'clienți'],
  ]
    .filter(([, , count]) => count !== undefined)
    .map(([code, everyone, count, compared]) => [
      code,
      'ok',
      `${everyone} (${count}) au SF(${closed}) = SI(${opened})`,
      `Verificarea continuității soldurilor pentru ${count} ${compared} — corect.`,
      0,
      0,
    ]);

// At the turn of the year the result moves into 117: 1000 of profit on 121, less 300 distributed
// on 129, plus the 200 already on 117 makes 900. Opening with 900 is accepted although the
// accounts differ one by one; 850 loses 50 and must be reported.
test.each([
  { opens: 'with the result carried over', with1171: 900, finds: [] },
  { opens: 'with a part of it lost', with1171: 850, finds: ['2 conturi cu SF(12/2024) ≠ SI(1/2025)'] },
])('a year that opens $opens', async ({ with1171, finds }) => {
  const december = emptyBooks({ start_date: '2024-12-01', end_date: '2024-12-31' });
  const january = emptyBooks({ start_date: '2025-01-01', end_date: '2025-01-31' });
  december.account('121', { closing_credit_balance: 1000 });
  december.account('129', { closing_debit_balance: 300 });
  december.account('117', { closing_credit_balance: 200 });
  january.account('121');
  january.account('117', { opening_credit_balance: with1171 });
  const rows = await rowsOfLast(december, january);
  // Only titles of error rows are compared, so an empty list means that no rule failed, whatever
  // else was returned.
  expect(rows.filter(([, status]) => status === 'eroare').map(([, , title]) => title)).toEqual(finds);
});

describe('the month before', () => {
  // The single row expected when no earlier import qualifies. The month is written without a
  // leading zero, as in 3/2025.
  const none = (cui: string, month: string) => [
    [
      'CSI-000',
      'info',
      'Nu există import anterior pentru luna precedentă',
      `Nu s-a găsit un import anterior pentru CUI ${cui} cu perioada terminând în luna ${month}. ` +
        'Importați SAF-T luna anterioară pentru a activa verificarea continuității.',
    ],
  ];

  test('is looked for by the start of the period', async () => {
    const december = auditFile({ start_date: '2024-12-01', end_date: '2024-12-31' });
    const january = december.next();
    expect(await rowsOfLast(december, january)).toEqual(allClear('12/2024', '1/2025', [11, 2, 2]));
    // The same January file, now alone under a new user: the December import of the call above
    // must not be found.
    expect(await rowsOfLast(january)).toEqual(none(january.header.cui, '12/2024'));
    // The quarter ends in June, yet the month wanted is March, the one before its start. With no
    // partners in either file only the row of accounts remains, with a count of 0.
    const quarter = emptyBooks({ start_date: '2025-04-01', end_date: '2025-06-30' });
    expect(await rowsOfLast(emptyBooks(), quarter)).toEqual(allClear('3/2025', '4/2025', [0]));
  });

  test('is the latest import of the same company, user and month that is complete', async () => {
    const april = emptyBooks({ start_date: '2025-04-01', end_date: '2025-04-30' });
    const { cui } = april.header;
    // April goes in first and its user is kept, so that each March file below can share or miss
    // that user on purpose.
    const { importId, userId } = await importFixture(db, april);
    const march = (name: string, changes: Parameters<typeof emptyBooks>[0] = {}) => {
      const file = emptyBooks(changes);
      file.supplier(name, { opening_credit_balance: 5 });
      return file;
    };
    // Each of the next four imports fails on one point: another user, another company code, a
    // header comment of C, or a status that is still processing. None may be taken for the month
    // before, so April still gets the row of a missing import.
    await importFixture(db, march('Alt utilizator'));
    await importFixture(db, march('Alt cod', { cui: `${cui}0` }), { userId });
    await importFixture(db, march('Stocuri', { header_comment: 'C' }), { userId });
    const unfinished = await importFixture(db, march('Neterminat'), { userId });
    await db.run("UPDATE imports SET status = 'processing' WHERE id = ?", [unfinished.importId]);
    expect(await rowsOf(importId)).toEqual(none(cui, '3/2025'));

    // Starts in January but still ends in March, so it qualifies by its end just as a single month
    // does.
    const quarter = await importFixture(db, march('Trimestru', { start_date: '2025-01-01' }), { userId });
    const month = await importFixture(db, march('Lună', { cui: `RO${cui}` }), { userId });
    // The dates are set by hand against the order of import: the quarter was stored first but is
    // given the later date.
    await db.run("UPDATE imports SET data_import = '2025-04-02T08:00:00.000Z' WHERE id = ?", [
      quarter.importId,
    ]);
    await db.run("UPDATE imports SET data_import = '2025-04-01T08:00:00.000Z' WHERE id = ?", [
      month.importId,
    ]);
    expect((await rowsOf(importId)).map(([, , title]) => title)).toEqual([
      'Conturile GLA din ambele fișiere (0) au SF(3/2025) = SI(4/2025)',
      'Furnizorii din ambele fișiere (0) au SF(3/2025) = SI(4/2025)',
    ]);
  });

  test('cannot be told without a company code or a period', async () => {
    // Without a company code no earlier import can be matched, so one informative row is expected
    // instead of an error.
    expect(await rowsOfLast(emptyBooks({ cui: '' }))).toEqual([
      [
        'CSI-000',
        'info',
        'Nu se poate verifica — lipsă date perioadă/CUI',
        'Importul curent nu are CUI sau perioadă completă. Verificarea continuității necesită importuri consecutive.',
      ],
    ]);
  });
});

test('what opens otherwise than it closed is listed', async () => {
  const march = auditFile();
  const april = march.next();
  // Two accounts are changed but only one may be reported: 0.02 counts as a difference, 0.01 is
  // still tolerated.
  april.account('5121').opening_debit_balance += 0.02;
  april.account('1012').opening_credit_balance += 0.01;
  april.supplier('Papetărie SRL').opening_credit_balance = 1000;
  // The balance moves from debit to credit, so both sides of this customer change.
  april.customer('Atelier Nord SRL').opening_debit_balance = 0;
  april.customer('Atelier Nord SRL').opening_credit_balance = 7;
  // Angle brackets in a name must arrive escaped in the HTML details, which the last expectation
  // looks for.
  march.customer('Atelier Nord SRL').name = 'Atelier <Nord>';

  const rows = await rowsOfLast(march, april);

  const error = (code: string, many: string) => [
    code,
    'eroare',
    `1 ${many} cu SF(3/2025) ≠ SI(4/2025)`,
    expect.stringContaining(`Există 1 ${many} cu diferențe SF(3/2025) → SI(4/2025) — click pentru detalii`),
    0,
    1,
  ];
  expect(rows).toEqual([error('CSI-001', 'cont'), error('CSI-002', 'furnizor'), error('CSI-003', 'client')]);
  const [accounts, suppliers, customers] = rows.map(([, , , details]) => String(details));
  // The difference is closing minus opening: 21.190,00 - 21.190,02 = -0,02 on the debit side, with
  // nothing on credit.
  expect(accounts).toContain(
    '<td class="mono">5121</td><td>Conturi la bănci în lei</td>' +
      '<td class="num">21.190,00 D<br>0,00 C</td><td class="num">21.190,02 D<br>0,00 C</td>' +
      '<td class="num diff">-0,02 D<br>0,00 C</td>',
  );
  expect(suppliers).toContain(
    `<td class="mono">${april.supplier('Papetărie SRL').supplier_id}</td><td>Papetărie SRL (cont 401)</td>`,
  );
  expect(customers).toContain('<td>Atelier &lt;Nord&gt; (cont 4111)</td>');
});

test('accounts and partners come and go, and records of one partner count together', async () => {
  const march = emptyBooks();
  // 5311 exists only in March and 5124 only in April, both with 50. Neither is compared nor
  // reported; the two accounts counted at the end are 5121 and 401.
  march.account('5311', { closing_debit_balance: 50 });
  march.account('5121', { closing_debit_balance: 0 });
  // Stands on 401 in March and on 408 in April, and is not among the suppliers found in both
  // files.
  march.supplier('Mutat SRL', { account_id: '401', closing_credit_balance: 30 });
  const twice = march.supplier('Dublu SRL', { account_id: '401', closing_credit_balance: 30 });
  // A second record with the same supplier id: 30 + 12 = 42 in March. April has the amounts the
  // other way round, 12 + 30, so comparing record by record would show differences that the sum
  // doesn't have.
  march.suppliers.push({ ...twice, name: 'Dublu (lucrări)', closing_credit_balance: 12 });

  const april = emptyBooks({ start_date: '2025-04-01', end_date: '2025-04-30' });
  april.account('5124', { opening_debit_balance: 50 });
  april.account('5121');
  april.account('401', { opening_credit_balance: 72 });
  march.account('401', { closing_credit_balance: 72 });
  april.supplier('Mutat SRL', { account_id: '408', opening_credit_balance: 30 });
  const again = april.supplier('Dublu SRL', { opening_credit_balance: 12 });
  // The id must be that of March, as it is what makes the records of both files one partner.
  again.supplier_id = twice.supplier_id;
  april.suppliers.push({ ...again, opening_credit_balance: 30 });

  expect(await rowsOfLast(march, april)).toEqual(allClear('3/2025', '4/2025', [2, 1]));
});
