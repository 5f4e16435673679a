import { getDatabase } from '../../../config/database.ts';
import { placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { prefixCondition, type Account } from '../../books/index.ts';

/** Without the interest, which stands on 168 and 5198 until it is paid. */
const loans = ['161', '162', '166', '167', '519'];
const interest = '5198';

/** Where the money came from, or whom the company still owes it, as with an invoice for leasing. */
const payers = ['40', '455', '46', '512', '531', '542', '581'];

/**
 * What a period's entries pay back of the company's loans. Their balances tell less: they move with the exchange rate, and
 * with every new loan.
 */
export async function repaidLoans(importId: number, guarantees: Account[]): Promise<number> {
  const db = getDatabase();
  const spared = new Set(guarantees.map(({ account_id }) => account_id));
  // Of the bare column, SQLite would walk an index of all lines.
  const entries = await db.all<{ id: number; account: string; repaid: number }>(
    `SELECT tranzactie_id + 0 AS id, account_id AS account, SUM(debit_amount) AS repaid FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', loans)} AND debit_amount <> 0
     GROUP BY tranzactie_id + 0, account_id`,
    [importId],
  );
  const repaid = new Map<number, number>();
  for (const entry of entries) {
    if (spared.has(entry.account) || entry.account.startsWith(interest)) continue;
    repaid.set(entry.id, (repaid.get(entry.id) ?? 0) + entry.repaid);
  }
  let total = 0;
  for await (const part of slicesInTurns(repaid)) {
    const payments = await db.all<{ id: number; paid: number }>(
      `SELECT tranzactie_id AS id, SUM(credit_amount) AS paid FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(part)}) AND ${prefixCondition('account_id', payers)}
       GROUP BY tranzactie_id`,
      part.map(([id]) => id),
    );
    for (const { id, paid } of payments) {
      const amount = repaid.get(id) ?? 0;
      // An entry may hold a whole day, and a payment that is taken back in red stands below zero.
      if (amount * paid > 0) total += Math.sign(amount) * Math.min(Math.abs(amount), Math.abs(paid));
    }
  }
  return Math.max(0, round2(total));
}
