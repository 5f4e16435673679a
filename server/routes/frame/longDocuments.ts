import { placesOfLarge } from '../../base/work/places.ts';
import type { Places } from '../../base/work/placesFor.ts';
import { getDatabase } from '../../config/database.ts';

/** What documents list, and the tables that are read for it row by row. */
const tablesOf = {
  accounts: ['conturi'],
  journal: ['transaction_lines'],
  purchase: ['purchase_invoices', 'purchase_invoice_sums'],
  sales: ['sales_invoices', 'sales_invoice_sums'],
  findings: ['verificari'],
  operations: ['d394_operatiuni'],
  results: ['d394_verificari'],
} as const;

export type Listed = keyof typeof tablesOf;

/**
 * The places that a document of this import or declaration takes first where it is long, whoever asks for it: long ones
 * leave the others to everybody's short ones.
 */
export async function placeOfDocument(id: number, ...lists: Listed[]): Promise<Places | undefined> {
  for (const table of lists.flatMap((list) => tablesOf[list]))
    if (await isLong(table, id)) return placesOfLarge.exports;
}

/** Nobody counts further than that. */
const mostOfShort = 20_000;

async function isLong(table: string, id: number): Promise<boolean> {
  const sql = `SELECT import_id FROM ${table} WHERE import_id = ? LIMIT 1 OFFSET ${mostOfShort}`;
  return (await getDatabase().get(sql, [id])) !== null;
}
