/*
 * Gathers the figures shown for one import: its record, the counts of check results per category,
 * and the totals of opening balances, closing balances and journal turnover. The journal totals
 * are ensured before anything else is read, since a later query sums them. Both sets of sums use
 * the same account filter, so they cover the same accounts.
 */
import type { CategoryCounts, ImportSummary } from '../../../../contract/importViews.ts';
import { getDatabase } from '../../../config/database.ts';
import { ensureJournalTotals } from '../journal/journalTotals.ts';
import { importRecord } from '../record.ts';

/** Of accounts whose debits equal their credits: see `isDoubleEntry`. */
const isDoubleEntry = `(account_id NOT LIKE '8%' AND account_id NOT LIKE '9%'
  OR account_id LIKE '891%' OR account_id LIKE '892%')`;

export async function importSummary(importId: number): Promise<ImportSummary> {
  const db = getDatabase();
  // Awaited ahead of the queries, so that the sum over `rulaje` further down finds the totals in
  // place.
  await ensureJournalTotals(importId);
  // SUM over no rows is NULL; COALESCE makes it 0, so an import without accounts still gets
  // numbers.
  const balanceTotals = await db.get<ImportSummary['balanceTotals']>(
    `SELECT COALESCE(SUM(opening_debit_balance), 0) AS total_si_debit,
       COALESCE(SUM(opening_credit_balance), 0) AS total_si_credit,
       COALESCE(SUM(closing_debit_balance), 0) AS total_sf_debit,
       COALESCE(SUM(closing_credit_balance), 0) AS total_sf_credit
     FROM conturi WHERE import_id = ? AND ${isDoubleEntry}`,
    [importId],
  );
  const journalTotals = await db.get<ImportSummary['journalTotals']>(
    `SELECT COALESCE(SUM(rulaj_debit), 0) AS total_debit, COALESCE(SUM(rulaj_credit), 0) AS total_credit
     FROM rulaje WHERE import_id = ? AND ${isDoubleEntry}`,
    [importId],
  );
  return {
    import: await importRecord(importId),
    categories: await categoryCounts(importId),
    balanceTotals: balanceTotals ?? {
      total_si_debit: 0,
      total_si_credit: 0,
      total_sf_debit: 0,
      total_sf_credit: 0,
    },
    journalTotals: journalTotals ?? { total_debit: 0, total_credit: 0 },
  };
}

function categoryCounts(importId: number): CategoryCounts[] | Promise<CategoryCounts[]> {
  // The status is written straight into the SQL, so pass fixed words only, never input. `total`
  // below adds up the rows of every status, not just these three.
  const having = (status: string) => `SUM(CASE WHEN status = '${status}' THEN results ELSE 0 END)`;
  return getDatabase().all<CategoryCounts>(
    `SELECT categorie, ${having('eroare')} AS erori, ${having('avertisment')} AS avertismente,
       ${having('ok')} AS ok, SUM(results) AS total
     FROM result_counts WHERE import_id = ? GROUP BY categorie ORDER BY categorie`,
    [importId],
  );
}
