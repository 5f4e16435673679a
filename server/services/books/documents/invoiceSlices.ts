import type { Months } from '../../../../contract/declaredMonths.ts';
import { columnSlices, slices, type SliceQuery } from '../slices.ts';
import { ensureDocumentSums } from './documentSums.ts';
import { invoiceTables, type InvoiceKind } from './invoiceTables.ts';

/**
 * Parts of a statement over what the invoices come to: a `line` for each account and tax code of an `invoice`, with
 * `base`, `vat` and what the partner owes for them (`owed`), all below zero where something is taken back.
 */
export interface InvoiceQuery extends Omit<SliceQuery, 'from' | 'key' | 'join'> {
  /** Null for all. */
  months?: Months | null;
}

export async function* invoiceSlices<T>(
  importId: number,
  kind: InvoiceKind,
  query: InvoiceQuery,
): AsyncGenerator<T[]> {
  await ensureDocumentSums(importId);
  yield* slices<T>(importId, overSums(kind, query));
}

/** The same column by column. */
export async function* invoiceColumns<T>(
  importId: number,
  kind: InvoiceKind,
  names: readonly (keyof T & string)[],
  query: InvoiceQuery,
) {
  await ensureDocumentSums(importId);
  yield* columnSlices<T>(importId, names, overSums(kind, query));
}

function overSums(kind: InvoiceKind, { months, where, parameters = [], ...query }: InvoiceQuery): SliceQuery {
  const { invoices, sums } = invoiceTables[kind];
  const ofPeriod = months && ofMonths('invoice', months);
  // Many statements do without the invoice itself, which costs as much as the sums.
  const { select, groupBy } = query;
  const isNamed = [select, where, groupBy, ofPeriod?.where].some((part) => part?.includes('invoice.'));
  return {
    ...query,
    from: sums,
    key: 'invoice_id',
    join: isNamed ? `JOIN ${invoices} invoice ON invoice.id = line.invoice_id` : '',
    where: [where, ofPeriod?.where].filter(Boolean).join(' AND '),
    parameters: [...parameters, ...(ofPeriod?.parameters ?? [])],
  };
}

/**
 * For statements that join the invoices of their lines, or the transactions: what was booked in these months. The date
 * tells where the file names no period.
 */
export function ofMonths(joined: 'invoice' | 'entry', { first, last }: Months) {
  const date = `${joined}.${joined === 'invoice' ? 'invoice_date' : 'transaction_date'}`;
  const month = `CASE WHEN ${joined}.period BETWEEN 1 AND 12 AND ${joined}.period_year > 0
    THEN ${joined}.period_year * 12 + ${joined}.period
    ELSE SUBSTR(${date}, 1, 4) * 12 + SUBSTR(${date}, 6, 2) END`;
  return { where: `${month} BETWEEN ? AND ?`, parameters: [first, last] };
}
