import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2, sumOf } from '../../../../utils/money.ts';
import { common } from '../figures.ts';
import { groupedBy, isGuarantee, placeholders, prefixCondition, type Run } from '../shared.ts';

/**
 * What is taken off the account of leasing for money or a supplier's invoice. Deposits and loans without interest stand
 * there too, and a debt in euro is valued anew each month. In the month in which a lease begins its advance is paid, which
 * bears no interest.
 */
export async function leaseInstalments({
  db,
  importId,
  books,
}: Pick<Run, 'db' | 'importId' | 'books'>): Promise<number> {
  const guarantees = new Set(
    (await books.chartOfAccounts()).filter(isGuarantee).map((one) => one.account_id),
  );
  const lines = await db.all<Line>(
    `SELECT line.tranzactie_id AS entry, SUBSTR(entry.transaction_date, 1, 7) AS month, line.account_id,
       line.debit_amount AS settled, line.credit_amount AS owed
     FROM transaction_lines AS line JOIN tranzactii AS entry ON entry.id = line.tranzactie_id
     WHERE line.import_id = ? AND ${prefixCondition('line.account_id', ['167'])}`,
    [importId],
  );
  const entries = groupedBy(
    lines.filter(({ account_id }) => !guarantees.has(account_id)),
    ({ entry }) => entry,
  );
  const paid = new Map<string | null, number>();
  const begunIn = new Set<string | null>();
  for await (const part of slicesInTurns(entries.keys())) {
    const others = await db.all<{ entry: number; payment: number; asset: number }>(
      `SELECT tranzactie_id AS entry,
         SUM(CASE WHEN ${prefixCondition('account_id', ['40', '46', '5'])} THEN credit_amount ELSE 0 END) AS payment,
         SUM(CASE WHEN ${prefixCondition('account_id', ['2', '404'])} THEN debit_amount ELSE 0 END) AS asset
       FROM transaction_lines WHERE tranzactie_id IN (${placeholders(part)}) GROUP BY tranzactie_id`,
      part,
    );
    for (const { entry, payment, asset } of others) {
      const own = entries.get(entry) ?? [];
      const month = own[0]?.month ?? null;
      paid.set(month, (paid.get(month) ?? 0) + common(sumOf(own, 'settled'), payment));
      if (common(sumOf(own, 'owed'), asset) > 0) begunIn.add(month);
    }
  }
  return round2([...paid].reduce((sum, [month, amount]) => (begunIn.has(month) ? sum : sum + amount), 0));
}

interface Line {
  entry: number;
  month: string | null;
  account_id: string;
  settled: number;
  owed: number;
}
