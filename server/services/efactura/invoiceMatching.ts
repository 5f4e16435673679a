import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { addTo, slicesOf } from '../../utils/lists.ts';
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
  const pairs = new Map<E, B>();
  let free: Entry<B>[] = [];
  // After each part others may have their turn.
  for (const part of slicesOf(bookedInvoices, partLength)) {
    free.push(...part.map((invoice) => new Entry(invoice, invoice.invoice_no, invoice.invoice_date)));
    yield;
  }
  let sent = eInvoices
    .map((invoice) => new Entry(invoice, invoice.invoice_number, invoice.issue_date))
    .sort((a, b) => (a.invoice.daysOutside ?? 0) - (b.invoice.daysOutside ?? 0));
  for (const step of ladder) {
    if (sent.length === 0) break;
    if (step.onlyOne && !ownNumbers) continue;
    const candidates = new Candidates<E, B>(step, sent);
    for (const part of slicesOf(free, partLength)) {
      candidates.add(part);
      yield;
    }
    for (const part of slicesOf(sent, partLength)) {
      for (const entry of part) {
        const booked = candidates.bestFor(entry);
        if (!booked) continue;
        booked.isMatched = true;
        pairs.set(entry.invoice, booked.invoice);
      }
      yield;
    }
    const left = sent.filter(({ invoice }) => !pairs.has(invoice));
    if (left.length < sent.length) free = free.filter(({ isMatched }) => !isMatched);
    sent = left;
  }
  return {
    missingInSaft: eInvoices.filter((invoice) => !pairs.has(invoice)),
    differences: eInvoices.flatMap((eInvoice) => {
      const booked = pairs.get(eInvoice);
      return booked && isInLei(eInvoice) && !amountsMatch(eInvoice, booked, AMOUNT_TOL)
        ? [{ eInvoice, booked, ...differenceOf(eInvoice, booked) }]
        : [];
    }),
    missingInEfactura: free.map(({ invoice }) => invoice).filter(({ isRomanian }) => isRomanian),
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
  number: (entry: Entry<unknown>) => string | null;
  /** Of the same partner only. */
  ofPartner?: true;
  tolerance?: number;
  /** Whatever the amounts, if no other invoice bears the number. */
  onlyOne?: true;
}

const written = (entry: Entry<unknown>) => entry.written;
const full = (entry: Entry<unknown>) => entry.full;
const digits = (entry: Entry<unknown>) => entry.digits;
const tail = (entry: Entry<unknown>) => entry.tail;

const ladder: Step[] = [
  { number: written, ofPartner: true },
  { number: full, ofPartner: true },
  { number: full, tolerance: AMOUNT_TOL },
  { number: full, onlyOne: true },
  { number: digits, ofPartner: true },
  { number: digits, tolerance: AMOUNT_TOL },
  { number: digits, onlyOne: true },
  { number: tail, ofPartner: true, tolerance: TAIL_MATCH_TOL },
  { number: tail, tolerance: TAIL_MATCH_TOL },
];

/** Most pairs are found by the strictest keys: the looser ones are worked out when they are asked for. */
class Entry<Invoice> {
  readonly invoice: Invoice;
  readonly written: string;
  isMatched = false;
  private readonly date: string | null;
  private knownFull: string | undefined = undefined;
  private knownDigits: string | null | undefined = undefined;
  private knownTail: string | undefined = undefined;
  private knownTime: number | undefined = undefined;

  constructor(invoice: Invoice, number: string, date: string | null) {
    this.invoice = invoice;
    this.written = number.trim().toUpperCase();
    this.date = date;
  }

  /** Its letters and digits. */
  get full(): string {
    return (this.knownFull ??= this.written.replace(/[^A-Z\d]+/g, ''));
  }

  get digits(): string | null {
    if (this.knownDigits === undefined) {
      const found = this.written.replace(/\D+/g, '').replace(/^0+/, '');
      this.knownDigits = found.length < 3 ? null : found;
    }
    return this.knownDigits;
  }

  /** The digits at its end. */
  get tail(): string {
    return (this.knownTail ??= (/\d+$/.exec(this.written)?.[0] ?? '').replace(/^0+(?=\d)/, ''));
  }

  /** NaN where the date is none. */
  get time(): number {
    return (this.knownTime ??= Date.parse(/^\d{4}-\d\d-\d\d/.exec(this.date ?? '')?.[0] ?? ''));
  }
}

/** An unknown date excludes nothing, and comes after all that are known. */
function daysApart(one: Entry<unknown>, other: Entry<unknown>): number {
  const days = Math.abs(one.time - other.time) / 86_400_000;
  return Number.isNaN(days) ? halfYear : days;
}

/**
 * What a step offers the e-invoices. Thousands of invoices may end in one number: where the amounts decide, whole lei
 * tell them apart, and the e-invoice looks at their neighbours, too.
 */
class Candidates<E extends EInvoice, B extends BookedInvoice> {
  private readonly step: Step;
  /** The numbers that are looked for, by partner where he counts. */
  private readonly wanted = new Map<string, Set<string | null>>();
  private readonly places = new Map<string, Entry<B>[]>();

  constructor(step: Step, sent: Entry<E>[]) {
    this.step = step;
    for (const entry of sent) {
      const partner = this.partnerOf(entry.invoice);
      const numbers = this.wanted.get(partner) ?? new Set();
      this.wanted.set(partner, numbers.add(step.number(entry)));
    }
  }

  add(entries: Entry<B>[]): void {
    const { number: numberOf, tolerance } = this.step;
    for (const entry of entries) {
      const partner = this.partnerOf(entry.invoice);
      const numbers = this.wanted.get(partner);
      const number = numbers ? numberOf(entry) : null;
      if (number === null || !numbers?.has(number)) continue;
      const { total, tax } = entry.invoice;
      const lei = Math.floor(total);
      addTo(this.places, `${partner}|${number}|${tolerance ? lei : 0}`, entry);
      const withTax = Math.floor(total + tax);
      if (tolerance && withTax !== lei) addTo(this.places, `${partner}|${number}|${withTax}`, entry);
    }
  }

  /** The one nearest in time, unless there must be no other. */
  bestFor(entry: Entry<E>): Entry<B> | undefined {
    const { number: numberOf, tolerance, onlyOne } = this.step;
    const number = numberOf(entry);
    if (number === null) return undefined;
    const key = `${this.partnerOf(entry.invoice)}|${number}|`;
    const found = new Set<Entry<B>>();
    for (const lei of tolerance ? aroundOf(entry.invoice) : [0]) {
      for (const other of this.places.get(key + lei) ?? []) {
        if (other.isMatched || daysApart(entry, other) > halfYear) continue;
        if (!tolerance || amountsMatch(entry.invoice, other.invoice, tolerance)) found.add(other);
      }
    }
    if (onlyOne && found.size > 1) return undefined;
    let best: Entry<B> | undefined;
    for (const other of found) if (!best || daysApart(entry, other) < daysApart(entry, best)) best = other;
    return best;
  }

  private partnerOf({ partner_cif }: E | B): string {
    return this.step.ofPartner ? partner_cif : '';
  }
}

function aroundOf({ total, total_fara_tva }: EInvoice): Set<number> {
  const lei = [total, total_fara_tva].map(Math.floor);
  return new Set(lei.flatMap((whole) => [whole - 1, whole, whole + 1]));
}

/** How many invoices are looked at in one go. */
const partLength = 5000;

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
