import { getDatabase } from '../../../config/database.ts';
import { foreignVatCodes } from '../../../data/taxCodes.ts';
import { placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { prefixCondition } from '../accountCodes.ts';
import { slices } from '../slices.ts';

const vatAccounts = { collected: '4427', deductible: '4426' };

/**
 * The VAT of other states that stands on the accounts of the Romanian one. Most firms owe it on an account of its own, some
 * on an analytic of 4427.
 */
export async function foreignVat(importId: number): Promise<Record<keyof typeof vatAccounts, number>> {
  const found = { collected: 0, deductible: 0 };
  const db = getDatabase();
  const codes = `line.tax_code IN (${placeholders(foreignVatCodes)})`;
  const listed = await db.get(`SELECT id FROM tax_table AS line WHERE import_id = ? AND ${codes} LIMIT 1`, [
    importId,
    ...foreignVatCodes,
  ]);
  if (!listed) return found;
  const entries = new Set<number>();
  for await (const rows of slices<{ entry: number }>(importId, {
    select: 'DISTINCT line.tranzactie_id AS entry',
    from: 'transaction_lines',
    where: `${codes} AND line.tranzactie_id IS NOT NULL`,
    parameters: [...foreignVatCodes],
  })) {
    for (const { entry } of rows) entries.add(entry);
  }
  for await (const ids of slicesInTurns(entries)) {
    for (const [side, account] of Object.entries(vatAccounts) as [keyof typeof vatAccounts, string][]) {
      const sign = side === 'collected' ? 1 : -1;
      const isVat = prefixCondition('line.account_id', [account]);
      const stated = (ofCodes: string) => `SUM(CASE WHEN ${ofCodes} AND NOT ${isRepeated} THEN
        CASE WHEN line.credit_amount < line.debit_amount THEN -ABS(line.tax_amount) ELSE ABS(line.tax_amount) END
        ELSE 0 END)`;
      const sums = await db.all<{ posted: number; foreign_vat: number; own_vat: number }>(
        `SELECT SUM(CASE WHEN ${isVat} THEN line.credit_amount - line.debit_amount ELSE 0 END) AS posted,
           ${stated(codes)} AS foreign_vat, ${stated(`NOT ${codes}`)} AS own_vat
         FROM transaction_lines AS line WHERE line.tranzactie_id IN (${placeholders(ids)})
         GROUP BY line.tranzactie_id`,
        [...foreignVatCodes, ...foreignVatCodes, ...ids],
      );
      for (const { posted, foreign_vat, own_vat } of sums) {
        // The entry may hold Romanian VAT beside it, as where a day is one entry.
        if (round2(posted - own_vat - foreign_vat) === 0) found[side] += sign * foreign_vat;
      }
    }
  }
  return found;
}

/** Partners, money and VAT only repeat the tax of what was sold or bought. */
const isRepeated = prefixCondition('line.account_id', ['40', '41', '44', '5']);
