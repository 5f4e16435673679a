import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { getDatabase } from '../../config/database.ts';
import type { Columns } from '../../config/database/columns.ts';
import { invoiceTables, isRomanian, type Books, type InvoiceKind } from '../books/index.ts';
import { isRomanianPartner, type BookedInvoice } from './invoiceMatching.ts';

/** An invoice of an audit file, as it is held against the e-invoices. */
export interface InvoiceInFile extends BookedInvoice {
  /** Its row and its number as stored, for what leads to it. */
  id: number;
  code: string;
  partner_name: string;
}

/** In file order. One that repeats partner, number and date of another is the same invoice. */
export async function invoicesInFile(books: Books, kind: InvoiceKind): Promise<InvoiceInFile[]> {
  const found = noInvoices();
  await addInvoices(found, books, kind);
  return found.id.map((_, place) => invoiceAt(found, place));
}

/** For `matchColumns`. */
export interface InvoiceColumns extends Columns<Omit<InvoiceInFile, keyof Partner>> {
  partner: Partner[];
}

type Partner = Pick<InvoiceInFile, 'partner_cif' | 'partner_name' | 'isRomanian'>;

export const noInvoices = (): InvoiceColumns => ({
  id: [],
  code: [],
  invoice_no: [],
  invoice_date: [],
  partner: [],
  total: [],
  tax: [],
});

export function invoiceAt(columns: InvoiceColumns, place: number): InvoiceInFile {
  const { partner_cif = '', partner_name = '', isRomanian = false } = columns.partner[place] ?? {};
  return {
    id: columns.id[place] ?? 0,
    code: columns.code[place] ?? '',
    invoice_no: columns.invoice_no[place] ?? '',
    invoice_date: columns.invoice_date[place] ?? null,
    partner_cif,
    partner_name,
    isRomanian,
    total: columns.total[place] ?? 0,
    tax: columns.tax[place] ?? 0,
  };
}

/** Adds the file's invoices to the columns: those of one month ("2025-03") where it is named. */
export async function addInvoices(
  found: InvoiceColumns,
  books: Books,
  kind: InvoiceKind,
  month?: string,
): Promise<void> {
  const partnerOf = await partnersOf(kind === 'sales' ? books.customers : books.suppliers);
  const amounts = await amountsOf(books, kind);
  // One text for each day, not one for each invoice.
  const knownDates = new Map<string, string>();
  const { invoices: table, partner } = invoiceTables[kind];
  for await (const rows of books.columnSlices<InvoiceRow>(['id', 'code', 'date', 'partner'], {
    select: `id, COALESCE(invoice_no, '') AS code, SUBSTR(COALESCE(invoice_date, ''), 1, 10) AS date,
      COALESCE(${partner}, '') AS partner`,
    from: table,
    ...(month && { where: 'invoice_date BETWEEN ? AND ?', parameters: [`${month}-01`, `${month}-31~`] }),
    length: sliceLength,
  })) {
    addRows(found, rows, partnerOf, amounts, knownDates);
  }
}

/** A function of its own, which the engine compiles after the first slices. */
function addRows(
  found: InvoiceColumns,
  rows: Columns<InvoiceRow>,
  partnerOf: (partner: string) => KnownPartner,
  { firstId, totals, taxes }: Awaited<ReturnType<typeof amountsOf>>,
  knownDates: Map<string, string>,
): void {
  for (let row = 0; row < rows.id.length; row += 1) {
    const id = rows.id[row] ?? 0;
    const code = rows.code[row] ?? '';
    const written = rows.date[row] ?? '';
    const partner = partnerOf(rows.partner[row] ?? '');
    let date = knownDates.get(written);
    if (date === undefined) knownDates.set(written, (date = written));
    const day = date || '?';
    const days = partner.seen.get(code);
    if (days?.includes(day)) continue;
    partner.seen.set(code, days ? `${days} ${day}` : day);
    found.id.push(id);
    found.code.push(code);
    found.invoice_no.push(decodeXmlReferences(code));
    found.invoice_date.push(date);
    found.partner.push(partner);
    found.total.push(totals[id - firstId] ?? 0);
    found.tax.push(taxes[id - firstId] ?? 0);
  }
}

/** Rows that are read in small parts are gone before the memory has to be searched for what is still used. */
const sliceLength = 10_000;

interface KnownPartner extends Partner {
  /** The days of its invoices under their numbers. */
  seen: Map<string, string>;
}

async function partnersOf(partners: Books['customers']): Promise<(partner: string) => KnownPartner> {
  const [identityOf, names] = [await partners.identities(), await partners.names()];
  const known = new Map<string, KnownPartner>();
  return (partner) => {
    let found = known.get(partner);
    if (found) return found;
    const { country, number, isCompany } = identityOf(partner);
    const partner_cif = isRomanian({ country }) ? number : country + number;
    found = {
      partner_cif,
      partner_name: names.get(partner) ?? '',
      isRomanian: isCompany && isRomanianPartner(partner_cif, country),
      seen: new Map(),
    };
    known.set(partner, found);
    return found;
  };
}

interface InvoiceRow {
  id: number;
  code: string;
  date: string;
  partner: string;
}

interface InvoiceSum {
  invoice: number;
  total: number;
  tax: number;
}

/** What each invoice comes to, by row id from the first one on: filling a map takes a third of all the time. */
async function amountsOf(books: Books, kind: InvoiceKind) {
  const { invoices } = invoiceTables[kind];
  const ends = await getDatabase().get<{ first: number | null; last: number | null }>(
    `SELECT (SELECT MIN(id) FROM ${invoices} WHERE import_id = ?) AS first,
            (SELECT MAX(id) FROM ${invoices} WHERE import_id = ?) AS last`,
    [books.importId, books.importId],
  );
  const firstId = ends?.first ?? 0;
  const count = (ends?.last ?? 0) - firstId + 1;
  const totals = new Float64Array(count);
  const taxes = new Float64Array(count);
  const ofKind = books[kind === 'sales' ? 'sales' : 'purchases'];
  for await (const sums of ofKind.columnSlices<InvoiceSum>(['invoice', 'total', 'tax'], {
    select: 'line.invoice_id AS invoice, line.base AS total, line.vat AS tax',
    length: sliceLength,
  })) {
    for (const [place, invoice] of sums.invoice.entries()) {
      totals[invoice - firstId]! += sums.total[place] ?? 0;
      taxes[invoice - firstId]! += sums.tax[place] ?? 0;
    }
  }
  return { firstId, totals, taxes };
}
