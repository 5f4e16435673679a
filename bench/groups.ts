/*
 * Times the group report over HTTP for ten firms that trade with each other. The firms, their
 * imports and invoices are put straight into the database; the group itself is made through the
 * API, as a user would. Each sale within the group is stored twice, by the seller and by the buyer
 * under the same number, so that the report has pairs to compare. January is built row by row and
 * serves as the source from which repeat copies the other eleven months.
 */
import { getDatabase, type Value } from '../server/config/database.ts';
import { ensureDocumentSums } from '../server/services/books/documents/documentSums.ts';
import { ensureJournalTotals } from '../server/services/books/journal/journalTotals.ts';
import { companyCode } from '../test/fixtures/auditFile.ts';
import { longestHoldDuring } from './products.ts';
import type { User } from './questions.ts';

const codes = Array.from({ length: 10 }, (_, firm) => companyCode(7_000_000 + firm * 37));
const months = Array.from({ length: 12 }, (_, index) => index + 1);

/** Invoices a month, each of three lines: as many as go with a million lines of the journal, and a small firm's. */
const largest = { sales: 110_000, purchase: 50_000 };
/**
 * The first firm alone has the largest size, the other nine have this one.
 */
const usual = { sales: 600, purchase: 300 };
const sizeOf = (cui: string) => (cui === codes[0] ? largest : usual);
/** One sale in so many stays within the group. */
const perMember = 50;

/**
 * Milliseconds that a browser waits for the report of ten firms with a year of files, the longest of three requests, and
 * that others wait meanwhile. The journals themselves are never read, only what the import makes of them.
 */
export async function measureGroupReport(
  base: string,
  owner: User,
): Promise<{ groupReport: number; groupHold: number }> {
  await storeFirms(owner.id);
  const headers = { Authorization: `Bearer ${owner.token}`, 'Content-Type': 'application/json' };
  const ask = async (method: 'GET' | 'POST', path: string, body?: object) => {
    // Without a body, JSON.stringify returns undefined and fetch sends none, as a GET requires.
    const reply = await fetch(`${base}/api/grupuri${path}`, { method, headers, body: JSON.stringify(body) });
    const answer = (await reply.json()) as { id: number; facturi_comparate: number };
    if (!reply.ok) throw new Error(`${path}: ${reply.status}`);
    return answer;
  };
  const { id } = await ask('POST', '', { nume: 'Măsurători' });
  for (const cui of codes) await ask('POST', `/${id}/firme`, { cui });
  let groupReport = 0;
  const groupHold = await longestHoldDuring(async () => {
    for (let request = 0; request < 3; request += 1) {
      const start = performance.now();
      const { facturi_comparate } = await ask('GET', `/${id}/raport?an=2025&luna=12`);
      groupReport = Math.max(groupReport, performance.now() - start);
      // A report that finds nothing to compare would be quick and its time meaningless.
      if (facturi_comparate === 0) throw new Error('Raportul nu a comparat nicio factură');
    }
  });
  return { groupReport, groupHold };
}

/** January is written, the other months are copied within the database, which takes a tenth of the time. */
async function storeFirms(userId: number): Promise<void> {
  const sales = codes.flatMap((seller) => {
    const others = codes.filter((code) => code !== seller);
    // The partners take turns among the other nine firms. The largest firm has 110,000 / 50 =
    // 2,200 such sales, numbered 0, 50, 100 and so on; a usual one has 12.
    return Array.from({ length: sizeOf(seller).sales / perMember }, (_, n) => ({
      seller,
      buyer: others[n % others.length] ?? '',
      number: n * perMember,
    }));
  });
  await getDatabase().manyWrites(async () => {
    for (const cui of codes) {
      const trade = {
        sales: sales.filter(({ seller }) => seller === cui).map((sale) => ({ ...sale, partner: sale.buyer })),
        purchase: sales
          .filter(({ buyer }) => buyer === cui)
          .map((sale) => ({ ...sale, partner: sale.seller })),
      };
      // January must be complete before the loop below, which copies its rows by the import id
      // returned here.
      const january = await storeJanuary(await storeImport(userId, cui, 1), sizeOf(cui), trade);
      for (const month of months.slice(1))
        await repeat(january, await storeImport(userId, cui, month), month);
    }
  });
}

async function storeImport(userId: number, cui: string, month: number): Promise<number> {
  const { lastInsertRowid } = await getDatabase().run(
    `INSERT INTO imports (user_id, filename, cui, company_name, data_import, status, period_start, period_start_year,
       period_end, period_end_year) VALUES (?, 'f.xml', ?, ?, '2026-01-10T08:00:00.000Z', 'verified', ?, 2025, ?, 2025)`,
    [userId, cui, `Firma ${cui} SRL`, month, month],
  );
  return lastInsertRowid;
}

const sides = [
  ['sales', 'customer', '707'],
  ['purchase', 'supplier', '607'],
] as const;

async function storeJanuary(
  importId: number,
  size: typeof usual,
  trade: Record<'sales' | 'purchase', { partner: string; number: number }[]>,
): Promise<number> {
  const db = getDatabase();
  // Accounts 1010 to 5000 in steps of ten, in turn with 500 in credit and 500 in debit, so that
  // the balances add up to zero.
  await db.bulkInsert(
    'conturi',
    ['import_id', 'account_id', 'closing_debit_balance', 'closing_credit_balance'],
    Array.from({ length: 400 }, (_, n): Value[] => [
      importId,
      String(1010 + n * 10),
      n % 2 ? 500 : 0,
      n % 2 ? 0 : 500,
    ]),
  );
  for (const [kind, partner, account] of sides) {
    // Partners outside the group, one for every 30 invoices. They start from numbers between 1,000
    // and 4,666, the group's own codes from 7,000,000 upwards.
    const strangers = Array.from({ length: Math.ceil(size[kind] / 30) }, (_, n) => companyCode(n + 1000));
    await db.bulkInsert(
      `${partner}s`,
      ['import_id', `${partner}_id`, 'registration_number', 'tax_registration_number', 'name'],
      [...codes, ...strangers].map((code) => [
        importId,
        `00${code}`,
        `00${code}`,
        `RO${code}`,
        `Firma ${code} SRL`,
      ]),
    );
    // Sales within the group hold the multiples of 50, so those to strangers leave them out: 12 +
    // 588 make the 600 of a usual firm. Purchases from strangers keep every number and come on top
    // of those from the group, since different sellers may use the same number.
    const invoices = [
      ...trade[kind],
      ...Array.from({ length: size[kind] }, (_, number) => number)
        .filter((number) => kind === 'purchase' || number % perMember > 0)
        .map((number) => ({ number, partner: strangers[number % strangers.length] ?? '' })),
    ];
    await db.bulkInsert(
      `${kind}_invoices`,
      ['import_id', 'invoice_no', `${partner}_id`, 'invoice_date'],
      invoices.map(({ number, partner: code }) => [importId, String(number), `00${code}`, '2025-01-15']),
    );
    // The lines need the ids that the database gave to the invoices, so these are read back after
    // the insert.
    const stored = await db.all<{ id: number; invoice_no: string }>(
      `SELECT id, invoice_no FROM ${kind}_invoices WHERE import_id = ? ORDER BY id`,
      [importId],
    );
    await db.bulkInsert(
      `${kind}_invoice_lines`,
      ['import_id', 'invoice_id', 'invoice_no', 'account_id', 'amount', 'tax_amount'],
      stored.flatMap(({ id, invoice_no }) =>
        [100, 200, 300].map((amount) => [importId, id, invoice_no, account, amount, amount * 0.21]),
      ),
    );
  }
  // The totals are worked out from the stored rows, so this comes after the last insert; the same
  // holds at the end of repeat.
  await ensureJournalTotals(importId);
  await ensureDocumentSums(importId);
  return importId;
}

/** The same books for another month, with invoices numbered on. */
async function repeat(january: number, importId: number, month: number): Promise<void> {
  const db = getDatabase();
  // Each column is paired with the SQL expression that fills it. The values must follow the order
  // of the question marks in those expressions; the new import goes before them and January's
  // after.
  const copy = (table: string, columns: Record<string, string>, ...values: Value[]) =>
    db.run(
      `INSERT INTO ${table} (import_id, ${Object.keys(columns).join(', ')})
       SELECT ?, ${Object.values(columns).join(', ')} FROM ${table} WHERE import_id = ?`,
      [importId, ...values, january],
    );
  const same = (...columns: string[]) => Object.fromEntries(columns.map((column) => [column, column]));
  await copy('conturi', same('account_id', 'closing_debit_balance', 'closing_credit_balance'));
  for (const [kind, partner] of sides) {
    await copy(
      `${partner}s`,
      same(`${partner}_id`, 'registration_number', 'tax_registration_number', 'name'),
    );
    // The smallest id of January, but the next free id of the whole table, which other firms and
    // months share.
    const ids = await db.get<{ first: number; next: number }>(
      `SELECT (SELECT MIN(id) FROM ${kind}_invoices WHERE import_id = ?) AS first,
         (SELECT MAX(id) + 1 FROM ${kind}_invoices) AS next`,
      [january],
    );
    // If January's ids begin at 1 and the table ends at 7,200, the shift is 7,200 and the copies
    // begin at 7,201. Invoices and their lines are moved by the same shift, which keeps each line
    // with its invoice without reading ids back.
    const on = (ids?.next ?? 0) - (ids?.first ?? 0);
    const numbered = { invoice_no: 'invoice_no + ?' };
    // Invoice 50 becomes 3000050 in March, for seller and buyer alike, so the pairs still match.
    // January's numbers stay below a million, so months cannot overlap.
    const further = month * 1_000_000;
    await copy(
      `${kind}_invoices`,
      { id: 'id + ?', ...numbered, ...same(`${partner}_id`), invoice_date: '?' },
      ...[on, further, `2025-${String(month).padStart(2, '0')}-15`],
    );
    await copy(
      `${kind}_invoice_lines`,
      { invoice_id: 'invoice_id + ?', ...numbered, ...same('account_id', 'amount', 'tax_amount') },
      ...[on, further],
    );
  }
  await ensureJournalTotals(importId);
  await ensureDocumentSums(importId);
}
