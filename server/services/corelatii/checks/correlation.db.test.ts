/*
 * Runs the balance and journal check on small audit files built in memory and compares the
 * complete rows it reports. The cases cover a balance that the journal does not explain, accounts
 * outside the balance sheet, and sound or empty books. A row lists code, status, title and
 * details, followed by the expected and the found value where the check gives them.
 */
import { beforeAll, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks } from '../../../../test/fixtures/auditFile.ts';
import { rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { migrate } from '../../../migrate/index.ts';
import { verifyBalanceJournalCorrelation } from './correlation.ts';

beforeAll(migrate);

const family = { check: verifyBalanceJournalCorrelation };
const evenInAll = [
  'COR-001',
  'ok',
  'Mișcare netă jurnal = Modificare netă balanță',
  'Mișcare netă jurnal: 0,00, Modificare netă balanță: 0,00',
  0,
  0,
];
const evenPerAccount = 'Rulaje jurnal concordă cu modificările din balanță pe fiecare cont cu rulaj';

test('balances that moved otherwise than the journal are reported, in all and per account', async () => {
  const file = auditFile();
  // The journal moves 5121 by 1,190 while its balance now changes by 1,200, so the same 10 shows
  // in both rules. The ampersand checks that descriptions are escaped in the details.
  file.account('5121', { account_description: 'BCR & BRD', closing_debit_balance: 21_200 });

  expect(await rowsOf(family, file)).toEqual([
    [
      'COR-001',
      'avertisment',
      'Mișcare netă jurnal ≠ Modificare netă balanță',
      'Mișcare netă jurnal: 0,00, Modificare netă balanță: 10,00',
      0,
      10,
    ],
    [
      'COR-002',
      'eroare',
      'Neconcordanță cont 5121',
      'Cont 5121 (BCR &amp; BRD): Rulaj jurnal net=1.190,00, Diferență balanță net=1.200,00',
      1200,
      1190,
    ],
  ]);
});

test('classes 8 and 9 count per account only, and only with turnover', async () => {
  const file = emptyBooks();
  file.account('8035', { closing_debit_balance: 5 });
  // Its balance changes, but nothing is posted to it, so COR-002 leaves it out.
  file.account('8036', { closing_debit_balance: 5 });
  file.post([debit('8035', 9)]);
  // Debit and credit cancel out and the balance stays put, so 5311 has turnover and still agrees.
  file.post([debit('5311', 3), credit('5311', 3)]);
  // Corrected in red: what is left of the sum is noise.
  file.account('8037', { closing_debit_balance: 5 });
  file.post([debit('8037', 0.1), debit('8037', 0.2), debit('8037', -0.3)]);

  expect(await rowsOf(family, file)).toEqual([
    evenInAll,
    [
      'COR-002',
      'eroare',
      'Neconcordanță cont 8035',
      'Cont 8035 (Cont 8035): Rulaj jurnal net=9,00, Diferență balanță net=5,00',
      5,
      9,
    ],
  ]);
});

test('sound and empty books give the all-clear rows', async () => {
  expect(await rowsOf(family, auditFile())).toEqual([
    evenInAll,
    ['COR-002', 'ok', evenPerAccount, 'Verificat pe 10 conturi cu rulaj'],
  ]);
  // Even with no accounts at all both rules give their all-clear.
  expect(await rowsOf(family, emptyBooks())).toEqual([
    evenInAll,
    ['COR-002', 'ok', evenPerAccount, 'Verificat pe 0 conturi cu rulaj'],
  ]);
});
