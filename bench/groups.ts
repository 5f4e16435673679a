import { getDatabase, type Value } from '../server/config/database.ts';
import { ensureJournalTotals } from '../server/services/books/journalTotals.ts';
import { companyCode } from '../test/fixtures/auditFile.ts';
import type { User } from './server.ts';

const codes = Array.from({ length: 10 }, (_, firm) => companyCode(7_000_000 + firm * 37));
const months = Array.from({ length: 12 }, (_, index) => index + 1);

/**
 * Milliseconds that a browser waits for the report of ten firms with a year of files, the longest of three requests. One
 * of the firms invoices as much a month as goes with a million journal lines; the journal itself is never read.
 */
export async function measureGroupReport(
  base: string,
  owner: User,
  invoicesOfLargest = 100_000,
): Promise<number> {
  for (const [firm, cui] of codes.entries()) {
    const size = firm === 0 ? invoicesOfLargest : Math.min(1000, invoicesOfLargest);
    for (const month of months) await storeMonth(owner.id, cui, month, size);
  }
  const headers = { Authorization: `Bearer ${owner.token}`, 'Content-Type': 'application/json' };
  const ask = async (method: 'GET' | 'POST', path: string, body?: object) => {
    const reply = await fetch(`${base}/api/grupuri${path}`, { method, headers, body: JSON.stringify(body) });
    const answer = (await reply.json()) as { id: number; facturi_comparate: number };
    if (!reply.ok) throw new Error(`${path}: ${reply.status}`);
    return answer;
  };
  const { id } = await ask('POST', '', { nume: 'Măsurători' });
  for (const cui of codes) await ask('POST', `/${id}/firme`, { cui });
  let longest = 0;
  for (let request = 0; request < 3; request += 1) {
    const start = performance.now();
    const { facturi_comparate } = await ask('GET', `/${id}/raport?an=2025&luna=12`);
    longest = Math.max(longest, Math.round(performance.now() - start));
    if (facturi_comparate === 0) throw new Error('Raportul nu a comparat nicio factură');
  }
  return longest;
}

/** One invoice in fifty stays within the group. */
async function storeMonth(userId: number, cui: string, month: number, count: number): Promise<void> {
  const db = getDatabase();
  const { lastInsertRowid: importId } = await db.run(
    `INSERT INTO imports (user_id, filename, cui, company_name, data_import, status, period_start, period_start_year,
       period_end, period_end_year) VALUES (?, 'f.xml', ?, ?, '2026-01-10T08:00:00.000Z', 'verified', ?, 2025, ?, 2025)`,
    [userId, cui, `Firma ${cui} SRL`, month, month],
  );
  const others = codes.filter((code) => code !== cui);
  const partners = [
    ...others,
    ...Array.from({ length: Math.ceil(count / 30) }, (_, n) => companyCode(n + 1000)),
  ];
  const partnerOf = (n: number) =>
    partners[n % 50 === 0 ? (n / 50) % 9 : 9 + (n % (partners.length - 9))] ?? '';
  const date = `2025-${String(month).padStart(2, '0')}-15`;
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
  for (const [kind, partner, account] of [
    ['sales', 'customer', '707'],
    ['purchase', 'supplier', '607'],
  ] as const) {
    await db.bulkInsert(
      `${partner}s`,
      ['import_id', `${partner}_id`, 'registration_number', 'tax_registration_number', 'name'],
      partners.map((code) => [importId, `00${code}`, `00${code}`, `RO${code}`, `Firma ${code} SRL`]),
    );
    const numbers = Array.from({ length: count }, (_, n) => n);
    await db.bulkInsert(
      `${kind}_invoices`,
      ['import_id', 'invoice_no', `${partner}_id`, 'invoice_date'],
      numbers.map((n) => [importId, `${month}-${n}`, `00${partnerOf(n)}`, date]),
    );
    const invoices = await db.all<{ id: number; invoice_no: string }>(
      `SELECT id, invoice_no FROM ${kind}_invoices WHERE import_id = ?`,
      [importId],
    );
    await db.bulkInsert(
      `${kind}_invoice_lines`,
      ['import_id', 'invoice_id', 'invoice_no', 'account_id', 'amount', 'tax_amount'],
      invoices.map(({ id, invoice_no }) => [importId, id, invoice_no, account, 100, 21]),
    );
  }
  await ensureJournalTotals(importId);
}
