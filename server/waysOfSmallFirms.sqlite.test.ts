/*
 * Imports the books of each small firm once as they are and once in each of the `waysToWrite`, and
 * expects equal figures. `figuresOf` does the import and gathers invoices, turnover, VAT on
 * payment and the comparison with a D394. That comparison needs the declaration stored in
 * `beforeAll`, which all imports share.
 */
import { beforeAll, expect, test } from 'vitest';
import { createUser, importFixture } from '../test/fixtures/importFixture.ts';
import { smallFiles, smallFirms, type SmallFirm } from '../test/fixtures/soundBooks/small/index.ts';
import { waysToWrite } from '../test/fixtures/waysToWrite.ts';
import { getDatabase } from './config/database.ts';
import { migrate } from './migrate/index.ts';
import { openBooks } from './services/books/index.ts';
import { vatOnPayment } from './services/declarations/booked/paidVat/index.ts';
import { correlateD394Saft } from './services/declarations/compared/d394Correlation.ts';
import { round2 } from './utils/money.ts';

/* Firms of every kind come to the same figures, whatever program wrote their books. */

const db = getDatabase();
let declaration: number;

beforeAll(async () => {
  await migrate();
  // A declaration without operations, month or year is enough: only the side of the books,
  // `saft_baza` and `saft_tva`, is taken from the comparison.
  ({ lastInsertRowid: declaration } = await db.run(
    `INSERT INTO d394_imports (user_id, filename, data_import, tip_declaratie, luna, an)
     VALUES (?, 'd.xml', '', 'D394', 0, 0)`,
    [await createUser(db)],
  ));
});

async function figuresOf(firm: SmallFirm, way?: string) {
  const [file] = smallFiles(firm);
  if (!file) throw new Error(`No books of ${firm}`);
  // Without a way, or where a way gives nothing for this file, the plain file is imported.
  const written = (way !== undefined && waysToWrite[way]?.(file)) || file;
  const { importId } = await importFixture(db, written);
  const books = openBooks(importId);
  // The keys of the totals are dropped and their values rounded; the order of the totals still
  // counts.
  const invoices = async (kind: 'sales' | 'purchases') =>
    [...(await books[kind].totals()).values()].map((total) => Object.values(total).map(round2));
  // Keeps the accounts that begin with 6, 7, 4426 or 4427. One called "707.01" with 100 in credit
  // and nothing in debit becomes "707: -100".
  const turnover = [...(await books.turnoverWithoutClosing.byAccount())]
    .filter(([account]) => /^([67]|442[67])/.test(account))
    // Some accounts have a number behind that of the chart.
    .map(([account, { debit, credit }]) => `${account.replace(/\.01$/, '')}: ${round2(debit - credit)}`);
  const { comparatie } = await correlateD394Saft(declaration, importId);
  // For a firm with another tax type `paid` is simply false, and `vatOnPayment` is not asked.
  const onCashVat = file.header.company_tax_type === '100040';
  return {
    sales: await invoices('sales'),
    purchases: await invoices('purchases'),
    turnover: turnover.sort(),
    paid: onCashVat && (await vatOnPayment(books, { months: null, day: file.header.end_date, onCashVat })),
    compared: comparatie.map(({ saft_baza, saft_tva }) => [saft_baza, saft_tva]),
  };
}

test.each(Object.keys(smallFirms) as SmallFirm[])('%s', async (firm) => {
  const expected = await figuresOf(firm);
  // The way goes along as the message, since one test runs through all of them and would not say
  // which one failed.
  for (const way of Object.keys(waysToWrite)) expect(await figuresOf(firm, way), way).toEqual(expected);
});
