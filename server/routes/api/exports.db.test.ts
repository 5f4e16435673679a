/*
 * Fetches the exports of an import over HTTP and compares them with what SQL finds in the same
 * database. One import, made in beforeAll, serves nearly all tests; the helpers download a file,
 * read its sheets and total its columns. The order of the tests matters: the last one looks for
 * the trail that the earlier downloads left, so it fails when run alone. A test that alters the
 * database for its purpose either puts it back or uses an import of its own.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { read, utils, type WorkBook } from '@e965/xlsx';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import { auditFile, credit, debit } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { zipEntries } from '../../base/documents/zip.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { runAllVerifications } from '../../services/corelatii/index.ts';
import { round2 } from '../../utils/money.ts';

const db = getDatabase();
/**
 * Filled in beforeAll and read by the helpers when called, so load and stored work only inside
 * tests, not while they are being collected.
 */
let base: string;
let userId: number;
let importId: number;
let token: string;

// The long entry has 6000 lines, 3000 debits and 3000 credits of 1.5, so it balances at 4500 on
// each side. The checks run last, on the finished import, because the exports of their results
// need them.
beforeAll(async () => {
  ({ base } = await startTestServer());
  const file = soundFile('trading', '2025-08');
  file.account('5121').closing_debit_balance = 7;
  // The ampersand has to survive the way into the books and out into the workbook, where it would
  // be written as an entity. The invoice tests look for this number on both sides.
  for (const invoice of [file.purchases[0], file.sales[0]]) if (invoice) invoice.invoice_no = 'C&A 1';
  // An entry longer than what is read in one go.
  file.post(
    Array.from({ length: 6000 }, (_none, line) => (line % 2 ? credit('5121', 1.5) : debit('5311', 1.5))),
    { transaction_date: '2025-08-14' },
  );
  ({ importId, userId } = await importFixture(db, file));
  // Stored with an entity, as a name taken over from XML may be, to show that file names and the
  // trail do not repeat it.
  await db.run("UPDATE imports SET company_name = 'Țesătoria &amp; Fiii SRL' WHERE id = ?", [importId]);
  await runAllVerifications(importId);
  token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
});

/**
 * The start of the body goes with the status check, so a failure shows the server's error. The
 * name is taken from the filename* form, percent-encoded UTF-8, as it contains letters such as
 * "Ț".
 */
async function load(path: string) {
  const reply = await fetch(`${base}/api/imports/${importId}/${path}`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  const content = Buffer.from(await reply.arrayBuffer());
  expect(reply.status, content.toString('utf8', 0, 200)).toBe(200);
  const [, name = ''] = reply.headers.get('content-disposition')?.match(/filename\*=UTF-8''(.+)/) ?? [];
  return { name: decodeURIComponent(name), content };
}

/** The rows of a sheet under their headers, as another program reads them. */
function rowsOf(book: WorkBook, sheet: string): Record<string, unknown>[] {
  // A missing sheet gives no rows, so the test fails on its comparison and not on an exception
  // here.
  return utils.sheet_to_json(book.Sheets[sheet] ?? {});
}

function sum(rows: Record<string, unknown>[], column: string): number {
  // Rounded because sums of fractions drift: 0.1 + 0.2 is not exactly 0.3. An empty cell counts as
  // 0.
  return round2(rows.reduce((total, row) => total + Number(row[column] ?? 0), 0));
}

/** Sums of a table of the import, rounded. */
async function stored(columns: string, from: string): Promise<number[]> {
  // The values come back in the order of the columns, so the aliases must stand in the same order
  // as the figures they are compared with.
  const row = await db.get<Record<string, number>>(
    `SELECT ${columns} FROM ${from} WHERE import_id = ${importId}`,
    [],
  );
  return Object.values(row ?? {}).map(round2);
}

/**
 * From "Țesătoria &amp; Fiii SRL" and August 2025: the ampersand and the blanks around it shrink
 * to one underscore, diacritics stay, and the month has two digits.
 */
const company = 'Țesătoria_Fiii_SRL_08_2025';

describe('a workbook says what the database holds', () => {
  test('the accounts with a balance', async () => {
    const { name, content } = await load('export/balanta');
    expect(name).toBe(`Balanta_${company}.xlsx`);
    const rows = rowsOf(read(content), 'Balanță');
    const totals = ['SI Debit', 'SI Credit', 'SF Debit', 'SF Credit'].map((column) => sum(rows, column));
    expect(totals).toEqual(
      await stored(
        `SUM(opening_debit_balance) AS a, SUM(opening_credit_balance) AS b,
         SUM(closing_debit_balance) AS c, SUM(closing_credit_balance) AS d`,
        'conturi',
      ),
    );
    // Accounts with nothing but a closing credit must be there as well; a filter that forgot this
    // column would lose them.
    expect(rows.filter((row) => !row['SI Debit'] && !row['SI Credit'] && !row['SF Debit'])).not.toEqual([]);
    const codes = rows.map(({ Cont }) => Cont);
    // Codes are sorted as text, on a copy, since sort changes the array it is called on.
    expect(codes).toEqual([...codes].sort());
    expect(codes).not.toContain('607');
  });

  test('every line of the journal, by date', async () => {
    const { name, content } = await load('export/jurnal');
    expect(name).toBe(`Jurnal_${company}.xlsx`);
    const rows = rowsOf(read(content), 'Jurnal');
    // The count and both sums together would show a batch lost or read twice within the long
    // entry.
    expect([rows.length, sum(rows, 'Debit'), sum(rows, 'Credit')]).toEqual(
      await stored('COUNT(*) AS a, SUM(debit_amount) AS b, SUM(credit_amount) AS c', 'transaction_lines'),
    );
    const dates = rows.map(({ Data }) => Number(Data));
    expect(dates).toEqual(dates.toSorted((a, b) => a - b));
    // A date, which workbooks keep as the days since the end of 1899.
    const firstDay = (Date.UTC(2025, 7, 1) - Date.UTC(1899, 11, 30)) / 86_400_000;
    // Months count from 0 in Date.UTC, so 7 is August, and the first day comes to 45870.
    expect(rows[0]).toMatchObject({ Data: firstDay, Cont: expect.any(String) });
  });

  // A credit note to a customer is marked so and lessens the sales.
  test.each([
    ['export/facturi', 'Cumpărări', 'purchase_invoice', '1'],
    [
      'export/facturi?tip=sales',
      'Vânzări',
      'sales_invoice',
      "CASE debit_credit_indicator WHEN 'D' THEN -1 ELSE 1 END",
    ],
  ])('%s', async (path, kind, table, sign) => {
    // The sign turns sales lines marked "D" negative: 500 sold and 100 credited make 400.
    // Purchases are added as they stand.
    const { name, content } = await load(path);
    expect(name).toBe(`Facturi_${kind}_${company}.xlsx`);
    const rows = rowsOf(read(content), `Facturi ${kind}`);
    expect([rows.length]).toEqual(await stored('COUNT(*) AS a', `${table}s`));
    expect(rows.map((row) => row['Nr. Factură'])).toContain('C&A 1');
    expect([sum(rows, 'Valoare'), sum(rows, 'TVA')]).toEqual(
      await stored(`SUM(amount * ${sign}) AS a, SUM(tax_amount * ${sign}) AS b`, `${table}_lines`),
    );
  });

  test('what the checks found, errors first and without markup', async () => {
    const { content } = await load('export/verificari');
    const rows = rowsOf(read(content), 'Verificări');
    expect([rows.length]).toEqual(await stored('COUNT(*) AS a', 'verificari'));
    const statuses = rows.map(({ Status }) => Status);
    expect(statuses.slice(0, 2)).toEqual(['eroare', 'eroare']);
    // The last error must come before the first warning, and the last warning before the first
    // "ok". If a kind were missing, indexOf would give -1 and the comparison would fail, so the
    // import has to produce all three.
    expect(statuses.lastIndexOf('eroare')).toBeLessThan(statuses.indexOf('avertisment'));
    expect(statuses.lastIndexOf('avertisment')).toBeLessThan(statuses.indexOf('ok'));
    // Neither tags such as <b> nor entities such as &amp; may be left in the text.
    expect(rows.map(({ Detalii }) => String(Detalii)).join()).not.toMatch(/<\/?\w|&\w+;/);
  });

  test('base and VAT per tax code, with their totals', async () => {
    const book = read((await load('export/taxe')).content);
    for (const [sheet, table, sign] of [
      ['Cumparari', 'purchase_invoice_lines', '1'],
      ['Vanzari', 'sales_invoice_lines', "CASE debit_credit_indicator WHEN 'D' THEN -1 ELSE 1 END"],
    ] as const) {
      const rows = rowsOf(book, sheet);
      // Takes the total row off first; otherwise the sums below would count every amount twice.
      const totals = rows.pop();
      expect(totals).toMatchObject({ 'Tax Type': 'TOTAL', Baza: sum(rows, 'Baza'), TVA: sum(rows, 'TVA') });
      expect([totals?.Baza, totals?.TVA]).toEqual(
        await stored(`SUM(amount * ${sign}) AS a, SUM(tax_amount * ${sign}) AS b`, table),
      );
    }
  });
});

test('the archive holds them all; what fails is named in it', async () => {
  const whole = await load('export/zip');
  expect(whole.name).toBe(`${company}_rapoarte.zip`);
  const files = [
    `Balanta_${company}.xlsx`,
    `Jurnal_${company}.xlsx`,
    `Facturi_Cumpărări_${company}.xlsx`,
    `Verificari_${company}.xlsx`,
    `Taxe_Cumparari_Vanzari_${company}.xlsx`,
    `${company}_raport_audit.pdf`,
  ];
  // Keys keep the order in which they were added, so this checks the order of the files in the
  // archive too.
  expect(Object.keys(await filesIn(whole.content))).toEqual(files);

  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // Without this table the tax workbook alone fails. The others must still arrive, with ERORI.txt
  // at the end naming the lost one in general words.
  await db.run('ALTER TABLE tax_table RENAME TO tax_table_away', []);
  try {
    const rest = await filesIn((await load('export/zip')).content);
    expect(Object.keys(rest)).toEqual([...files.filter((name) => !name.startsWith('Taxe')), 'ERORI.txt']);
    expect(rest['ERORI.txt']).toContain(`Taxe_Cumparari_Vanzari_${company}.xlsx: Eroare internă`);
  } finally {
    // Later tests use the same database, so the table gets its name back even if an expectation
    // fails.
    await db.run('ALTER TABLE tax_table_away RENAME TO tax_table', []);
  }
});

/**
 * Contents are turned into text, which is meaningful only for ERORI.txt; for the other files just
 * the names are used.
 */
async function filesIn(archive: Buffer): Promise<Record<string, string>> {
  const files: Record<string, string> = {};
  for await (const { name, content } of zipEntries(archive, 100_000_000)) files[name] = String(content);
  return files;
}

test('the printed reports', async () => {
  mkdirSync('test/e2e/pictures', { recursive: true });
  for (const [path, name] of [
    ['verificari/pdf', `Verificari_SAF-T_${company}.pdf`],
    ['raport-audit/pdf', `RaportAudit_${company}.pdf`],
  ] as const) {
    const report = await load(path);
    expect(report.name).toBe(name);
    // A PDF begins with these five characters, and latin1 reads each byte as one of them.
    expect(report.content.toString('latin1', 0, 5)).toBe('%PDF-');
    // Kept for looking at: "verificari/pdf" is written as verificari.pdf.
    writeFileSync(`test/e2e/pictures/${path.replace('/', '.')}`, report.content);
  }
});

test('half an import would pass for a whole one, and one without results for one in order', async () => {
  // Belongs to the same user, so that the token opens it and the refusals come from its state, not
  // from its owner.
  const half = await importFixture(db, auditFile(), { userId });
  // Each call changes only the columns it names, so the states build on one another: the third
  // still has unfinished = 'run' from the second.
  const statuses = async (state: string) => {
    await db.run(`UPDATE imports SET ${state} WHERE id = ?`, [half.importId]);
    const paths = [
      'export/jurnal',
      'raport/pdf',
      'bilant/xdp',
      'd390/preview',
      'd394/preview',
      'export/verificari',
      'export/zip',
      'verificari/pdf',
      'raport-audit/pdf',
    ];
    const replies = paths.map((path) =>
      fetch(`${base}/api/imports/${half.importId}/${path}`, {
        headers: { Authorization: `Bearer ${token}` },
      }),
    );
    // Promise.all keeps the order of the paths, whichever reply comes first, so the statuses can
    // be compared by position.
    return (await Promise.all(replies)).map(({ status }) => status);
  };
  expect(await statuses("status = 'processing'")).toEqual(Array(9).fill(409));
  // Stored, while its first checks run.
  expect(await statuses("status = 'imported', unfinished = 'run'")).toEqual([
    200, 200, 200, 200, 200, 409, 409, 409, 409,
  ]);
  expect(await statuses("status = 'error', total_accounts = 0")).toEqual(Array(9).fill(409));
});

test('only the owner gets them, and the trail says what was taken', async () => {
  const stranger = generateToken({ id: await createUser(db), email: 'ion@exemplu.ro', role: 'user' });
  for (const path of ['export/jurnal', 'export/zip', 'verificari/pdf', 'raport-audit/pdf']) {
    // Here the token travels in the address instead of the header. The answer is 404, so a
    // stranger does not learn that the import exists.
    const reply = await fetch(`${base}/api/imports/${importId}/${path}?token=${stranger}`);
    expect([reply.status, await reply.json()]).toEqual([404, { error: 'Import negăsit' }]);
  }
  // DISTINCT folds repeated downloads, such as the two archives, into one entry.
  const entries = () =>
    db.all('SELECT DISTINCT action, details FROM audit_log WHERE user_id = ? AND entity_id = ?', [
      userId,
      importId,
    ]);
  const about = 'Țesătoria & Fiii SRL, 8/2025';
  // Polled, as an entry may be written after its reply has gone out. Further entries are allowed;
  // these five must be among them.
  await expect.poll(entries).toEqual(
    expect.arrayContaining([
      { action: 'export_excel', details: `jurnal — ${about}` },
      { action: 'export_excel', details: `facturi_sales — ${about}` },
      { action: 'export_excel', details: `facturi_purchase — ${about}` },
      { action: 'export_zip', details: `Bulk export ZIP — ${about}` },
      { action: 'export_audit_pdf', details: about },
    ]),
  );
});
