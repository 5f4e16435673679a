/*
 * Runs the two payment checks on audit files built by the fixtures and compares the rows they
 * report with exact expectations. The PAY-002 cases work by planting: each one alters a fresh,
 * sound file and returns the findings this should cause, and a case that returns nothing expects
 * none. The fixture's file already holds payments of its own, which the expected totals include.
 * The schema has to be migrated before the first check runs.
 */
import { beforeAll, expect, test } from 'vitest';
import { auditFile, credit, debit, emptyBooks, type AuditFile } from '../../../../test/fixtures/auditFile.ts';
import { rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { migrate } from '../../../migrate/index.ts';
import { fmtNum } from '../../../utils/money.ts';
import { verifyPayments, verifyPaymentsVsJournal } from './payments.ts';
import { pageMarker } from './shared.ts';

beforeAll(migrate);

test('PAY-001: the totals of the payments section', async () => {
  const file = auditFile();
  // An indicator of X does not keep the line out of the totals: the credit total is the 1190
  // already in the file plus this 0.4.
  file.pay({ supplier: 'Papetărie SRL', amount: 0.4 }).lines[0]!.debit_credit_indicator = 'X';
  const details = 'Total debit plăți: 2.380,00, Total credit plăți: 1.190,40';
  expect(await rowsOf({ check: verifyPayments }, file)).toEqual([
    ['PAY-001', 'ok', 'Totaluri plăți', details],
  ]);
  // In floating point 0.1 + 0.2 - 0.3 leaves a tiny remainder. The check has to round it away and
  // stay silent, not report totals of zero.
  const cancelled = emptyBooks();
  for (const amount of [0.1, 0.2, -0.3]) cancelled.pay({ supplier: 'Papetărie SRL', amount });
  expect(await rowsOf({ check: verifyPayments }, cancelled)).toEqual([]);

  // Payments that name nobody must not be set off against each other. Both 100 and 90 have to
  // appear, in either order, where a single named partner would show only the net 10.
  const unnamed = emptyBooks();
  for (const amount of [100, -90]) {
    for (const line of unnamed.pay({ supplier: 'Papetărie SRL', amount }).lines) line.supplier_id = '0';
  }
  expect((await rowsOf({ check: verifyPayments }, unnamed)).flat().at(-1)).toMatch(
    /100,00.*90,00|90,00.*100,00/,
  );
});

/**
 * Builds the row for a PAY-002 finding. The amounts serve twice: formatted within the text, and
 * raw as the expected and found values at the end.
 */
const different = (supplier: string, id: string, paid: number, posted: number) => [
  'PAY-002',
  'avertisment',
  `Plăți furnizor ${supplier} neconcordante`,
  `${supplier}: secțiunea Payments are plăți de ${fmtNum(paid)} RON, iar notele de plată din jurnal ${fmtNum(posted)} RON ` +
    `pe contul 401.\n<!--PAYDETAIL:${id}-->`,
  paid,
  posted,
];

test.each<{ name: string; plant: (file: AuditFile) => unknown[][] | void }>([
  { name: 'the books are sound', plant: () => undefined },
  {
    name: 'payments differ from the journal, of a supplier with two accounts',
    plant(file) {
      const { supplier_id } = file.supplier('Papetărie SRL');
      // A second supplier record takes over the same id but sits on 409, and the finding still
      // names 401 alone.
      file.supplier('Papetărie SRL (avansuri)', { account_id: '409' }).supplier_id = supplier_id;
      // Only the payments section is lowered, by 9.5; the journal entry keeps its 100.
      file.pay({ supplier: 'Papetărie SRL', amount: 100 }).lines[0]!.amount = 90.5;
      // A payment that came back lowers both.
      const returned = file.pay({ supplier: 'Papetărie SRL', amount: -40 });
      // The line now holds a positive 40 with a debit indicator, so the indicator has to be what
      // marks it as money returned.
      Object.assign(returned.lines[0]!, { amount: 40, debit_credit_indicator: 'D' });
      // The section gives 1190 + 90.5 - 40 = 1240.5 and the journal 1190 + 100 - 40 = 1250, where
      // 1190 is the payment already in the file.
      return [different(`Papetărie SRL (${supplier_id})`, supplier_id, 1240.5, 1250)];
    },
  },
  {
    name: 'a supplier without a name is called by his code',
    plant(file) {
      const { supplier_id } = file.supplier('Anonim');
      file.pay({ supplier: 'Anonim', amount: 5 }).lines[0]!.amount = 7;
      // The name is emptied last, because the fixture finds the supplier by it in the lines above.
      file.supplier('Anonim').name = '';
      return [different(supplier_id, supplier_id, 7, 5)];
    },
  },
  {
    name: 'invoices that have not arrived and advances are settled otherwise',
    plant(file) {
      for (const account_id of ['408', '4091']) {
        file.pay({ supplier: 'Papetărie SRL', amount: 5 }).lines[0]!.account_id = account_id;
        // The journal entry is moved off the supplier's account too; otherwise the journal would
        // still show a payment that the section no longer has on 401.
        file.transactions.at(-1)!.lines[0]!.account_id = '5311';
      }
    },
  },
  {
    name: 'one entry may hold the invoice, the tax that is withheld and the payment',
    plant(file) {
      const { supplier_id } = file.supplier('Mureșan Vasile');
      // Of the 4200 invoiced, 336 is withheld and 3864 is paid. Account 401 is debited with 4200
      // in all, yet only the 3864 may count as payment.
      const lease = [debit('612', 4200), credit('401', 4200), debit('401', 336), credit('446', 336)];
      const entry = [...lease, debit('401', 3864), credit('5311', 3864)];
      file.pay({ supplier: 'Mureșan Vasile', amount: 3864, entry });
      for (const line of file.transactions.at(-1)!.lines) line.supplier_id = supplier_id;
    },
  },
  {
    name: 'lines without a supplier, and suppliers without payments, are not compared',
    plant(file) {
      for (const supplier_id of ['0', ''])
        file.pay({ supplier: 'Papetărie SRL', amount: 50 }).lines[0]!.supplier_id = supplier_id;
      for (const { lines } of file.transactions.slice(-2)) for (const line of lines) line.supplier_id = '0';
      const { supplier_id } = file.supplier('Compensări SRL');
      // Sets a debt off against a customer account, so 401 is debited although no money moved and
      // the payments section knows nothing of it.
      file.post([debit('401', 70), credit('4111', 70)], { supplier_id });
    },
  },
])('PAY-002: $name', async ({ plant }) => {
  const file = auditFile();
  const gives = plant(file) ?? [];
  expect(await rowsOf({ check: verifyPaymentsVsJournal }, file)).toEqual(gives);
});

test('a marker that the page could not read is left out', () => {
  // The marker travels inside an HTML comment, which an id containing --> would close too early.
  expect(pageMarker('PAYDETAIL', 'a-->b')).toBe('');
});
