import { vatRates, vatRatesOn } from '../../../data/legalLimits.ts';
import { taxCodes } from '../../../data/taxCodes.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { addTo, slicesOf } from '../../../utils/lists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { invoiceTables, soldLines, type Books, type InvoiceKind } from '../../books/index.ts';
import { partnersOf } from './bookedPartners.ts';
import { vatOfEntries, type VatOfGroup } from './bookedVat.ts';
import { asCharged, type CodedSum } from './chargedVat.ts';

/*
 * Some programs write the VAT of an invoice and no tax code. Its rate then follows from the amounts, and stands in place of
 * the code for whoever declares the invoice or sets a declaration beside it.
 */

/** For one reading of the sums: what each of them stands for. */
export async function withRates(
  books: Books,
  kind: InvoiceKind,
): Promise<(sum: CodedSum) => readonly CodedSum[]> {
  const uncoded = await uncodedVat(books, kind);
  const charged = await asCharged(books, kind);
  const given = new Set<number>();
  return (sum) => {
    const parts = withoutCode.includes(sum.code) ? uncoded.get(sum.invoice) : undefined;
    if (!parts) return [charged(sum)];
    // The first row of an invoice gives all that it has without a code.
    if (given.has(sum.invoice)) return [];
    given.add(sum.invoice);
    return parts;
  };
}

export const withoutCode: readonly string[] = ['', '0', '000000'];

/**
 * What stands in place of the code begins so, and ends with the rate, or "?" where the amounts fit none. Codes of such
 * trade are named as follows.
 */
const trades = {
  charged: ['TVA ', 'bunuri și servicii taxabile'],
  /** The buyer owes it. */
  reversed: ['TVA invers ', 'interne cu taxare inversă'],
  duePaid: ['TVA la încasare ', 'cu TVA la încasare'],
} as const;

const codeOf = (trade: keyof typeof trades, rate: number | null) => trades[trade][0] + (rate ?? '?');

export const unknownRate = codeOf('charged', null);

/** Of who has no company code here: VAT of another state, or what the customs collect. */
export const strangeVat = 'TVA fără cod fiscal';

/** The rate that stands in place of a code, 0 for an unknown one; null for a code of the file. */
export function rateInPlaceOf(code: string): number | null {
  if (!code.startsWith(trades.charged[0])) return null;
  return Number(code.split(' ').at(-1)) || 0;
}

export const isReversedInPlace = (code: string) => code.startsWith(trades.reversed[0]);
export const isDuePaidInPlace = (code: string) => code.startsWith(trades.duePaid[0]);

/** The usual code of such trade at such a rate; null where there is none. */
export function usualCodeOf(kind: InvoiceKind, code: string): string | null {
  const [, name] = Object.values(trades).findLast(([start]) => code.startsWith(start)) ?? [];
  const ending = `${name}, ${rateInPlaceOf(code)}%`;
  return [...taxCodes.values()].find((one) => one.kind === kind && one.name.endsWith(ending))?.code ?? null;
}

/** The code as the file has it; "" for all that stands for none. */
export const writtenCode = (code: string) =>
  withoutCode.includes(code) || rateInPlaceOf(code) !== null ? '' : code;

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
  const codes = withoutCode.map((code) => `'${code}'`).join(', ');
  const invoices = (having: string) =>
    books[kind === 'sales' ? 'sales' : 'purchases'].slices<Invoice>({
      select: `line.invoice_id AS invoice, MAX(COALESCE(invoice.${invoiceTables[kind].partner}, '')) AS partner,
        MAX(COALESCE(invoice.invoice_date, '')) AS day, SUM(line.base) AS base, SUM(line.vat) AS vat`,
      where: `line.tax_code IN (${codes})`,
      groupBy: 'line.invoice_id',
      having,
    });
  const withVat: Invoice[] = [];
  for await (const rows of invoices('SUM(ABS(line.vat)) >= 0.005')) withVat.push(...rows);
  const parts = new Map<number, readonly CodedSum[]>();
  if (withVat.length === 0) return parts;
  const { groups } = await books.postedInvoices();
  const booked = await vatOfEntries(books);
  const entryOf = ({ invoice }: Invoice) => booked.get(groups[kind].get(invoice) ?? 0);
  const isFromFirm = ({ partner }: Invoice) => partnerOf(partner).filedCode()?.of === 'company';

  const charged = new Map<number, Charged>();
  for (const one of withVat) {
    const trade = tradeOf(kind, entryOf(one));
    if (kind === 'sales' || isFromFirm(one)) charged.set(one.invoice, { ...one, trade });
    else if (trade !== 'reversed') parts.set(one.invoice, [{ ...one, code: strangeVat }]);
  }
  if (kind === 'purchase') {
    // What the buyer owes his supplier may have left out: the journal has it.
    for await (const rows of invoices('SUM(ABS(line.vat)) < 0.005')) {
      for (const one of rows) {
        const vat = entryOf(one)?.reversed;
        const rate = vat && isFromFirm(one) ? rateShown({ base: one.base, vat }, one.day) : null;
        if (vat && rate) parts.set(one.invoice, [{ ...one, vat, code: codeOf('reversed', rate) }]);
      }
    }
  }
  const lines = new Map<number, Amounts[]>();
  for await (const some of soldLines(books.importId, kind, { taxCodes: withoutCode })) {
    for (const { invoice, amount, vat } of some) {
      if (invoice !== null && charged.has(invoice)) addTo(lines, invoice, { base: amount, vat });
    }
  }
  for (const some of slicesOf([...charged], 5000)) {
    for (const [id, invoice] of some) parts.set(id, partsOf(invoice, lines.get(id) ?? []));
    await turnOfEventLoop();
  }
  return parts;
}

type Charged = Invoice & { trade: keyof typeof trades };

/** How the VAT of invoices is due, as their entries tell it. */
function tradeOf(kind: InvoiceKind, entry: VatOfGroup | undefined): keyof typeof trades {
  if (kind === 'purchase' && entry?.reversed) return 'reversed';
  return entry?.isWaiting && entry[kind].count === 0 ? 'duePaid' : 'charged';
}

interface Amounts {
  base: number;
  vat: number;
}

/** Line by line where each tells its rate; else the invoice tells one for all of them. */
function partsOf({ invoice, day, base, vat, trade }: Charged, lines: Amounts[]): CodedSum[] {
  const byCode = new Map<string, Amounts[]>();
  const codeShown = (amounts: Amounts) => {
    const rate = rateShown(amounts, day);
    return rate === null ? unknownRate : codeOf(trade, rate);
  };
  for (const line of lines) addTo(byCode, round2(line.vat) === 0 ? '000000' : codeShown(line), line);
  const isTold = [...byCode.keys()].some((code) => rateInPlaceOf(code)) && !byCode.has(unknownRate);
  if (!isTold) return [{ invoice, code: codeShown({ base, vat }), base, vat }];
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
