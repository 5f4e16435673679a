import type { Months } from '../../../../contract/declaredMonths.ts';
import { placeholders } from '../../../utils/lists.ts';
import { invoiceTables, type Books, type InvoiceKind } from '../../books/index.ts';
import type { CodedSum } from './chargedVat.ts';
import { withRates } from './uncodedVat.ts';

/** What a partner's invoices come to in one part. */
export interface InvoicedSum {
  /** As the import names him; "" for invoices without a partner. */
  partner: string;
  part: string;
  /** "" where nothing else is told apart. */
  detail: string;
  invoices: Set<number>;
  base: number;
  vat: number;
}

interface Wanted {
  /** Tells parts by the tax code, and leaves out what has none. */
  partOf: (code: string) => string | null;
  /** Tax codes of which nothing is read at all. */
  without?: readonly string[];
  /** Null for all. */
  months?: Months | null;
  /** What else tells parts apart, by the partner and one more column. */
  detail?: {
    column: 'line.account_id' | 'invoice.invoice_date';
    of: (partner: string, value: string) => string | null;
  };
}

/** Sums the invoices partner by partner. */
export async function invoicedSums(
  books: Books,
  kind: InvoiceKind,
  { partOf, without = [], months, detail: wanted }: Wanted,
): Promise<InvoicedSum[]> {
  const all: InvoicedSum[] = [];
  const parts = new Map<string, Part>();
  const partsOfCodes = new Map<string, Part | null>();
  const rated = await withRates(books, kind);
  const names = [
    'invoice',
    'partner',
    'code',
    'base',
    'vat',
    ...(wanted ? (['value'] as const) : []),
  ] as const;
  // As columns: a large import has hundreds of thousands.
  for await (const rows of books[kind === 'sales' ? 'sales' : 'purchases'].columnSlices<
    CodedSum & { partner: string; value: string }
  >(names, {
    select: `line.invoice_id AS invoice, COALESCE(invoice.${invoiceTables[kind].partner}, '') AS partner,
      line.tax_code AS code, line.base, line.vat ${wanted ? `, COALESCE(${wanted.column}, '') AS value` : ''}`,
    where: without.length > 0 ? `line.tax_code NOT IN (${placeholders(without)})` : '',
    parameters: [...without],
    months,
  })) {
    for (const [row, invoice] of rows.invoice.entries()) {
      const [partner = '', code = ''] = [rows.partner[row], rows.code[row]];
      const detail = wanted ? wanted.of(partner, rows.value[row] ?? '') : '';
      if (detail === null) continue;
      const [base, vat] = [rows.base[row] ?? 0, rows.vat[row] ?? 0];
      for (const one of rated({ invoice, code, base, vat })) {
        let part = partsOfCodes.get(one.code);
        if (part === undefined) partsOfCodes.set(one.code, (part = partWith(one.code)));
        if (part === null) continue;
        const key = detail === '' ? partner : `${partner}\0${detail}`;
        let sum = part.sums.get(key);
        if (!sum) {
          sum = { partner, part: part.name, detail, invoices: new Set(), base: 0, vat: 0 };
          part.sums.set(key, sum);
          all.push(sum);
        }
        sum.invoices.add(invoice);
        sum.base += one.base;
        sum.vat += one.vat;
      }
    }
  }
  return all;

  function partWith(code: string): Part | null {
    const name = partOf(code);
    if (name === null) return null;
    let part = parts.get(name);
    if (!part) parts.set(name, (part = { name, sums: new Map() }));
    return part;
  }
}

interface Part {
  name: string;
  /** By partner and detail. */
  sums: Map<string, InvoicedSum>;
}
