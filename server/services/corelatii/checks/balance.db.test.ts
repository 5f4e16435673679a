/*
 * Runs the three balance checks on small sets of books kept in the database and compares the rows
 * they report. Each test starts from sound or empty books, plants balances that break or nearly
 * break a rule, and reads the result through rowsOf. The expected rows pin the code, status, texts
 * and figures, so a change of wording in a check shows up here too. The migration has to run
 * first, since the checks read from tables.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks, type AuditFile } from '../../../../test/fixtures/auditFile.ts';
import { rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { migrate } from '../../../migrate/index.ts';
import { verifyAccountNature, verifyBalanceEquation, verifyOpeningClosingBalance } from './balance.ts';

beforeAll(migrate);

describe('BAL-001: opening balance plus turnover gives the closing balance', () => {
  const family = { check: verifyBalanceEquation };

  test('one row lists the accounts that break it', async () => {
    // The books are sound as built, so only the balances changed below can cause a row. 5121 opens
    // with 20,000, gains 2,380 and loses 1,190, which makes 21,190; the planted closing balance is
    // 0.02 more.
    const file = auditFile();
    file.account('5121', { account_description: 'Bancă <cont> & altele', closing_debit_balance: 21_190.02 });
    file.account('4423').closing_credit_balance = 660;
    // Within the tolerance, and outside the balance sheet.
    file.account('1012').closing_credit_balance = 21_190.004;
    // The balances of 8035 differ by 800 without any turnover, and still it must not be counted.
    file.account('8035', { opening_debit_balance: 100, closing_debit_balance: 900 });

    const rows = await rowsOf(family, file);

    // Two accounts fail but there is one row: the last two figures are the expected number of
    // failing accounts, 0, and the number found, 2.
    expect(rows).toEqual([
      ['BAL-001', 'eroare', 'Sold inițial + Rulaj ≠ Sold final (2 conturi)', expect.any(String), 0, 2],
    ]);
    const details = String(rows[0]?.[3]);
    // The planted description holds markup characters, and here they must come out escaped. The
    // difference is computed minus recorded, hence -0,02.
    expect(details).toContain(
      '<tr><td class="mono">5121</td><td>Bancă &lt;cont&gt; &amp; altele</td><td class="num">20.000,00</td>' +
        '<td class="num">2.380,00</td><td class="num">1.190,00</td><td class="num">21.190,00</td>' +
        '<td class="num">21.190,02</td><td class="num diff">-0,02</td></tr>',
    );
    expect(details).toContain('Există 2 conturi cu Sold inițial + Rulaj ≠ Sold final — click pentru detalii');
    expect(details.match(/class="cv-tips"/g)).toHaveLength(1);
  });

  test('sound books give the all-clear row, books without balances none', async () => {
    const title = 'Sold inițial + Rulaj = Sold final (conturile cu sold)';
    expect(await rowsOf(family, auditFile())).toEqual([
      ['BAL-001', 'ok', title, 'Verificat pe 6 conturi cu sold'],
    ]);
    // Empty books give no row, because without balances nothing was verified. BAL-002 differs: it
    // reports all clear even then.
    expect(await rowsOf(family, emptyBooks())).toEqual([]);
  });
});

test('BAL-002: a balance stands on the side of the account', async () => {
  // Four accounts are planted and two reported: 4111, with balances on both sides, and 121, with a
  // debit balance, must give no row.
  const file = emptyBooks();
  file.account('5121', { closing_credit_balance: 5 });
  // An empty description stays empty in the text, as '()', whereas 5121, given none here, is shown
  // with a name.
  file.account('401', { closing_debit_balance: 7, account_description: '' });
  file.account('4111', { closing_credit_balance: 5, closing_debit_balance: 1 });
  file.account('121', { closing_debit_balance: 3 });

  expect(await rowsOf({ check: verifyAccountNature }, file)).toEqual([
    [
      'BAL-002',
      'avertisment',
      'Natură sold incorectă: cont 5121',
      'Cont 5121 (Conturi la bănci în lei) tip Activ are sold creditor',
    ],
    ['BAL-002', 'avertisment', 'Natură sold incorectă: cont 401', 'Cont 401 () tip Pasiv are sold debitor'],
  ]);
  expect(await rowsOf({ check: verifyAccountNature }, emptyBooks())).toEqual([
    [
      'BAL-002',
      'ok',
      'Solduri finale pe partea cerută de tipul contului',
      'Niciun cont de activ nu are soldul final pe credit și niciun cont de pasiv pe debit',
    ],
  ]);
});

test.each<{ name: string; plant: (file: AuditFile) => void; gives: unknown[][] }>([
  {
    name: 'opening balances out of balance',
    // The opening sides differ by 0.50. The posting adds 1 to each side, so the closing totals
    // become 101.50 and 101.00: the difference carries over, and BAL-004 fails without a closing
    // balance being set.
    plant: (file) => {
      file.account('5121').opening_debit_balance = 100.5;
      file.account('1012').opening_credit_balance = 100;
      file.post([debit('5121', 1), credit('1012', 1)]);
    },
    gives: [
      [
        'BAL-003',
        'eroare',
        'Dezechilibru solduri inițiale',
        'Total SI debit: 100,50, Total SI credit: 100,00',
        100.5,
        100,
      ],
      [
        'BAL-004',
        'eroare',
        'Dezechilibru solduri finale',
        'Total SF debit: 101,50, Total SF credit: 101,00',
        101.5,
        101,
      ],
    ],
  },
  {
    name: 'only off-balance accounts are out of balance',
    // Each account would unbalance one of the two checks, 8035 the opening and 901 the closing.
    // Totals of 0 on both sides show that they are left out of the sums, not merely tolerated.
    plant: (file) => {
      file.account('8035').opening_debit_balance = 100;
      file.account('901').closing_debit_balance = 50;
    },
    gives: [
      [
        'BAL-003',
        'ok',
        'Echilibru solduri inițiale (Total SI Debit = Total SI Credit)',
        'Total SI debit: 0,00, Total SI credit: 0,00',
        0,
        0,
      ],
      [
        'BAL-004',
        'ok',
        'Echilibru solduri finale (Total SF Debit = Total SF Credit)',
        'Total SF debit: 0,00, Total SF credit: 0,00',
        0,
        0,
      ],
    ],
  },
])('BAL-003 and BAL-004: $name', async ({ plant, gives }) => {
  // Fresh books for each case keep the balances planted by one from reaching the next.
  const file = emptyBooks();
  plant(file);
  expect(await rowsOf({ check: verifyOpeningClosingBalance }, file)).toEqual(gives);
});
