import { round2, sumOf } from '../../../../utils/money.ts';
import { common } from '../figures.ts';
import { groupedBy, isGuarantee, placeholders, prefixCondition, slicesOf, type Run } from '../shared.ts';

/**
 * What is taken off the account of leasing for money or a supplier's invoice. Deposits and loans without interest stand
 * there too, and a debt in euro is valued anew each month.
 */
export async function leaseInstalments({
  db,
  importId,
  books,
}: Pick<Run, 'db' | 'importId' | 'books'>): Promise<number> {
  const guarantees = new Set(
    (await books.chartOfAccounts()).filter(isGuarantee).map((one) => one.account_id),
  );
  const lines = await db.all<{ entry: number; account_id: string; amount: number }>(
    `SELECT tranzactie_id AS entry, account_id, debit_amount AS amount FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', ['167'])} AND debit_amount <> 0
       AND tranzactie_id IS NOT NULL`,
    [importId],
  );
  const settled = groupedBy(
    lines.filter(({ account_id }) => !guarantees.has(account_id)),
    ({ entry }) => entry,
  );
  let instalments = 0;
  for (const entries of slicesOf([...settled.keys()], 500)) {
    const payments = await db.all<{ entry: number; amount: number }>(
      `SELECT tranzactie_id AS entry, SUM(credit_amount) AS amount FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(entries)}) AND ${prefixCondition('account_id', ['40', '46', '5'])}
       GROUP BY tranzactie_id`,
      entries,
    );
    for (const { entry, amount } of payments) {
      instalments += common(sumOf(settled.get(entry) ?? [], 'amount'), amount);
    }
  }
  return round2(instalments);
}
