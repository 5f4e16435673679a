import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { invoiceTables, signedAmount, type Books, type InvoiceKind } from '../books/index.ts';
import { isRomanianPartner, type BookedInvoice } from './invoiceMatching.ts';

/** An invoice of an audit file, as it is held against the e-invoices. */
export interface InvoiceInFile extends BookedInvoice {
  /** Its row and its number as stored, for what leads to it. */
  id: number;
  code: string;
  partner_name: string;
}

/**
 * In file order, those of one month ("2025-03") where it is named. One that repeats partner, number and date of another
 * is the same invoice.
 */
export async function invoicesInFile(
  books: Books,
  kind: InvoiceKind,
  month?: string,
): Promise<InvoiceInFile[]> {
  const partnerOf = await partnersOf(kind === 'sales' ? books.customers : books.suppliers);
  const invoices: InvoiceInFile[] = [];
  // Their places in the list, by row id from the first one on: filling a map takes a third of all the time.
  const places: number[] = [];
  let firstId = 0;
  const { invoices: table, partner } = invoiceTables[kind];
  for await (const rows of books.slices<InvoiceRow>({
    select: `id, COALESCE(invoice_no, '') AS code, SUBSTR(COALESCE(invoice_date, ''), 1, 10) AS date,
      COALESCE(${partner}, '') AS partner`,
    from: table,
    ...(month && { where: 'invoice_date BETWEEN ? AND ?', parameters: [`${month}-01`, `${month}-31~`] }),
  })) {
    for (const { id, code, date, partner } of rows) {
      const { cif, name, isRomanian, seen } = partnerOf(partner);
      const day = date || '?';
      const days = seen.get(code);
      if (days?.includes(day)) continue;
      seen.set(code, days ? `${days} ${day}` : day);
      firstId ||= id;
      places[id - firstId] = invoices.length;
      invoices.push({
        id,
        code,
        invoice_no: decodeXmlReferences(code),
        invoice_date: date,
        partner_cif: cif,
        partner_name: name,
        isRomanian,
        total: 0,
        tax: 0,
      });
    }
  }
  const [total, tax] = await amountsOf(books, kind);
  for await (const rows of books.slices<{ invoice: number; total: number; tax: number }>({
    select: `line.invoice_id AS invoice, SUM(${total}) AS total, SUM(${tax}) AS tax`,
    from: invoiceTables[kind].lines,
    where: 'line.invoice_id IS NOT NULL',
    groupBy: 'line.invoice_id',
  })) {
    for (const { invoice, total, tax } of rows) {
      const own = invoices[places[invoice - firstId] ?? -1];
      if (!own) continue;
      own.total += total;
      own.tax += tax;
    }
  }
  return invoices;
}

interface Partner {
  cif: string;
  name: string;
  isRomanian: boolean;
  /** The days of its invoices under their numbers. */
  seen: Map<string, string>;
}

async function partnersOf(partners: Books['customers']): Promise<(partner: string) => Partner> {
  const [names, codes, vatNumbers, countries] = [
    await partners.names(),
    await partners.codes(),
    await partners.vatNumbers(),
    await partners.countries(),
  ];
  const known = new Map<string, Partner>();
  return (partner) => {
    let found = known.get(partner);
    if (found) return found;
    const registered = codes.get(partner) ?? '';
    const cif = cuiCanonic(vatNumbers.get(partner) ?? registered);
    // Two digits tell the kind of partner: 00 stands before a company's code, others before persons and foreigners.
    const isCompany = !/^0[1-9]/.test(registered);
    const isRomanian = isCompany && isRomanianPartner(cif, countries.get(partner) ?? '');
    found = { cif, name: names.get(partner) ?? '', isRomanian, seen: new Map() };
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

/**
 * How a line counts. Programs mark purchases with either side: the one that most lines of the file have is the usual
 * one, and what stands on the other is taken off.
 */
async function amountsOf(books: Books, kind: InvoiceKind): Promise<[total: string, tax: string]> {
  if (kind === 'sales') return [signedAmount(kind, 'amount'), signedAmount(kind, 'tax_amount')];
  const isCredit = "line.debit_credit_indicator = 'C'";
  let credits = 0;
  let all = 0;
  for await (const rows of books.slices<{ credits: number; total: number }>({
    select: `COUNT(CASE WHEN ${isCredit} THEN 1 END) AS credits, COUNT(*) AS total`,
    from: invoiceTables.purchase.lines,
    where: 'line.invoice_id IS NOT NULL',
    groupBy: 'line.import_id',
  })) {
    for (const row of rows) {
      credits += row.credits;
      all += row.total;
    }
  }
  const isUsual = credits > all - credits ? isCredit : `COALESCE(line.debit_credit_indicator, '') <> 'C'`;
  const signed = (column: string) => `CASE WHEN ${isUsual} THEN line.${column} ELSE -ABS(line.${column}) END`;
  return [signed('amount'), signed('tax_amount')];
}
