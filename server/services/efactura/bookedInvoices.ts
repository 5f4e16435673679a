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

/** In file order. One that repeats partner, number and date of another is the same invoice. */
export async function invoicesInFile(books: Books, kind: InvoiceKind): Promise<InvoiceInFile[]> {
  const partners = kind === 'sales' ? books.customers : books.suppliers;
  const [names, codes, vatNumbers, countries] = [
    await partners.names(),
    await partners.codes(),
    await partners.vatNumbers(),
    await partners.countries(),
  ];
  const totals = await (kind === 'sales' ? salesTotals(books) : purchaseTotals(books));
  const invoices = new Map<string, InvoiceInFile>();
  const { invoices: table, partner } = invoiceTables[kind];
  for await (const rows of books.slices<InvoiceRow>({
    select: `id, COALESCE(invoice_no, '') AS code, SUBSTR(COALESCE(invoice_date, ''), 1, 10) AS date,
      COALESCE(${partner}, '') AS partner`,
    from: table,
  })) {
    for (const { id, code, date, partner } of rows) {
      const key = `${partner}\0${code}\0${date}`;
      if (invoices.has(key)) continue;
      const registered = codes.get(partner) ?? '';
      const partner_cif = cuiCanonic(vatNumbers.get(partner) ?? registered);
      // Two digits tell the kind of partner: 00 stands before a company's code, others before persons and foreigners.
      const isCompany = !/^0[1-9]/.test(registered);
      invoices.set(key, {
        id,
        code,
        invoice_no: decodeXmlReferences(code),
        invoice_date: date,
        partner_cif,
        partner_name: names.get(partner) ?? '',
        isRomanian: isCompany && isRomanianPartner(partner_cif, countries.get(partner) ?? ''),
        ...(totals.get(id) ?? { total: 0, tax: 0 }),
      });
    }
  }
  return [...invoices.values()];
}

interface InvoiceRow {
  id: number;
  code: string;
  date: string;
  partner: string;
}

type Totals = Map<number, { total: number; tax: number }>;

async function salesTotals(books: Books): Promise<Totals> {
  const totals: Totals = new Map();
  for await (const rows of books.slices<{ invoice: number; total: number; tax: number }>({
    select: `line.invoice_id AS invoice, SUM(${signedAmount('sales', 'amount')}) AS total,
      SUM(${signedAmount('sales', 'tax_amount')}) AS tax`,
    from: invoiceTables.sales.lines,
    where: 'line.invoice_id IS NOT NULL',
    groupBy: 'line.invoice_id',
  })) {
    for (const { invoice, total, tax } of rows) add(totals, invoice, total, tax);
  }
  return totals;
}

/**
 * Programs mark purchases with either side: the one that most lines of the file have is the usual one, and what stands
 * on the other is taken off.
 */
async function purchaseTotals(books: Books): Promise<Totals> {
  const lines = { D: 0, C: 0 };
  const sides = { D: new Map() as Totals, C: new Map() as Totals };
  const against = { D: new Map() as Totals, C: new Map() as Totals };
  for await (const rows of books.slices<PurchaseSum>({
    select: `line.invoice_id AS invoice, CASE WHEN line.debit_credit_indicator = 'C' THEN 'C' ELSE 'D' END AS side,
      COUNT(*) AS \`lines\`, SUM(line.amount) AS total, SUM(line.tax_amount) AS tax,
      SUM(ABS(line.amount)) AS size, SUM(ABS(line.tax_amount)) AS taxSize`,
    from: invoiceTables.purchase.lines,
    where: 'line.invoice_id IS NOT NULL',
    groupBy: "line.invoice_id, CASE WHEN line.debit_credit_indicator = 'C' THEN 'C' ELSE 'D' END",
  })) {
    for (const { invoice, side, lines: count, total, tax, size, taxSize } of rows) {
      lines[side] += count;
      add(sides[side], invoice, total, tax);
      add(against[side], invoice, -size, -taxSize);
    }
  }
  const [usual, other] = lines.C > lines.D ? (['C', 'D'] as const) : (['D', 'C'] as const);
  for (const [invoice, { total, tax }] of against[other]) add(sides[usual], invoice, total, tax);
  return sides[usual];
}

interface PurchaseSum {
  invoice: number;
  side: 'D' | 'C';
  lines: number;
  total: number;
  tax: number;
  size: number;
  taxSize: number;
}

function add(totals: Totals, invoice: number, total: number, tax: number): void {
  const known = totals.get(invoice);
  if (known) {
    known.total += total;
    known.tax += tax;
  } else totals.set(invoice, { total, tax });
}
