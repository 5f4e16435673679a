import { vatRates, vatRatesOn } from '../../data/legalLimits.ts';
import { ordinaryVatCodes, reverseChargeCodes } from '../../data/taxCodes.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { addTo, slicesOf } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { invoiceTables, soldLines, type Books, type InvoiceKind } from '../books/index.ts';
import { partnersOf } from './bookedPartners.ts';
import { vatOfEntries } from './bookedVat.ts';

/*
 * Some programs write the VAT of an invoice and no tax code. Its rate then follows from the amounts, and stands in place of
 * the code for whoever declares the invoice or sets a declaration beside it.
 */

/** What an invoice comes to under a tax code. */
export interface CodedSum {
  invoice: number;
  code: string;
  base: number;
  vat: number;
}

/** For one reading of the sums: what each of them stands for. */
export async function withRates(
  books: Books,
  kind: InvoiceKind,
): Promise<(sum: CodedSum) => readonly CodedSum[]> {
  const uncoded = await uncodedVat(books, kind);
  const given = new Set<number>();
  return (sum) => {
    const parts = withoutCode.includes(sum.code) ? uncoded.get(sum.invoice) : undefined;
    if (!parts) return [sum];
    // The first row of an invoice gives all that it has without a code.
    if (given.has(sum.invoice)) return [];
    given.add(sum.invoice);
    return parts;
  };
}

export const withoutCode: readonly string[] = ['', '0', '000000'];

/**
 * What stands in place of the code: "TVA 19", or "TVA ?" where the amounts fit no rate; "TVA invers 19" where the buyer
 * owes it.
 */
const codeOfRate = (rate: number | null, isReversed = false) =>
  rate === null ? unknownRate : `${isReversed ? reversed : charged}${rate}`;

const [charged, reversed] = ['TVA ', 'TVA invers '];
export const unknownRate = 'TVA ?';

/** The rate that stands in place of a code, 0 for an unknown one; null for a code of the file. */
export function rateInPlaceOf(code: string): number | null {
  if (!code.startsWith(charged)) return null;
  return Number(code.split(' ').at(-1)) || 0;
}

export const isReversedInPlace = (code: string) => code.startsWith(reversed);

/** The code as the file has it; "" for all that stands for none. */
export const writtenCode = (code: string) =>
  withoutCode.includes(code) || rateInPlaceOf(code) !== null ? '' : code;

/** The code of the usual trade that bears the VAT in whose place this one stands; null where there is none. */
export function usualCodeOf(kind: InvoiceKind, code: string): string | null {
  const usual = isReversedInPlace(code) ? reverseChargeCodes : ordinaryVatCodes;
  const rate = rateInPlaceOf(code);
  return usual.find((one) => one.kind === kind && one.rate === rate)?.code ?? null;
}

type Uncoded = ReadonlyMap<number, readonly CodedSum[]>;

/** By invoice; read once for as long as the books are open. */
function uncodedVat(books: Books, kind: InvoiceKind): Promise<Uncoded> {
  let known = readBefore.get(books);
  if (!known) readBefore.set(books, (known = {}));
  return (known[kind] ??= readUncodedVat(books, kind));
}

const readBefore = new WeakMap<Books, Partial<Record<InvoiceKind, Promise<Uncoded>>>>();

interface Invoice extends CodedSum {
  partner: string;
  day: string;
}

async function readUncodedVat(books: Books, kind: InvoiceKind): Promise<Uncoded> {
  const partnerOf = await partnersOf(books, kind);
  const invoices = new Map<number, Invoice>();
  const codes = withoutCode.map((code) => `'${code}'`).join(', ');
  for await (const rows of books[kind === 'sales' ? 'sales' : 'purchases'].slices<Invoice>({
    select: `line.invoice_id AS invoice, MAX(COALESCE(invoice.${invoiceTables[kind].partner}, '')) AS partner,
      MAX(COALESCE(invoice.invoice_date, '')) AS day, SUM(line.base) AS base, SUM(line.vat) AS vat`,
    where: `line.tax_code IN (${codes})`,
    groupBy: 'line.invoice_id',
    having: 'SUM(ABS(line.vat)) >= 0.005',
  })) {
    for (const row of rows) {
      // Who has no company code here charges the VAT of another state.
      const isVatHere = kind === 'sales' || partnerOf(row.partner).filedCode()?.of === 'company';
      if (isVatHere) invoices.set(row.invoice, row);
    }
  }
  if (invoices.size === 0) return new Map();
  const lines = new Map<number, Amounts[]>();
  for await (const some of soldLines(books.importId, kind, { taxCodes: withoutCode })) {
    for (const { invoice, amount, vat } of some) {
      if (invoice !== null && invoices.has(invoice)) addTo(lines, invoice, { base: amount, vat });
    }
  }
  const { groups } = await books.postedInvoices();
  const booked = await vatOfEntries(books);
  /** The buyer collects what he deducts. */
  const isReversed = (id: number) => {
    const vat = kind === 'purchase' && booked.get(groups.purchase.get(id) ?? 0);
    return vat && vat.sales.count > 0 && Math.abs(vat.purchase.vat - vat.sales.vat) < 0.02;
  };
  const parts = new Map<number, CodedSum[]>();
  for (const some of slicesOf([...invoices], 5000)) {
    for (const [id, invoice] of some) {
      const found = partsOf(invoice, lines.get(id) ?? []);
      parts.set(id, isReversed(id) ? found.map(reversedPart) : found);
    }
    await turnOfEventLoop();
  }
  return parts;
}

function reversedPart({ code, ...part }: CodedSum): CodedSum {
  const rate = rateInPlaceOf(code);
  return { ...part, code: rate ? codeOfRate(rate, true) : code };
}

interface Amounts {
  base: number;
  vat: number;
}

/** Line by line where each tells its rate; else the invoice tells one for all of them. */
function partsOf({ invoice, day, base, vat }: Invoice, lines: Amounts[]): CodedSum[] {
  const byCode = new Map<string, Amounts[]>();
  for (const line of lines) {
    addTo(byCode, round2(line.vat) === 0 ? '000000' : codeOfRate(rateShown(line, day)), line);
  }
  const isTold = [...byCode.keys()].some((code) => rateInPlaceOf(code)) && !byCode.has(unknownRate);
  if (!isTold) return [{ invoice, code: codeOfRate(rateShown({ base, vat }, day)), base, vat }];
  return Array.from(byCode, ([code, those]) => ({
    invoice,
    code,
    base: sumOf(those, 'base'),
    vat: sumOf(those, 'vat'),
  }));
}

/** The rates of that day go first: of the others only corrections are left. */
function rateShown({ base, vat }: Amounts, day: string): number | null {
  const distance = (rate: number) => Math.abs(vat - (base * rate) / 100);
  // Programs round line by line.
  const tolerance = Math.max(0.02, Math.abs(base) / 1000);
  const nearest = (rates: number[]) =>
    rates.filter((rate) => distance(rate) <= tolerance).sort((a, b) => distance(a) - distance(b))[0];
  return nearest(vatRatesOn(day)) ?? nearest(vatRates.map(({ rate }) => rate)) ?? null;
}
