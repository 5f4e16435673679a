/*
 * Checks against a real database what the books make of invoices and payments: totals, what is
 * owed, signs, and who a partner is. The tests build an audit file in memory, import it, and read
 * it back through `openBooks`. The first compares many ways of writing the same documents with one
 * another; the others plant a single special case and expect exact figures.
 */
import { beforeAll, expect, test } from 'vitest';
import type { InvoiceLine } from '../../../../contract/importViews.ts';
import { auditFile, credit, debit, emptyBooks, type AuditFile } from '../../../../test/fixtures/auditFile.ts';
import { importFixture } from '../../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../../test/fixtures/soundBooks/index.ts';
import { waysToWrite } from '../../../../test/fixtures/waysToWrite.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { openBooks } from '../index.ts';
import { allInvoices } from '../views/documents.ts';
import { linesOfInvoices } from '../views/invoiceLines.ts';

const db = getDatabase();
// The tests share one database and keep apart by the id of their own import, so the tables need to
// be made just once.
beforeAll(migrate);

/**
 * Boils an import down to figures that can be compared with those of another. Ids of invoices and
 * partners may differ from one way of writing to the next, so totals go in without their keys and
 * posted invoices as mere counts. Rounding removes the noise of adding floats in another order.
 */
async function understood(importId: number) {
  const books = openBooks(importId);
  const sums = async (kind: 'sales' | 'purchases') =>
    [...(await books[kind].totals()).values()].map(({ base, vat, owed, supplied }) =>
      [base, vat, owed, supplied].map(round2),
    );
  // Programs may have codes of their own, which end alike in these files.
  const payments = (await books.payments()).map(({ supplier, customer, amount }) => [
    supplier.slice(-6),
    customer.slice(-6),
    round2(amount),
  ]);
  const { groups } = await books.postedInvoices();
  return {
    sales: await sums('sales'),
    purchases: await sums('purchases'),
    payments: payments.sort(),
    posted: [groups.sales.size, groups.purchase.size],
  };
}

/** What the lines of its invoices come to, where the list has another sum. */
async function unlikeTheirLines(importId: number) {
  const unlike: unknown[] = [];
  for (const kind of ['purchase', 'sales'] as const) {
    for await (const invoices of allInvoices(importId, kind)) {
      for (const { id, invoice_no, total_amount, total_tax } of invoices) {
        const lines: InvoiceLine[] = [];
        for await (const some of linesOfInvoices(importId, kind, 'invoice_id = ?', [id])) lines.push(...some);
        // Packaging on 4482 is left out of the base but not out of the VAT, which is summed over
        // all lines.
        const sold = lines.filter(({ account_id }) => account_id !== '4482');
        const sums = [round2(sumOf(sold, 'base')), round2(sumOf(lines, 'vat'))];
        // Both pairs are rounded and joined to text, so 99.9999999 and 100 count as equal.
        if (sums.join() !== [total_amount, total_tax].map(round2).join()) unlike.push([invoice_no, sums]);
      }
    }
  }
  return unlike;
}

test('every way to write the documents is understood alike, in older imports too', async () => {
  const { importId } = await importFixture(db, soundFile('trading', '2025-08'));
  const expected = await understood(importId);
  // Guards the comparisons below, which would prove little if the fixture yielded hardly any
  // sales.
  expect(expected.sales.length).toBeGreaterThan(3);
  for (const [way, write] of Object.entries(waysToWrite)) {
    // A fresh file for each way, as a way may change it in place and return nothing; the `??` then
    // takes the changed file.
    const file = soundFile('trading', '2025-08');
    const written = await importFixture(db, write(file) ?? file);
    expect(await understood(written.importId), way).toEqual(expected);
    expect(await unlikeTheirLines(written.importId), way).toEqual([]);
  }

  // As an import from before the sums, whose dates still had their times.
  await db.run(
    "UPDATE sales_invoices SET invoice_date = CONCAT(invoice_date, 'T00:00:00') WHERE import_id = ?",
    [importId],
  );
  // With the mark cleared, the next reading has to work out the sums again and still reach the
  // same figures.
  await db.run('UPDATE imports SET document_sums = NULL WHERE id = ?', [importId]);
  expect(await understood(importId)).toEqual(expected);
  const dates = await db.all<{ date: string }>(
    'SELECT invoice_date AS date FROM sales_invoices WHERE import_id = ?',
    [importId],
  );
  // Reading the books must have shortened the stored dates as well: the table held "T00:00:00"
  // behind each until `understood` ran.
  expect(dates.every(({ date }) => date.length === 10)).toBe(true);
});

test('what is owed leaves out the VAT of the state, and packaging is no base', async () => {
  const file = emptyBooks();
  const supplier = 'Papetărie SRL';
  file.purchase({
    supplier,
    lines: [{ account_id: '604', amount: 100, tax_code: '300901', tax_amount: 19 }],
  });
  const deposit = { account_id: '4482', amount: 5, tax_code: '000000', tax_type: '000', tax_amount: 0 };
  file.purchase({ supplier, lines: [{ account_id: '371', amount: 10, tax_amount: 2 }, deposit] });
  const { importId } = await importFixture(db, file);
  const totals = [...(await openBooks(importId).purchases.totals()).values()];
  // The first supplier gets 100 of 119, as the 19 of VAT go to the state. The second gets 10 + 2 +
  // 5 = 17, where the 5 for packaging are owed but stay out of the base of 10.
  expect(totals.map(({ base, vat, owed }) => [base, vat, owed])).toEqual([
    [100, 19, 100],
    [10, 2, 17],
  ]);
});

/**
 * All cases come to a base of -100 and VAT of -19, whether the journal writes them in red, on the
 * other side, or as 300 of sales less an advance of 400.
 */
const tookBack = [{ account_id: '707', amount: -100 }];

test.each([
  ['a credit note in red', tookBack, undefined],
  ['a credit note on the other side', tookBack, [debit('707', 100), debit('4427', 19), credit('4111', 119)]],
  [
    'a credit note in one entry with the till',
    tookBack,
    [debit('4111', -119), credit('707', -100), credit('4427', -19), debit('5311', 1190), credit('707', 1190)],
  ],
  [
    'a last invoice that is lower than its advance',
    [
      { account_id: '704', amount: 300 },
      { account_id: '419', amount: -400 },
    ],
    [credit('704', 300), debit('419', 400), debit('4427', 19), credit('4111', 119)],
  ],
])('where a month has no other sale, %s stays below zero', async (_what, lines, entry) => {
  const file = emptyBooks();
  // The till's 1000 and 190 are in the journal without an invoice. They make the month's sales
  // positive, which must not turn the sign of the one invoice that is below zero.
  file.post([debit('5311', 1190), credit('707', 1000), credit('4427', 190)]);
  file.sale({ customer: 'Atelier Nord SRL', lines, entry });
  const { importId } = await importFixture(db, file);
  const [total] = [...(await openBooks(importId).sales.totals()).values()];
  expect([total?.base, total?.vat]).toEqual([-100, -19]);
});

// Receipts count as positive and payments as negative. The file itself has 2380 received and 1190
// paid, so 30 given back to the customer leave 2350, and 40 given back by the supplier leave
// -1150. The tax payment of 70 becomes a sum of its own and leaves the others alone.
test.each<{ name: string; plant: (file: AuditFile) => void; amounts: number[] }>([
  {
    name: 'money given back counts against the others, on the other side or below zero',
    plant(file) {
      file.pay({ supplier: 'Papetărie SRL', amount: 40, line: { debit_credit_indicator: 'D' } });
      file.receive({ customer: 'Atelier Nord SRL', amount: -30 });
    },
    amounts: [2350, -1150],
  },
  {
    name: 'taxes, which name nobody, go by the same marks',
    plant(file) {
      const line = { account_id: '4315', supplier_id: '0', customer_id: '0', debit_credit_indicator: 'C' };
      file.pay({
        supplier: 'Papetărie SRL',
        amount: 70,
        line,
        entry: [debit('4315', 70), credit('5121', 70)],
      });
    },
    amounts: [2380, -70, -1190],
  },
])('$name', async ({ plant, amounts }) => {
  const file = auditFile();
  plant(file);
  const { importId } = await importFixture(db, file);
  const found = (await openBooks(importId).payments()).map(({ amount }) => round2(amount));
  // Sorted from the highest down, so the test does not depend on the order in which payments are
  // found.
  expect(found.sort((one, other) => other - one)).toEqual(amounts);
});

test('where neither place nor account tells who somebody is, the money does', async () => {
  const file = emptyBooks();
  const line = { account_id: '461' };
  const [sold] = file.receive({ customer: 'Garduri SRL', amount: 50, line, entry: [] }).lines;
  const [bought] = file.pay({ supplier: 'Papetărie SRL', amount: 20, line, entry: [] }).lines;
  // The same id now stands in both places, and account 461 belongs to neither kind of partner.
  // Just the direction of the money is left: 50 received makes a customer, 20 paid a supplier, and
  // the other place comes back empty.
  Object.assign(sold!, { supplier_id: sold!.customer_id });
  Object.assign(bought!, { customer_id: bought!.supplier_id });
  const { importId } = await importFixture(db, file);
  const payments = (await openBooks(importId).payments()).map(({ supplier, customer, amount }) => [
    supplier,
    customer,
    amount,
  ]);
  expect(payments).toEqual([
    ['', sold!.customer_id, 50],
    [bought!.supplier_id, '', -20],
  ]);
});

test('the letters of a VAT number tell the country, then those of the code, and the address last', async () => {
  const file = emptyBooks();
  const of = (name: string, changes: object) => Object.assign(file.supplier(name), changes);
  // An address in Luxembourg for all three, so that any other country in the result must come from
  // the VAT number.
  const luxembourg = { address_country: 'LU', registration_number: '', tax_registration_number: '' };
  of('Cloud', { ...luxembourg, supplier_id: 'S1', tax_registration_number: 'IE3884610QH' });
  of('Banca', { ...luxembourg, supplier_id: 'S2' });
  of('Atena', { ...luxembourg, supplier_id: 'S3', tax_registration_number: 'GR 123456789' });
  const { importId } = await importFixture(db, file);
  const identityOf = await openBooks(importId).suppliers.identities();
  const told = (partner: string) => {
    const { country, number } = identityOf(partner);
    return [country, number];
  };
  // S1 follows its VAT number against its address, S2 has nothing but the address and keeps its id
  // as number, and for S3 the letters GR become EL. The last three codes are not among the file's
  // suppliers: they are read from the code alone, without its first two digits, and where no
  // letters follow those the country stays empty.
  expect(['S1', 'S2', 'S3', '01BG205123456', '0012345674', '031900101123457'].map(told)).toEqual([
    ['IE', '3884610QH'],
    ['LU', 'S2'],
    ['EL', '123456789'],
    ['BG', '205123456'],
    ['', '12345674'],
    ['', '1900101123457'],
  ]);
});
