/*
 * Runs the comparison of audit files with archived e-invoices on the migrated database, from the
 * import of a fixture to the finished results. A test builds a file, connects its company with
 * `connect`, fills the archive with `archive` and reads what `found` gives, which `said` shortens
 * to rule and status. The expected lists keep the order of reporting: sales before purchases, the
 * closing line last. The tests share one database and are kept apart by a new user for each.
 */
import { beforeAll, beforeEach, describe, expect, it, test } from 'vitest';
import { auditFile, type AuditFile } from '../../../test/fixtures/auditFile.ts';
import { eInvoicesOf, type ArchivedInvoice } from '../../../test/fixtures/eInvoices/index.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundCompanies, soundFile, soundMonths } from '../../../test/fixtures/soundBooks/index.ts';
import { smallFiles, smallFirms, type SmallFirm } from '../../../test/fixtures/soundBooks/small/index.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import type { Span } from './coverage.ts';
import { compareWithEInvoices } from './crossCheck.ts';

const db = getDatabase();
let userId = 0;
beforeAll(migrate);
// Imports, firms and archived invoices are looked up by user, so a new one starts without those of
// earlier tests. Unless the setting is switched on, the comparison gives null.
beforeEach(async () => {
  userId = await createUser(db);
  await db.run('UPDATE users SET efactura_verify_enabled = 1 WHERE id = ?', [userId]);
});

const span = (from: string, to: string): Span => [Date.parse(from), Date.parse(to)];
const always = [span('2024-01-01', '2026-06-01')];

/**
 * Without the account row or the firm row the comparison stops at a waiting notice. Unless told
 * otherwise, the last synchronisation is the end of the last span, as after a run that left
 * nothing behind.
 */
async function connect(cui: string, covered: Span[] | null = always, more: { last_sync_ms?: number } = {}) {
  await db.run("INSERT INTO efactura_conturi (user_id, label) VALUES (?, 'Ana')", [userId]);
  const last = more.last_sync_ms ?? covered?.at(-1)?.[1] ?? 0;
  await db.run(
    'INSERT INTO efactura_firms (user_id, cif, covered, last_sync_ms, first_sync_ms) VALUES (?, ?, ?, ?, ?)',
    [userId, cuiCanonic(cui), covered && JSON.stringify(covered), last, covered?.[0]?.[1] ?? 0],
  );
}

/**
 * Counts on through all tests, so that an invoice archived twice gets two message ids, as if it
 * had been sent twice.
 */
let messages = 0;
/**
 * A column that the given invoice lacks is stored as null. That is how a test makes an invoice
 * without content: it sets `invoice_number` to undefined.
 */
async function archive(cui: string, invoices: Partial<ArchivedInvoice>[]) {
  const columns = ['user_id', 'cif', 'anaf_id', ...invoiceColumns];
  await db.bulkInsert(
    'efactura_invoices',
    columns,
    invoices.map((invoice) => [
      ...[userId, cuiCanonic(cui), String((messages += 1))],
      ...invoiceColumns.map((column) => invoice[column] ?? null),
    ]),
  );
}
const invoiceColumns = [
  'directie',
  'data_mesaj',
  'invoice_number',
  'issue_date',
  'partner_cif',
  'partner_name',
  'currency',
  'total_fara_tva',
  'total_tva',
  'total',
] as const satisfies (keyof ArchivedInvoice)[];

/**
 * Imports the file anew at each call, so a second call compares a second import with whatever the
 * archive holds by then. Null becomes an empty list; tests that expect null call
 * `compareWithEInvoices` themselves.
 */
async function found(file: AuditFile) {
  const { importId } = await importFixture(db, file, { userId });
  return (await compareWithEInvoices(importId)) ?? [];
}
const said = (results: Awaited<ReturnType<typeof found>>) =>
  results.map(({ cod_regula, status }) => `${cod_regula} ${status}`);

describe('the sound books with their e-invoices are in order', () => {
  test.each([
    ...Object.keys(soundCompanies).map((company) => ({
      company,
      files: soundMonths.map((month) => soundFile(company as keyof typeof soundCompanies, month)),
    })),
    ...Object.keys(smallFirms).map((company) => ({ company, files: smallFiles(company as SmallFirm) })),
  ])('$company', async ({ files }) => {
    const cui = files[0]!.header.cui;
    await connect(cui);
    for (const file of files) await archive(cui, eInvoicesOf(file));
    // Kept apart from the loop above: the archive is complete before the first comparison, so
    // invoices of the other months are there and must not be reported as missing from this one.
    for (const file of files) {
      const results = await found(file);
      const closing = said(results).at(-1);
      // The text is the closing line and then the distinct statuses, such as `EF-OK ok,info,ok`. A
      // warning or error anywhere would add its status and break the match.
      expect(
        [closing, ...new Set(results.map(({ status }) => status))].join(),
        JSON.stringify(results),
      ).toMatch(/^EF-OK ok,(info,)?ok$/);
    }
  });
});

/** A month with one sale and one purchase, and its e-invoices. */
function month() {
  const file = auditFile();
  return { file, cui: file.header.cui, sent: eInvoicesOf(file) };
}

it('finds what one side lacks and what differs, and leads there', async () => {
  const { file, cui, sent } = month();
  await connect(cui);
  const [sale, purchase] = ['emisa', 'primita'].map((way) => sent.find(({ directie }) => directie === way)!);
  await archive(cui, [
    { ...sale, total: sale!.total + 10, total_fara_tva: sale!.total_fara_tva + 10 },
    { ...sale, invoice_number: 'X <b>1', total: 300 },
    { ...purchase, invoice_number: 'Y 2', partner_cif: '99', total: 700 },
    // The next month's, and one that was sent twice.
    { ...sale, invoice_number: 'X 3', issue_date: '2025-04-02' },
    { ...purchase, invoice_number: 'Y 2', partner_cif: '99', total: 700 },
  ]);
  const results = await found(file);
  const rows = results.map((result) => [
    `${result.cod_regula} ${result.status}`,
    result.diferenta,
    `${result.subject?.kind} ${result.subject?.code}`,
  ]);
  // The differences are expected minus found: the sale archived with 10 more gives 3580 - 3570 =
  // 10, and the one that the archive lacks gives 0 - 2000 = -2000. X 3, dated two days after the
  // period, gets no row, nor does the second Y 2, which differs from the first by its message id
  // alone.
  expect(rows).toEqual([
    ['EF-001 eroare', 300, 'eInvoice X <b>1'],
    ['EF-003 avertisment', 10, 'sales EX-1007'],
    ['EF-002 avertisment', -2000, 'sales EX-1010'],
    ['EF-101 avertisment', 700, 'eInvoice Y 2'],
    ['EF-102 avertisment', 1000, 'purchase F-1001'],
    ['EF-102 avertisment', 500, 'purchase F-1004'],
    ['EF-SUM info', null, 'undefined undefined'],
  ]);
  expect(results[0]?.detalii).toContain('Factura X &lt;b&gt;1 din 07.03.2025 către Atelier Nord SRL');
  expect(results[1]?.detalii).toContain(
    'total SAF-T 3.570,00 (bază 3.000,00 + TVA 570,00) (diferență 10,00)',
  );
});

it('tells in one line what may explain itself', async () => {
  const { file, cui, sent } = month();
  // Added after `sent` was made, so the archive has no counterpart for this purchase or the next.
  // The 900 lei are excused for having no VAT, the 50 lei below for being small.
  file.purchase({
    supplier: 'Asigurări Olt SA',
    lines: [{ account_id: '613', amount: 900, tax_code: '000000' }],
  });
  file.purchase({ supplier: 'Papetărie SRL', lines: [{ account_id: '604', amount: 50 }] });
  await connect(cui);
  const purchase = sent.find(({ directie }) => directie === 'primita');
  const late = { ...purchase, invoice_number: 'Y 2', total: 77, issue_date: '2025-03-30' };
  // The message came on 1 April, a day after the period ended, though the invoice is dated 30
  // March. It counts as late and is taken off the received ones: 3 - 1 = 2 in the closing line.
  await archive(cui, [...sent, { ...late, data_mesaj: '202504011010' }]);
  const results = await found(file);
  expect(said(results)).toEqual(['EF-101 info', 'EF-102 info', 'EF-OK ok']);
  expect(results.map(({ detalii }) => detalii)).toEqual([
    expect.stringMatching(/^1 factură primită a ajuns în SPV după 31\.03\.2025.*Facturi: Y 2\.$/),
    expect.stringMatching(/^2 facturi de achiziție fără TVA sau de cel mult 500 de lei/),
    'Toate cele 2 facturi emise și 2 primite din e-Factura au corespondent în SAF-T, fără diferențe de sume.',
  ]);
});

it('misses no purchase that a later month has booked, and leaves its sums to that month', async () => {
  const { file, cui, sent } = month();
  await connect(cui);
  const purchase = sent.find(({ directie }) => directie === 'primita');
  const lacking = ['Y 1', 'Y 2'].map((invoice_number) => ({ ...purchase, invoice_number, total: 777 }));
  const sale = { ...sent.find(({ directie }) => directie === 'emisa'), invoice_number: 'X 1', total: 888 };
  await archive(cui, [...sent, ...lacking.slice(0, 1)]);
  const later = file.next();
  const inMarch = { invoice_date: '2025-03-28', lines: [{ account_id: '604', amount: 500 }] };
  later.purchase({ supplier: 'Papetărie SRL', invoice_no: 'Y 1', ...inMarch });
  later.sale({ customer: 'Atelier Nord SRL', invoice_no: 'X 1', ...inMarch });
  await importFixture(db, later, { userId });
  expect((await found(file)).map(({ detalii }) => detalii)).toEqual([
    'Toate cele 2 facturi emise și 2 primite din e-Factura au corespondent în SAF-T, fără diferențe de sume. ' +
      'Încă 1 factură primită este înregistrată într-o perioadă ulterioară, unde i se verifică și suma. Facturi: Y 1.',
  ]);
  // Y 2 is booked nowhere and so is missing. X 1 stands in the April file, but sales are not
  // looked for in later periods, so it is reported as well.
  await archive(cui, [...lacking.slice(1), sale]);
  const results = await found(file);
  expect(results.map(({ cod_regula, subject }) => [cod_regula, subject?.code])).toEqual([
    ['EF-001', 'X 1'],
    ['EF-101', 'Y 2'],
    ['EF-SUM', undefined],
  ]);
});

it('takes the deducted half of the VAT on a company car for no difference', async () => {
  const { file, cui } = month();
  const fuel = { account_id: '6022', tax_code: '341101', amount: 1500, tax_amount: 285 };
  const { lines } = file.purchase({
    supplier: 'Papetărie SRL',
    lines: [fuel, { account_id: '604', amount: 100 }],
  });
  await connect(cui);
  await archive(cui, eInvoicesOf(file));
  const [line = expect.fail()] = lines;
  // Changed after the e-invoices were made, which keep the full 285. Counting the line's VAT once
  // more gives 142.5 + 142.5 = 285, so no difference is left.
  line.tax_amount = 142.5;
  expect(said(await found(file))).toEqual(['EF-OK ok']);
  // Doubling 100 gives 200 and not 285, so the difference stays.
  line.tax_amount = 100;
  expect(said(await found(file))).toEqual(['EF-103 avertisment', 'EF-SUM info']);
});

it('says that the archive has nothing only where it has nothing', async () => {
  const { file, cui, sent } = month();
  const idle = auditFile();
  idle.purchases = [];
  idle.sales = [];
  await connect(cui);
  const closing = async () => (await found(idle)).at(-1)?.detalii;
  expect(await closing()).toBe('Arhiva e-Factura nu are facturi din această perioadă.');

  const purchase = sent.find(({ directie }) => directie === 'primita');
  // One received and one late leave none found. The archive is not empty, yet there is nothing to
  // call matched, which needs a text of its own.
  await archive(cui, [{ ...purchase, invoice_number: 'Y 1', data_mesaj: '202504011010' }]);
  expect(await closing()).toBe('Facturile primite din această perioadă au ajuns în SPV după sfârșitul ei.');

  const later = file.next();
  const lines = [{ account_id: '604', amount: 500 }];
  later.purchase({ supplier: 'Papetărie SRL', invoice_no: 'Y 1', invoice_date: '2025-03-28', lines });
  // Once Y 1 is found in April it no longer counts as late, though its message came after the
  // period: what is booked later is taken out first.
  await importFixture(db, later, { userId });
  expect(await closing()).toMatch(/^1 factură primită este înregistrată într-o perioadă ulterioară/);
});

/** The month is March 2025; sales on the 7th and the 10th, purchases on the 5th and later. */
it.each<[string, Span[] | null, number | undefined, string[], RegExp]>([
  ['was never synchronised', null, 0, ['EF-000 info'], /nu a fost încă sincronizată/],
  [
    'begins after the period',
    [span('2025-04-02', '2025-06-01')],
    undefined,
    ['EF-000 info'],
    /este anterioară acoperirii.*01\.06\.2025\)\. Corelarea nu se mai poate/,
  ],
  [
    'begins within it',
    [span('2025-03-25', '2025-06-01')],
    undefined,
    ['EF-000 info', 'EF-004 info', 'EF-104 info', 'EF-OK ok'],
    /acoperă mesajele de după 25\.03\.2025/,
  ],
  [
    'has a gap',
    [span('2025-01-01', '2025-03-02'), span('2025-03-28', '2025-06-01')],
    undefined,
    ['EF-000 info', 'EF-004 info', 'EF-104 info', 'EF-OK ok'],
    /lipsesc mesaje dintre 02\.03\.2025 și 28\.03\.2025/,
  ],
  [
    'ends before the invoices had to be sent',
    [span('2025-01-01', '2025-03-04')],
    undefined,
    ['EF-005 info', 'EF-105 info', 'EF-OK ok'],
    /2 facturi emise după 24\.02\.2025 sunt încă în termenul legal/,
  ],
  [
    'ends with a download that failed',
    [span('2025-01-01', '2025-03-04')],
    Date.parse('2025-06-01'),
    ['EF-005 info', 'EF-105 info', 'EF-OK ok'],
    /unele facturi din SPV nu au putut fi descărcate/,
  ],
])('accuses nobody when the archive %s', async (_how, covered, last_sync_ms, expected, text) => {
  const { file, cui } = month();
  // Nothing is archived, so the booked invoices all lack a counterpart and the coverage has to
  // excuse them. An undefined `last_sync_ms` becomes the end of the last span. The last case sets
  // it to June while the span ends on 4 March, and that gap points to failed downloads.
  await connect(cui, covered, { last_sync_ms });
  const results = await found(file);
  expect(said(results)).toEqual(expected);
  expect(results[0]?.detalii).toMatch(text);
});

it('waits for a synchronisation by hand where it can still reach back', async () => {
  const today = Date.now();
  const { file, cui } = month();
  // Reckoned from today, since the tax authority lists the messages of 60 days and a fixed month
  // would soon be out of reach.
  const date = new Date(today - 30 * 86_400_000);
  const [month_, year] = [date.getUTCMonth() + 1, date.getUTCFullYear()];
  await connect(cui, [[today, today]]);
  const { importId } = await importFixture(db, file, { userId });
  // The fixture's own period is March 2025, so the period of the import is moved to the reckoned
  // month.
  await db.run(
    'UPDATE imports SET period_start = ?, period_end = ?, period_start_year = ?, period_end_year = ? WHERE id = ?',
    [month_, month_, year, year, importId],
  );
  const results = (await compareWithEInvoices(importId)) ?? [];
  expect(results.map(({ regula }) => regula)).toEqual(['Corelare e-Factura — în așteptare']);
  expect(results[0]?.detalii).toContain('„Sincronizează acum”');
});

it('does not hold an invoice against the books that arrived without its content', async () => {
  const { file, cui, sent } = month();
  await connect(cui);
  const [lost, ...others] = sent.filter(({ directie }) => directie === 'primita');
  const issued = sent.filter(({ directie }) => directie === 'emisa');
  // The undefined number is stored as null, the sign of content that was not read. The booked
  // purchase it belongs to is then not certain to be missing, so EF-105 comes as info and not as a
  // warning.
  await archive(cui, [...issued, ...others, { ...lost, invoice_number: undefined }]);
  const results = await found(file);
  // Nor are the books cleared of it.
  expect(said(results)).toEqual(['EF-105 info', 'EF-000 info', 'EF-SUM info']);
  expect(results[1]?.detalii).toMatch(
    /^1 factură din SPV a ajuns în arhivă fără conținut.* Facturi: CIF \d+ din \d\d\.03\.2025\.$/,
  );
});

it('says nothing for who did not ask, of files without a ledger, and no more of a segment than it holds', async () => {
  const { file, cui, sent } = month();
  const waiting = await found(file);
  expect(waiting.map(({ detalii }) => detalii)).toEqual([expect.stringContaining('nu este conectat la SPV')]);
  await connect(cui);
  await archive(cui, [...sent, { ...sent[0], invoice_number: 'X 1', total: 5000 }]);
  const { importId } = await importFixture(db, file, { userId });
  const compare = async () => said((await compareWithEInvoices(importId)) ?? []);
  expect(await compare()).toEqual(['EF-001 eroare', 'EF-SUM info']);
  // The same import, now one of two segments: X 1 may stand in the other, so it is no longer
  // reported. The closing line stays EF-SUM, as a segment gets no all-clear.
  await db.run('UPDATE imports SET total_segments = 2 WHERE id = ?', [importId]);
  expect(await compare()).toEqual(['EF-SUM info']);
  await db.run("UPDATE imports SET header_comment = 'C' WHERE id = ?", [importId]);
  expect(await compareWithEInvoices(importId)).toBeNull();
  // Back to a file with a ledger, so that the null below follows from the user's setting alone.
  await db.run("UPDATE imports SET header_comment = 'L' WHERE id = ?", [importId]);
  await db.run('UPDATE users SET efactura_verify_enabled = 0 WHERE id = ?', [userId]);
  expect(await compareWithEInvoices(importId)).toBeNull();
});

it('knows purchases whichever side they are marked with', async () => {
  const { file, cui, sent } = month();
  // The month's purchases are all marked credit and the return below debit. A reading that took
  // debit for the purchase side in any file would give these sums the wrong sign.
  for (const { lines } of file.purchases) for (const line of lines) line.debit_credit_indicator = 'C';
  file.purchase({
    supplier: 'Papetărie SRL',
    invoice_no: 'RET 1',
    lines: [{ account_id: '604', amount: 800, debit_credit_indicator: 'D' }],
  });
  await connect(cui);
  const purchase = sent.find(({ partner_name }) => partner_name === 'Papetărie SRL');
  // -800 - 152 = -952: the archive has the return with negative sums, while its booking has a
  // positive 800 on the opposite side.
  const returned = { invoice_number: 'RET 1', total: -952, total_fara_tva: -800, total_tva: -152 };
  await archive(cui, [...sent, { ...purchase, ...returned }]);
  expect(said(await found(file))).toEqual(['EF-OK ok']);
});
