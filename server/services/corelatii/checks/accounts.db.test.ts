/*
 * Tests the account checks on small made-up books: each case builds a file, runs one check and
 * compares the complete rows, so an extra finding fails as surely as a missing one. Most cases go
 * through `rowsOf`. The case on tax types imports its file itself because it also adds the advice
 * to the results. The last one replaces the books with 20,000 faulty accounts to see that a check
 * gives way to other work.
 */
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { auditFile, credit, debit, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { resultsOf, rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { turnsDuring } from '../../../../test/setup/turns.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { startRun } from '../run.ts';
import { enrichResultsWithTips } from '../suggestions.ts';
import {
  verifyBalanceByAccountType,
  verifyConturiNeInchise,
  verifySolduriNegative,
  verifyTotalRulaje,
} from './accounts.ts';
import { verifyAccountNature } from './balance.ts';

// The schema has to be in place before any case imports a file.
beforeAll(migrate);

describe('BAL-005: the closing balance follows on the side of the account type', () => {
  const family = { check: verifyBalanceByAccountType };
  // Builds the expected row; the last two values are the computed and the stated balance, in that
  // order.
  const wrong = (kind: string, account: string, details: string, computed: number, stated: number) => [
    'BAL-005',
    'eroare',
    `Sold final eronat cont ${kind} ${account}`,
    details,
    computed,
    stated,
  ];

  test('each type is tested from its own side', async () => {
    // Account 371 closes 0.02 short of its computed 120, and 419 had no turnover yet rose from 10
    // to 15.
    const file = emptyBooks();
    file.account('371', { opening_debit_balance: 100, closing_debit_balance: 119.98 });
    file.post([debit('371', 50), credit('371', 30)]);
    file.account('419', { opening_credit_balance: 10, closing_credit_balance: 15 });
    file.account('473', {
      account_type: 'Bifunctional',
      account_description: 'Decontări',
      opening_debit_balance: 10,
      closing_debit_balance: 4,
      closing_credit_balance: 6,
    });
    // Another spelling, off the balance sheet, and closed on both sides: not tested.
    file.account('372', { account_type: 'activ', opening_debit_balance: 1, closing_debit_balance: 2 });
    file.account('8035', { account_type: 'Activ', opening_debit_balance: 1, closing_debit_balance: 2 });
    // Nothing was posted, so the opening 5 should still be there, yet with zero on both closing
    // sides a Bifunctional account is passed over.
    file.account('474', {
      account_type: 'Bifunctional',
      opening_debit_balance: 5,
      closing_debit_balance: 0,
    });

    // 473 closes with 6 in credit against 4 in debit, so it is read from the credit side: 0 - 10 +
    // 0 - 0 = -10, against 6 - 4 = 2.
    const details = {
      371: 'Cont 371 (Mărfuri): SID(100,00) - SIC(0,00) + RD(50,00) - RC(30,00) = 120,00 ≠ SFD(119,98) - SFC(0,00) = 119,98',
      419: 'Cont 419 (Clienți - creditori): SIC(10,00) - SID(0,00) + RC(0,00) - RD(0,00) = 10,00 ≠ SFC(15,00) - SFD(0,00) = 15,00',
      473: 'Cont 473 (Decontări): SIC(0,00) - SID(10,00) + RC(0,00) - RD(0,00) = -10,00 ≠ SFC(6,00) - SFD(4,00) = 2,00',
    };
    expect(await rowsOf(family, file)).toEqual([
      wrong('activ', '371', details[371], 120, 119.98),
      wrong('pasiv', '419', details[419], 10, 15),
      wrong('bifuncțional', '473', details[473], -10, 2),
    ]);
  });

  test('sound books give the all-clear row, books without balances none', async () => {
    const title = 'Solduri finale corecte pe tip cont (Activ/Pasiv/Bifuncțional)';
    // Six accounts were tested here; with none to test, the next line expects no row at all, not
    // even an all-clear.
    expect(await rowsOf(family, auditFile())).toEqual([['BAL-005', 'ok', title, 'Verificat 6 conturi']]);
    expect(await rowsOf(family, emptyBooks())).toEqual([]);
  });
});

test('BAL-006: turnovers are equal, classes 8 and 9 apart', async () => {
  const family = { check: verifyTotalRulaje };
  const file = emptyBooks();
  // The 500 on 8035 has no credit against it; if it counted, debits would be 510 against 10.
  file.post([debit('8035', 500), debit('5311', 10), credit('5121', 10)]);
  expect(await rowsOf(family, file)).toEqual([
    [
      'BAL-006',
      'ok',
      'Total rulaje debitoare = creditoare (fără cls 8,9)',
      'Total RD: 10,00, Total RC: 10,00',
      10,
      10,
    ],
  ]);
  // Posted on top of the same file, so debits grow from 10 to 10.50 while credits stay at 10.
  file.post([debit('5311', 0.5)]);
  expect(await rowsOf(family, file)).toEqual([
    [
      'BAL-006',
      'eroare',
      'Total rulaje debitoare ≠ creditoare (fără cls 8,9)',
      'Total RD: 10,50, Total RC: 10,00',
      10.5,
      10,
    ],
  ]);
});

test('SNE-001: no balance is negative by more than 1', async () => {
  const family = { check: verifySolduriNegative };
  const file = emptyBooks();
  // The -1.5 makes this a finding; the -0.2 would pass alone but is listed in the details once the
  // account is reported.
  file.account('401', { opening_debit_balance: -0.2, closing_credit_balance: -1.5 });
  // Exactly -1 is still allowed, so this account must not appear.
  file.account('4111', { opening_debit_balance: -0.5, closing_debit_balance: -1 });
  const details = 'Cont 401 (Furnizori): SID=-0,20 SFC=-1,50';
  expect(await rowsOf(family, file)).toEqual([['SNE-001', 'eroare', 'Sold negativ: cont 401', details]]);
  expect(await rowsOf(family, emptyBooks())).toEqual([
    [
      'SNE-001',
      'ok',
      'Niciun sold scris cu minus în balanță',
      'Soldurile inițiale și finale sunt scrise fără minus, în afara rotunjirilor de cel mult 1 leu',
    ],
  ]);
});

// The tax type of the company decides which advice is given: the closing entry for VAT, or moving
// the tax into the cost.
test.each([
  ['100010', '4427 = 4426'],
  ['100020', '628 = 4426'],
])('SNC-001: a company of tax type %s is advised to book %s', async (company_tax_type, entry) => {
  const file = emptyBooks({ company_tax_type });
  file.account('4426', { closing_debit_balance: 21 });
  const { importId } = await importFixture(getDatabase(), file);
  const results = await resultsOf({ check: verifyConturiNeInchise }, importId);
  enrichResultsWithTips(results);
  // The pattern collects all entries of the form "628 = 4426" in the details, so the test also
  // fails if both sets of advice end up there.
  expect(results[0]?.detalii?.match(/\d+ = \d+/g)).toEqual([entry]);
});

test('SNC-001: VAT, expenses and revenues are closed', async () => {
  const family = { check: verifyConturiNeInchise };
  const file = emptyBooks();
  // These two sit on either side of the tolerance: 0.02 is reported, 0.01 is not. 4428 is left
  // alone whatever its balance, as it is not among the accounts to be closed.
  file.account('4427', { closing_credit_balance: 0.02 });
  file.account('4426', { closing_debit_balance: 0.01 });
  file.account('4428', { closing_debit_balance: 40 });
  // Debit and credit cancel out, yet the account counts as open because each side is tested alone;
  // the difference reported is 0.
  file.account('6022', {
    account_description: 'Combustibili',
    closing_debit_balance: 500,
    closing_credit_balance: 500,
  });
  expect(await rowsOf(family, file)).toEqual([
    [
      'SNC-001',
      'avertisment',
      'Cont neînchis: 4427',
      'Cont 4427 (TVA colectată) ar trebui să fie închis. SFD=0,00, SFC=0,02',
      0,
      0.02,
    ],
    [
      'SNC-001',
      'avertisment',
      'Cont neînchis: 6022',
      'Cont 6022 (Combustibili) ar trebui să fie închis. SFD=500,00, SFC=500,00',
      0,
      0,
    ],
  ]);
  expect(await rowsOf(family, auditFile())).toEqual([
    [
      'SNC-001',
      'ok',
      'Conturile 4426/4427/clasa 6/7 sunt închise',
      'Conturile 4426 și 4427 și cele din clasele 6 și 7 au sold final zero',
    ],
  ]);
});

test.each([verifyBalanceByAccountType, verifySolduriNegative, verifyConturiNeInchise, verifyAccountNature])(
  'of accounts without end, all of them wrong, others have their turn: $name',
  async (check) => {
    // No file is imported: the two spies below supply the chart of accounts and the turnovers.
    const run = startRun(0, 0.01);
    // One account that fails in several ways: -5 is a negative balance, 7 stays open in class 6,
    // and an opening -5 without turnover cannot close at 7.
    const wrong = { description: 'Energie', type: 'Pasiv', sid: -5, sic: 0, sfd: 7, sfc: 0 };
    const accounts = Array.from({ length: 20_000 }, (_none, i) => ({ ...wrong, account_id: `605.${i}` }));
    vi.spyOn(run.books, 'chartOfAccounts').mockResolvedValue(accounts);
    vi.spyOn(run.books.turnover, 'byAccount').mockResolvedValue(new Map());
    // A check that went through all the accounts in one go would not reach four turns.
    expect(await turnsDuring(() => check(run))).toBeGreaterThanOrEqual(4);
    // One finding per account: giving way must not lose or repeat any.
    expect(run.results.length).toBe(accounts.length);
  },
);
