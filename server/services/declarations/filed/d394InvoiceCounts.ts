/*
 * Counts the distinct invoices of each row so that an invoice shared by rows of one partner goes
 * to a single row. Every row first gets a set of its invoices; those found in several rows are
 * then weighed by reading the lines of the books again, and taken out of the sets of all but the
 * heaviest row. The sets are changed in place, so their sizes are read only at the very end.
 */
import { addTo, groupedBy } from '../../../utils/lists.ts';
import { inTurns } from '../../../utils/longLists.ts';
import type { Books, InvoiceKind } from '../../books/index.ts';
import type { CodedSum } from '../booked/chargedVat.ts';
import { withRates } from '../booked/uncodedVat.ts';

/** The invoices of a row that stand under one tax code. */
export interface InvoicedPart {
  code: string;
  invoices: ReadonlySet<number>;
}

interface Row {
  key: string;
  /** Whose it is: nobody else's rows hold the same invoices. */
  partner: string;
  parts: InvoicedPart[];
}

/** How many invoices each row has, by its key: one that stands in several counts in that with most of its VAT. */
export async function invoiceCounts(
  books: Books,
  kind: InvoiceKind,
  rows: readonly Row[],
): Promise<ReadonlyMap<string, number>> {
  const counted = new Map<string, Set<number>>();
  await inTurns(rows, (row) => void counted.set(row.key, invoicesOf(row)));
  const shared = new Map<number, Row[]>();
  await inTurns(groupedBy(rows, ({ partner }) => partner).values(), (ofPartner) => {
    // A partner with a single row has nothing to share, so his invoices need not be gathered.
    if (ofPartner.length < 2) return;
    for (const row of ofPartner)
      for (const invoice of counted.get(row.key) ?? []) addTo(shared, invoice, row);
  });
  // A Map allows deleting during its own iteration. What remains stands in two rows or more, and
  // if nothing does, weightsOf returns without reading the lines.
  for (const [invoice, ofInvoice] of shared) if (ofInvoice.length < 2) shared.delete(invoice);
  await inTurns(await weightsOf(books, kind, shared), ([invoice, weights]) => {
    // Sizes are compared without their sign, so a credit note weighs like an invoice: VAT of -190
    // beats 50. Equal VAT, as when there is none, falls back on the base.
    const [heaviest] = [...weights].sort(
      ([, a], [, b]) => Math.abs(b.vat) - Math.abs(a.vat) || Math.abs(b.base) - Math.abs(a.base),
    );
    for (const row of shared.get(invoice) ?? []) {
      if (row !== heaviest?.[0]) counted.get(row.key)?.delete(invoice);
    }
  });
  return new Map(Array.from(counted, ([key, invoices]) => [key, invoices.size]));
}

function invoicesOf({ parts }: Row): Set<number> {
  const all = new Set<number>();
  for (const { invoices } of parts) for (const invoice of invoices) all.add(invoice);
  return all;
}

interface Weight {
  base: number;
  vat: number;
}

/** What these invoices come to in each of their rows. */
async function weightsOf(books: Books, kind: InvoiceKind, shared: ReadonlyMap<number, Row[]>) {
  const found = new Map<number, Map<Row, Weight>>();
  if (shared.size === 0) return found;
  const invoices = kind === 'sales' ? books.sales : books.purchases;
  const names = ['invoice', 'code', 'base', 'vat'] as const;
  const rated = await withRates(books, kind);
  for await (const sums of invoices.columnSlices<CodedSum>(names, {
    select: 'line.invoice_id AS invoice, line.tax_code AS code, line.base, line.vat',
  })) {
    for (const [place, invoice] of sums.invoice.entries()) {
      const rows = shared.get(invoice);
      if (!rows) continue;
      const [base, vat] = [sums.base[place] ?? 0, sums.vat[place] ?? 0];
      // One line may come back as several sums under other codes, so the row is sought by the code
      // of the sum, not by that of the line.
      for (const sum of rated({ invoice, code: sums.code[place] ?? '', base, vat })) {
        const row = rows.find(({ parts }) =>
          parts.some((part) => part.code === sum.code && part.invoices.has(invoice)),
        );
        if (!row) continue;
        let weights = found.get(invoice);
        if (!weights) found.set(invoice, (weights = new Map()));
        const weight = weights.get(row) ?? { base: 0, vat: 0 };
        weight.base += sum.base;
        weight.vat += sum.vat;
        weights.set(row, weight);
      }
    }
  }
  return found;
}
