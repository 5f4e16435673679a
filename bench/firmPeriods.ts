import { getDatabase } from '../server/config/database.ts';
import { ensureJournalTotals } from '../server/services/books/journal/journalTotals.ts';
import type { User } from './questions.ts';

const company = { cui: '23456783', name: 'Exemplu de Ani SRL' };
const monthCount = 36;
/** Of a month with a million journal lines. */
const invoiceCount = 100_000;

/** What reads the figures of all periods of a firm must answer within a second. */
const analyses = [
  `comparatie/${company.cui}/evolutie`,
  `comparatie/${company.cui}/dashboard`,
  `istoric-verificari/${company.cui}`,
  'comparatie/firme',
];

/** Milliseconds that a browser waits for the slowest analysis of three years of a large firm. */
export async function measureFirmPeriods(base: string, owner: User): Promise<number> {
  for (let month = 0; month < monthCount; month += 1) await storeMonth(owner.id, month);
  const headers = { Authorization: `Bearer ${owner.token}` };
  let longest = 0;
  for (const path of analyses) {
    const start = performance.now();
    const reply = await fetch(`${base}/api/${path}`, { headers });
    await reply.text();
    if (!reply.ok) throw new Error(`${path}: ${reply.status}`);
    longest = Math.max(longest, performance.now() - start);
  }
  return longest;
}

/** The analyses read stored totals: journal and invoices may stay empty. */
async function storeMonth(userId: number, number: number): Promise<void> {
  const db = getDatabase();
  const [year, month] = [2023 + Math.floor(number / 12), 1 + (number % 12)];
  const { lastInsertRowid: importId } = await db.run(
    `INSERT INTO imports (user_id, filename, cui, company_name, perioada, data_import, status, total_journal_entries,
       total_invoices, total_sales_invoices, errors_count, ok_count, period_start, period_start_year, period_end, period_end_year)
     VALUES (?, 'luna.xml', ?, ?, ?, '2025-12-10T08:00:00.000Z', 'verified', 1, ?, ?, 3, 90, ?, ?, ?, ?)`,
    [
      ...[userId, company.cui, company.name, `${month}/${year} - ${month}/${year}`],
      ...[invoiceCount, invoiceCount],
      ...[month, year, month, year],
    ],
  );
  await ensureJournalTotals(importId);
  const accounts = Array.from({ length: 2000 }, (_, i) => `${roots[i % roots.length]}.${i}`);
  await db.bulkInsert(
    'conturi',
    ['import_id', 'account_id', 'opening_debit_balance', 'closing_debit_balance'],
    accounts.map((account, i) => [importId, account, i, i + 1]),
  );
  await db.bulkInsert(
    'rulaje_fara_inchidere',
    ['import_id', 'account_id', 'rulaj_debit', 'rulaj_credit'],
    accounts.map((account, i) => [importId, account, i * number, i]),
  );
}

const roots = ['4111', '401', '4426', '4427', '5121', '5311', '607', '628', '641', '704', '707'];
