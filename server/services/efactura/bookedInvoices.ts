import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { getDatabase } from '../../config/database.ts';
import { readColumns, type Columns } from '../../config/database/columns.ts';
import { placeholders } from '../../utils/lists.ts';
import {
  ensureDocumentSums,
  invoiceTables,
  isRomanian,
  openBooks,
  type Books,
  type InvoiceKind,
} from '../books/index.ts';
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

const noInvoices = (): InvoiceColumns => ({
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

/** What the supplier charges: where the buyer owes the VAT in his place, nothing is added to the base. */
const chargedVat = 'SUM(CASE WHEN part.owed = part.base THEN 0 ELSE part.vat END)';

/** From one day to another, both included. */
export type Days = readonly [first: string, last: string];

/** What is dated within some days, of files that came later: an invoice may be booked months after its date. */
export async function invoicesOfDays(
  imports: readonly { id: number }[],
  kind: InvoiceKind,
  days: Days,
): Promise<InvoiceColumns> {
  const found = noInvoices();
  for (const { id } of imports) {
    // Most later imports hold none of them: an index says so at once.
    if (await holdsInvoicesOf(id, kind, days)) await addInvoices(found, openBooks(id), kind, days);
  }
  return found;
}

export async function holdsInvoicesOf(importId: number, kind: InvoiceKind, days: Days): Promise<boolean> {
  const any = await getDatabase().get(
    `SELECT id FROM ${invoiceTables[kind].invoices} WHERE import_id = ? AND invoice_date BETWEEN ? AND ? LIMIT 1`,
    [importId, ...untilEvening(days)],
  );
  return any !== null;
}

/** Some files write the time of day, too. */
const untilEvening = ([first, last]: Days) => [first, `${last}~`];

/** Adds the file's invoices to the columns: those of some days where they are named. */
async function addInvoices(
  found: InvoiceColumns,
  books: Books,
  kind: InvoiceKind,
  days?: Days,
): Promise<void> {
  const partnerOf = await partnersOf(kind === 'sales' ? books.customers : books.suppliers);
  await ensureDocumentSums(books.importId);
  // One text for each day, not one for each invoice.
  const knownDates = new Map<string, string>();
  const { invoices: table, partner } = invoiceTables[kind];
  const repeats = await getDatabase().get(
    `SELECT invoice_no FROM ${table} WHERE import_id = ? GROUP BY invoice_no HAVING COUNT(*) > 1 LIMIT 1`,
    [books.importId],
  );
  const ofDays = days && { where: 'line.invoice_date BETWEEN ? AND ?', parameters: untilEvening(days) };
  for await (const rows of books.columnSlices<InvoiceRow>(rowColumns, {
    select: `line.id, COALESCE(line.invoice_no, '') AS code, COALESCE(line.invoice_date, '') AS date,
      COALESCE(line.${partner}, '') AS partner`,
    from: table,
    ...ofDays,
    length: sliceLength,
  })) {
    if (rows.id.length === 0) continue;
    const sums = await sumsOf(books, kind, rows.id);
    addRows(found, rows, sums, { partnerOf, knownDates, mayRepeat: repeats !== null });
  }
}

/** In the order of the ids, which ascend. Joined to the invoices, they would take twice as long. */
function sumsOf(books: Books, kind: InvoiceKind, ids: number[]): Promise<Columns<InvoiceSum>> {
  // Of a later import, few are of the month that is asked for.
  const [these, values] =
    ids.length < 500
      ? [`IN (${placeholders(ids)})`, ids]
      : ['BETWEEN ? AND ?', [ids[0] ?? 0, ids.at(-1) ?? 0]];
  return readColumns<InvoiceSum>(
    getDatabase(),
    ['invoice', 'total', 'tax'],
    `SELECT part.invoice_id AS invoice, SUM(part.base) AS total, ${chargedVat} AS tax
     FROM ${invoiceTables[kind].sums} part WHERE part.import_id = ? AND part.invoice_id ${these}
     GROUP BY part.invoice_id ORDER BY part.invoice_id`,
    [books.importId, ...values],
  );
}

/** A function of its own, which the engine compiles after the first slices. */
function addRows(
  found: InvoiceColumns,
  rows: Columns<InvoiceRow>,
  sums: Columns<InvoiceSum>,
  { partnerOf, knownDates, mayRepeat }: Known,
): void {
  let sum = 0;
  for (let row = 0; row < rows.id.length; row += 1) {
    const id = rows.id[row] ?? 0;
    while ((sums.invoice[sum] ?? id) < id) sum += 1;
    // One without lines has none.
    const hasSum = sums.invoice[sum] === id;
    const code = rows.code[row] ?? '';
    const written = rows.date[row] ?? '';
    const partner = partnerOf(rows.partner[row] ?? '');
    let date = knownDates.get(written);
    if (date === undefined) knownDates.set(written, (date = written));
    if (mayRepeat && isKnown(partner.seen, `${date} ${code}`)) continue;
    found.id.push(id);
    found.code.push(code);
    found.invoice_no.push(decodeXmlReferences(code));
    found.invoice_date.push(date);
    found.partner.push(partner);
    found.total.push(hasSum ? (sums.total[sum] ?? 0) : 0);
    found.tax.push(hasSum ? (sums.tax[sum] ?? 0) : 0);
  }
}

interface Known {
  partnerOf: (partner: string) => KnownPartner;
  knownDates: Map<string, string>;
  /** Whether any number stands on several invoices: most files number theirs once, and need no list of them. */
  mayRepeat: boolean;
}

function isKnown(seen: Set<string>, invoice: string): boolean {
  return seen.size === seen.add(invoice).size;
}

/** Rows that are read in small parts are gone before the memory has to be searched for what is still used. */
const sliceLength = 10_000;

interface KnownPartner extends Partner {
  /** The day and number of each of its invoices. */
  seen: Set<string>;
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
      seen: new Set(),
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

const rowColumns = ['id', 'code', 'date', 'partner'] as const;

interface InvoiceSum {
  invoice: number;
  total: number;
  tax: number;
}
