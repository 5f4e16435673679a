/*
 * Times two pages for an owner of many firms, after writing the imports behind them straight into
 * the tables. measurePortfolio first calls storeFirms, then sends its requests one by one and
 * keeps the slowest. As storeFirms writes through getDatabase, this must run in a process that
 * uses the same database as the server at base.
 */
import { getDatabase, type Value } from '../server/config/database.ts';
import { ensureJournalTotals } from '../server/services/books/journal/journalTotals.ts';
import { slicesOf } from '../server/utils/lists.ts';
import { companyCode } from '../test/fixtures/auditFile.ts';
import type { User } from './questions.ts';

const accounts = [
  ...['1012', '117', '121', '4423', '4551', '5121.1', '5121.2', '5311', '641', '707'],
  ...Array.from({ length: 190 }, (_, n) => `4111.${n}`),
];

/**
 * Milliseconds that a browser waits for the synthesis or the portfolio of that many firms with three years of monthly
 * files, the longest of three requests. No registry answers.
 */
export async function measurePortfolio(base: string, owner: User, firms = 60): Promise<number> {
  // The owner should have no imports beforehand: storeFirms gives rows to every import of this
  // user, and the check below expects exactly as many firms as are stored here.
  await storeFirms(owner.id, firms);
  const headers = { Authorization: `Bearer ${owner.token}` };
  let longest = 0;
  for (const path of ['sinteza-firme', 'portofoliu']) {
    for (let request = 0; request < 3; request += 1) {
      const start = performance.now();
      const reply = await fetch(`${base}/api/${path}`, { headers });
      const { firme, clienti } = (await reply.json()) as Record<string, unknown[] | undefined>;
      // Taken after json(), so reading and parsing the body count as waiting.
      longest = Math.max(longest, Math.round(performance.now() - start));
      const shown = (firme ?? clienti)?.length;
      if (shown !== firms) throw new Error(`${path}: ${reply.status}, ${shown} firme`);
    }
  }
  return longest;
}

async function storeFirms(userId: number, firms: number): Promise<void> {
  const db = getDatabase();
  // January 2023 to December 2025: n = 13 gives 2024 and 2. With 60 firms that makes 2160 imports.
  const months = Array.from({ length: 36 }, (_, n) => [2023 + Math.floor(n / 12), (n % 12) + 1] as const);
  await db.bulkInsert(
    'imports',
    // prettier-ignore
    ['user_id', 'filename', 'cui', 'company_name', 'data_import', 'status', 'period_start', 'period_start_year',
      'period_end', 'period_end_year', 'total_journal_entries', 'total_invoices'],
    Array.from({ length: firms }, (_, firm) =>
      months.map(([year, month]): Value[] => {
        // One code for all 36 imports of a firm; the next firm's is built from a number 37 higher.
        const cui = companyCode(8_000_000 + firm * 37);
        const about = [userId, 'f.xml', cui, `Clientul ${firm} SRL`, '2026-01-10T08:00:00.000Z', 'verified'];
        return [...about, month, year, month, year, 500, 150];
      }),
    ).flat(),
  );
  const files = await db.all<{ id: number }>('SELECT id FROM imports WHERE user_id = ? ORDER BY id', [
    userId,
  ]);
  const [first] = files;
  if (!first) throw new Error('No imports');
  // What one import without a journal was given holds for the others too.
  await ensureJournalTotals(first.id);
  const totals = await db.get<{ journal_totals: number }>('SELECT journal_totals FROM imports WHERE id = ?', [
    first.id,
  ]);
  await db.run('UPDATE imports SET journal_totals = ? WHERE user_id = ?', [
    totals?.journal_totals ?? null,
    userId,
  ]);
  // Slices keep the arrays small: 50 files with 200 accounts each are 10,000 rows per insert into
  // conturi, out of 432,000 for 60 firms.
  for (const slice of slicesOf(files, 50)) {
    const rows = <Row>(ofFile: (id: number) => Row[]) => slice.flatMap(({ id }) => ofFile(id));
    // Odd positions close with a debit of 500 and even ones with a credit, 100 of each, so both
    // sides of a file come to 50,000.
    await db.bulkInsert(
      'conturi',
      ['import_id', 'account_id', 'closing_debit_balance', 'closing_credit_balance'],
      rows((id) => accounts.map((account, n): Value[] => [id, account, n % 2 ? 500 : 0, n % 2 ? 0 : 500])),
    );
    await db.bulkInsert(
      'rulaje_fara_inchidere',
      ['import_id', 'account_id', 'rulaj_debit', 'rulaj_credit'],
      rows((id) => accounts.slice(0, 60).map((account): Value[] => [id, account, 300, 700])),
    );
    await db.bulkInsert(
      'sales_invoices',
      ['import_id', 'invoice_no', 'customer_id', 'invoice_date'],
      rows((id) => Array.from({ length: 100 }, (_, n): Value[] => [id, String(n), '0012', '2025-01-15'])),
    );
  }
}
