import { extractCui } from '../../../../contract/companyCodes.ts';
import { getDatabase } from '../../../config/database.ts';
import { prefixCondition } from '../accountCodes.ts';

/** An entry that posts a sale. */
export interface PostedSale {
  id: number;
  transaction_id: string;
  transaction_date: string | null;
}

/**
 * A sale to another firm, which takes an invoice, where the file has no sales invoices at all; null where none is missing.
 * What a till sells names no firm.
 */
export async function missingSales(importId: number): Promise<PostedSale | null> {
  const db = getDatabase();
  const file = await db.get<{ cui: string | null; invoice: number | null }>(
    'SELECT cui, (SELECT MIN(id) FROM sales_invoices WHERE import_id = imports.id) AS invoice FROM imports WHERE id = ?',
    [importId],
  );
  if (!file || file.invoice !== null) return null;
  return db.get<PostedSale>(
    `SELECT entry.id, entry.transaction_id, entry.transaction_date
     FROM transaction_lines owed
     JOIN tranzactii entry ON entry.id = owed.tranzactie_id
     WHERE owed.import_id = ? AND ${prefixCondition('owed.account_id', ['411'])} AND owed.debit_amount > 0
       AND ${isFirm} AND owed.customer_id NOT LIKE ?
       AND owed.tranzactie_id IN (SELECT sold.tranzactie_id FROM transaction_lines sold
         WHERE sold.import_id = ? AND ${prefixCondition('sold.account_id', ['70'])} AND sold.credit_amount > 0)
     ORDER BY owed.id LIMIT 1`,
    [importId, `%${extractCui(file.cui) ?? '-'}`, importId],
  );
}

/** Two digits tell what a partner is: 00 a firm of this country, 01, 02, 05 and 06 one from abroad. */
const isFirm = `SUBSTR(owed.customer_id, 1, 2) IN ('00', '01', '02', '05', '06')`;
