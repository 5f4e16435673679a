import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { addTo } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';

/*
 * Pairs e-invoices with the invoices that somebody booked. The two sides write one number differently, and audit
 * files hold amounts with or without VAT, so pairs are sought by ever looser keys.
 */

/** Amounts are signed: those of a credit note stand below zero. */
export interface EInvoice {
  invoice_number: string;
  issue_date: string | null;
  /** As `cuiCanonic` writes it. */
  partner_cif: string;
  /** "" and null are lei. */
  currency: string | null;
  total: number;
  total_fara_tva: number;
  /** Days from its date to the booked period, 0 within it: the nearest choose first. */
  daysOutside?: number;
}

/** Amounts in lei, signed. */
export interface BookedInvoice {
  invoice_no: string;
  invoice_date: string | null;
  partner_cif: string;
  /** What its lines come to: with VAT or without, as the program writes them. */
  total: number;
  tax: number;
  /** Only between Romanian businesses must invoices be sent as e-invoices. */
  isRomanian: boolean;
  matched?: boolean;
}

export interface AmountDifference<E, B> {
  eInvoice: E;
  booked: B;
  /** What the e-invoice has more, on the basis where the two come nearest. */
  difference: number;
  basis: 'net' | 'gross';
}

export interface Matches<E, B> {
  missingInSaft: E[];
  differences: AmountDifference<E, B>[];
  missingInEfactura: B[];
}

/** `matchDirection` for lists of any length: others have their turn meanwhile. */
export async function matchInTurns<E extends EInvoice, B extends BookedInvoice>(
  ...lists: Parameters<typeof matching<E, B>>
): Promise<Matches<E, B>> {
  const work = matching(...lists);
  for (;;) {
    const { done, value } = work.next();
    if (done) return value;
    await turnOfEventLoop();
  }
}

/**
 * One to one, for one direction. `ownNumbers` says that one company gave all numbers, so that none means two
 * invoices; suppliers' numbers repeat. What a strict key can pair is never left to a looser one.
 */
export function matchDirection<E extends EInvoice, B extends BookedInvoice>(
  ...lists: Parameters<typeof matching<E, B>>
): Matches<E, B> {
  const work = matching(...lists);
  for (;;) {
    const { done, value } = work.next();
    if (done) return value;
  }
}

function* matching<E extends EInvoice, B extends BookedInvoice>(
  eInvoices: readonly E[],
  bookedInvoices: readonly B[],
  { ownNumbers = false } = {},
): Generator<undefined, Matches<E, B>> {
  for (const booked of bookedInvoices) booked.matched = false;
  const pairs = new Map<E, B>();
  let sent = eInvoices
    .map((invoice) => entryOf(invoice, invoice.invoice_number, invoice.issue_date))
    .sort((a, b) => (a.invoice.daysOutside ?? 0) - (b.invoice.daysOutside ?? 0));
  yield;
  let free = bookedInvoices.map((invoice) => entryOf(invoice, invoice.invoice_no, invoice.invoice_date));
  for (const step of ladder) {
    if (step.onlyOne && !ownNumbers) continue;
    yield;
    const fitting = candidatesFor(step, sent, free);
    // Here others may have their turn.
    for (const [place, entry] of sent.entries()) {
      if (place % 2000 === 0) yield;
      const found = fitting(entry);
      if (found.length === 0 || (step.onlyOne && found.length > 1)) continue;
      const { invoice } = found.reduce((best, next) =>
        daysApart(entry, next) < daysApart(entry, best) ? next : best,
      );
      invoice.matched = true;
      pairs.set(entry.invoice, invoice);
    }
    sent = sent.filter(({ invoice }) => !pairs.has(invoice));
    free = free.filter(({ invoice }) => !invoice.matched);
  }
  return {
    missingInSaft: eInvoices.filter((invoice) => !pairs.has(invoice)),
    differences: eInvoices.flatMap((eInvoice) => {
      const booked = pairs.get(eInvoice);
      return booked && isInLei(eInvoice) && !amountsMatch(eInvoice, booked, AMOUNT_TOL)
        ? [{ eInvoice, booked, ...differenceOf(eInvoice, booked) }]
        : [];
    }),
    missingInEfactura: bookedInvoices.filter(({ matched, isRomanian }) => !matched && isRomanian),
  };
}

/** With VAT against either, or without VAT on both sides; the tolerance itself still fits. */
export function amountsMatch(
  { total, total_fara_tva }: Pick<EInvoice, 'total' | 'total_fara_tva'>,
  booked: Pick<BookedInvoice, 'total' | 'tax'>,
  tolerance: number,
): boolean {
  const isNear = (one: number, other: number) => Math.abs(round2(one - other)) <= tolerance;
  return (
    isNear(total, booked.total) ||
    isNear(total, booked.total + booked.tax) ||
    (total_fara_tva !== 0 && isNear(total_fara_tva, booked.total))
  );
}

/** For the flag of a booked invoice, whose partner's code is canonical. */
export function isRomanianPartner(code: string, country: string | null): boolean {
  return /^\d{2,10}$/.test(code) && ['', 'RO'].includes((country ?? '').trim().toUpperCase());
}

const AMOUNT_TOL = 0.05;
/** Where little but the end of the number speaks for a pair, the amounts must; a rounded invoice still fits. */
const TAIL_MATCH_TOL = 1;
/** Numbers begin anew every year. */
const halfYear = 183;

interface Step {
  /** Null where the number is too short to tell anything. */
  key: (entry: Entry<Partner>) => string | null;
  tolerance?: number;
  /** Whatever the amounts, if no other invoice bears the number. */
  onlyOne?: boolean;
}

const ladder: Step[] = [
  { key: ({ invoice, written }) => `${invoice.partner_cif}|${written}` },
  { key: ({ invoice, full }) => `${invoice.partner_cif}|${full}` },
  { key: ({ full }) => full, tolerance: AMOUNT_TOL },
  { key: ({ full }) => full, onlyOne: true },
  { key: ({ invoice, digits }) => digits && `${invoice.partner_cif}|${digits}` },
  { key: ({ digits }) => digits, tolerance: AMOUNT_TOL },
  { key: ({ digits }) => digits, onlyOne: true },
  { key: ({ invoice, tail }) => `${invoice.partner_cif}|${tail}`, tolerance: TAIL_MATCH_TOL },
  { key: ({ tail }) => tail, tolerance: TAIL_MATCH_TOL },
];

type Partner = Pick<EInvoice, 'partner_cif'>;

interface Entry<Invoice> {
  invoice: Invoice;
  written: string;
  /** Its letters and digits. */
  full: string;
  digits: string | null;
  /** The digits at its end. */
  tail: string;
  /** NaN where the date is none. */
  time: number;
}

function entryOf<Invoice>(invoice: Invoice, number: string, date: string | null): Entry<Invoice> {
  const written = number.trim().toUpperCase();
  const digits = written.replace(/\D+/g, '').replace(/^0+/, '');
  return {
    invoice,
    written,
    full: written.replace(/[^A-Z\d]+/g, ''),
    digits: digits.length < 3 ? null : digits,
    tail: (/\d+$/.exec(written)?.[0] ?? '').replace(/^0+(?=\d)/, ''),
    time: Date.parse(/^\d{4}-\d\d-\d\d/.exec(date ?? '')?.[0] ?? ''),
  };
}

/** An unknown date excludes nothing, and comes after all that are known. */
function daysApart(one: Entry<unknown>, other: Entry<unknown>): number {
  const days = Math.abs(one.time - other.time) / 86_400_000;
  return Number.isNaN(days) ? halfYear : days;
}

/**
 * Finds what a step offers an e-invoice. Thousands of invoices may end in one number: where the amounts decide,
 * whole lei tell them apart, and the e-invoice looks at their neighbours, too.
 */
function candidatesFor<E extends EInvoice, B extends BookedInvoice>(
  { key: keyOf, tolerance }: Step,
  sent: Entry<E>[],
  free: Entry<B>[],
): (entry: Entry<E>) => Entry<B>[] {
  const wanted = new Set(sent.map(keyOf));
  const offered = new Set<string>();
  const places = new Map<string, Entry<B>[]>();
  for (const entry of free) {
    const key = keyOf(entry);
    if (key === null || !wanted.has(key)) continue;
    offered.add(key);
    const { total, tax } = entry.invoice;
    const lei = tolerance ? new Set([Math.floor(total), Math.floor(total + tax)]) : [0];
    for (const whole of lei) addTo(places, `${key}|${whole}`, entry);
  }

  return (entry) => {
    const key = keyOf(entry);
    if (key === null || !offered.has(key)) return [];
    const { invoice } = entry;
    const lei = tolerance ? [invoice.total, invoice.total_fara_tva].map(Math.floor) : [0];
    const near = tolerance ? new Set(lei.flatMap((whole) => [whole - 1, whole, whole + 1])) : lei;
    const found = new Set([...near].flatMap((whole) => places.get(`${key}|${whole}`) ?? []));
    return [...found].filter(
      (other) =>
        !other.invoice.matched &&
        daysApart(entry, other) <= halfYear &&
        (!tolerance || amountsMatch(invoice, other.invoice, tolerance)),
    );
  };
}

function isInLei({ currency }: EInvoice): boolean {
  return (currency || 'RON') === 'RON';
}

function differenceOf(eInvoice: EInvoice, booked: BookedInvoice) {
  const net = round2(eInvoice.total_fara_tva - booked.total);
  const gross = round2(eInvoice.total - (booked.total + booked.tax));
  return Math.abs(net) < Math.abs(gross)
    ? { difference: net, basis: 'net' as const }
    : { difference: gross, basis: 'gross' as const };
}
