import type { Columns } from '../../config/database/columns.ts';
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
  /** What the e-invoice has more, on the basis where the two come nearest and still differ. */
  difference: number;
  basis: 'net' | 'gross';
}

export interface Matches<E, B> {
  missingInSaft: E[];
  differences: AmountDifference<E, B>[];
  missingInEfactura: B[];
}

/** Booked invoices as columns; partners are shared. */
export interface BookedColumns extends Columns<Omit<BookedInvoice, keyof Partner>> {
  partner: readonly Partner[];
}

type Partner = Pick<BookedInvoice, 'partner_cif' | 'isRomanian'>;

/** The same for booked invoices that are no objects, but columns: their places in these stand for them. */
export interface MatchedColumns<E> {
  missingInSaft: E[];
  differences: (Omit<AmountDifference<E, never>, 'booked'> & { place: number })[];
  missingInEfactura: number[];
}

/**
 * One to one, for one direction. `ownNumbers` says that one company gave all numbers, so that none means two
 * invoices; suppliers' numbers repeat. What a strict key can pair is never left to a looser one.
 */
export function matchInTurns<E extends EInvoice, B extends BookedInvoice>(
  ...lists: Parameters<typeof matching<E, B>>
): Promise<Matches<E, B>> {
  return inTurns(matching(...lists));
}

/** An object for each of 100,000 invoices takes longer than all the rest. */
export function matchColumns<E extends EInvoice>(
  ...lists: Parameters<typeof pairing<E>>
): Promise<MatchedColumns<E>> {
  return inTurns(pairing(...lists));
}

async function inTurns<Result>(work: Generator<undefined, Result>): Promise<Result> {
  for (;;) {
    const { done, value } = work.next();
    if (done) return value;
    await turnOfEventLoop();
  }
}

function* matching<E extends EInvoice, B extends BookedInvoice>(
  eInvoices: readonly E[],
  booked: readonly B[],
  options?: MatchOptions,
): Generator<undefined, Matches<E, B>> {
  const columns: BookedColumns = {
    invoice_no: booked.map(({ invoice_no }) => invoice_no),
    invoice_date: booked.map(({ invoice_date }) => invoice_date),
    partner: booked,
    total: booked.map(({ total }) => total),
    tax: booked.map(({ tax }) => tax),
  };
  const { missingInSaft, differences, missingInEfactura } = yield* pairing(eInvoices, columns, options);
  const at = (place: number) => booked[place] as B;
  return {
    missingInSaft,
    differences: differences.map(({ place, ...found }) => ({ ...found, booked: at(place) })),
    missingInEfactura: missingInEfactura.map(at),
  };
}

interface MatchOptions {
  ownNumbers?: boolean;
}

function* pairing<E extends EInvoice>(
  eInvoices: readonly E[],
  booked: BookedColumns,
  { ownNumbers = false }: MatchOptions = {},
): Generator<undefined, MatchedColumns<E>> {
  const count = booked.invoice_no.length;
  const pairs = new Int32Array(eInvoices.length).fill(none);
  const isTaken = new Uint8Array(count);
  const outside = (place: number) => eInvoices[place]?.daysOutside ?? 0;
  let left = [...eInvoices.keys()].sort((a, b) => outside(a) - outside(b));
  for (const step of ladder) {
    if (left.length === 0) break;
    if (step.onlyOne && !ownNumbers) continue;
    const candidates = new Candidates(step, eInvoices, left, booked, isTaken);
    // After each part others may have their turn.
    for (let first = 0; first < count; first += partLength) {
      candidates.add(first, Math.min(first + partLength, count));
      yield;
    }
    for (const part of slicesOf(left, searchesInOneGo)) {
      for (const place of part) {
        const best = candidates.bestFor(eInvoices[place] as E);
        if (best === none) continue;
        pairs[place] = best;
        isTaken[best] = 1;
      }
      yield;
    }
    left = left.filter((place) => pairs[place] === none);
  }
  const found: MatchedColumns<E> = { missingInSaft: [], differences: [], missingInEfactura: [] };
  for (const [i, eInvoice] of eInvoices.entries()) {
    const place = pairs[i] ?? none;
    if (place === none) found.missingInSaft.push(eInvoice);
    else if (isInLei(eInvoice)) {
      const amounts = amountsAt(booked, place);
      if (amountsAgree(eInvoice, amounts)) continue;
      found.differences.push({ eInvoice, place, ...differenceOf(eInvoice, amounts) });
    }
  }
  for (let place = 0; place < count; place += 1) {
    if (!isTaken[place] && booked.partner[place]?.isRomanian) found.missingInEfactura.push(place);
  }
  return found;
}

type Amounts = Pick<BookedInvoice, 'total' | 'tax'>;

const amountsAt = ({ total, tax }: BookedColumns, place: number): Amounts => ({
  total: total[place] ?? 0,
  tax: tax[place] ?? 0,
});

const none = -1;

/** With VAT against either, or without VAT on both sides; the tolerance itself still fits. */
export function amountsMatch(
  { total, total_fara_tva }: Pick<EInvoice, 'total' | 'total_fara_tva'>,
  booked: Amounts,
  tolerance: number,
): boolean {
  return (
    isNear(total, booked.total, tolerance) ||
    isNear(total, booked.total + booked.tax, tolerance) ||
    (total_fara_tva !== 0 && isNear(total_fara_tva, booked.total, tolerance))
  );
}

const isNear = (one: number, other: number, tolerance: number) => Math.abs(round2(one - other)) <= tolerance;

/** Of a pair: where both sides have VAT and other totals, it must be the same VAT. */
export function amountsAgree(eInvoice: EInvoice, booked: Amounts): boolean {
  if (!amountsMatch(eInvoice, booked, AMOUNT_TOL)) return false;
  const vat = round2(eInvoice.total - eInvoice.total_fara_tva);
  const haveVat = round2(booked.tax) !== 0 && vat !== 0;
  return (
    !haveVat ||
    isNear(eInvoice.total, booked.total + booked.tax, AMOUNT_TOL) ||
    isNear(vat, booked.tax, VAT_TOL)
  );
}

/** For the flag of a booked invoice, whose partner's code is canonical. */
export function isRomanianPartner(code: string, country: string | null): boolean {
  return /^\d{2,10}$/.test(code) && ['', 'RO'].includes((country ?? '').trim().toUpperCase());
}

const AMOUNT_TOL = 0.05;
/** Programs round VAT line by line or once for all, and it is declared in whole lei. */
const VAT_TOL = 1;
/** Where little but the end of the number speaks for a pair, the amounts must; a rounded invoice still fits. */
const TAIL_MATCH_TOL = 1;
/** Numbers begin anew every year. */
const halfYear = 183;

interface Step {
  /** What of a number counts; null where it is too short to tell anything. */
  number: (number: string) => string | null;
  /** Of the same partner only. */
  ofPartner?: true;
  tolerance?: number;
  /** Whatever the amounts, if no other invoice bears the number. */
  onlyOne?: true;
}

const written = (number: string) => number.trim().toUpperCase();
/** Its letters and digits. */
const full = (number: string) => {
  const text = written(number);
  // Most have nothing else, which is sooner seen than replaced.
  return /[^A-Z\d]/.test(text) ? text.replace(/[^A-Z\d]+/g, '') : text;
};
const digits = (number: string) => {
  const found = number.replace(/\D+/g, '').replace(/^0+/, '');
  return found.length < 3 ? null : found;
};
/** The digits at its end. */
const tail = (number: string) => (/\d+$/.exec(number.trim())?.[0] ?? '').replace(/^0+(?=\d)/, '');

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

/**
 * What a step offers the e-invoices. Thousands of invoices may end in one number: where the amounts decide, whole lei
 * tell them apart, and the e-invoice looks at their neighbours, too.
 */
class Candidates {
  private readonly step: Step;
  private readonly booked: BookedColumns;
  private readonly isTaken: Uint8Array;
  /** The booked invoices under the numbers that are looked for, by partner where he counts. */
  private readonly places = new Map<string, Map<string, number[] | null>>();
  private readonly placesByLei = new Map<string, number[]>();
  /** The amounts that are looked for: they are sooner compared than numbers are worked out. */
  private readonly lei = new Set<number>();
  private readonly times = new Map<string | null, number>();

  constructor(
    step: Step,
    eInvoices: readonly EInvoice[],
    left: readonly number[],
    booked: BookedColumns,
    isTaken: Uint8Array,
  ) {
    this.step = step;
    this.booked = booked;
    this.isTaken = isTaken;
    for (const place of left) {
      const eInvoice = eInvoices[place] as EInvoice;
      const number = step.number(eInvoice.invoice_number);
      if (number === null) continue;
      const partner = this.step.ofPartner ? eInvoice.partner_cif : '';
      const numbers = this.places.get(partner);
      if (numbers) numbers.set(number, null);
      else this.places.set(partner, new Map([[number, null]]));
      if (step.tolerance) for (const lei of aroundOf(eInvoice)) this.lei.add(lei);
    }
  }

  /** Those of the list from one place up to another. */
  add(first: number, end: number): void {
    const { number: numberOf, ofPartner, tolerance } = this.step;
    const { invoice_no, partner: partners } = this.booked;
    for (let place = first; place < end; place += 1) {
      if (this.isTaken[place]) continue;
      const partner = ofPartner ? (partners[place]?.partner_cif ?? '') : '';
      const numbers = this.places.get(partner);
      if (!numbers) continue;
      const { total, tax } = tolerance ? amountsAt(this.booked, place) : noAmounts;
      const [lei, withTax] = [Math.floor(total), Math.floor(total + tax)];
      if (tolerance && !this.lei.has(lei) && !this.lei.has(withTax)) continue;
      const number = numberOf(invoice_no[place] ?? '');
      const known = number === null ? undefined : numbers.get(number);
      if (number === null || known === undefined) continue;
      if (known) known.push(place);
      else numbers.set(number, [place]);
      if (!tolerance) continue;
      addTo(this.placesByLei, `${partner}|${number}|${lei}`, place);
      if (withTax !== lei) addTo(this.placesByLei, `${partner}|${number}|${withTax}`, place);
    }
  }

  /** The one nearest in time, unless there must be no other. */
  bestFor(eInvoice: EInvoice): number {
    const { number: numberOf, tolerance, onlyOne } = this.step;
    const number = numberOf(eInvoice.invoice_number);
    if (number === null) return none;
    const partner = this.step.ofPartner ? eInvoice.partner_cif : '';
    const all = this.places.get(partner)?.get(number);
    if (!all) return none;
    const lists = tolerance
      ? aroundOf(eInvoice).map((lei) => this.placesByLei.get(`${partner}|${number}|${lei}`))
      : [all];
    let best = none;
    let fewestDays = Infinity;
    let fitting = 0;
    for (const list of lists) {
      let [free, taken] = [0, 0];
      for (const place of list ?? []) {
        if (this.isTaken[place]) {
          taken += 1;
          continue;
        }
        if (free === mostLookedAt || (onlyOne && fitting > 1)) break;
        free += 1;
        if (tolerance && !amountsMatch(eInvoice, amountsAt(this.booked, place), tolerance)) continue;
        const days = this.daysApart(eInvoice.issue_date, this.booked.invoice_date[place] ?? null);
        if (days > halfYear) continue;
        fitting += 1;
        if (days < fewestDays) [best, fewestDays] = [place, days];
      }
      if (list && taken > mostLookedAt) this.dropTaken(list);
    }
    return onlyOne && fitting > 1 ? none : best;
  }

  /** Or whoever comes next would pass all of them again. */
  private dropTaken(list: number[]): void {
    let count = 0;
    for (const place of list) if (!this.isTaken[place]) list[count++] = place;
    list.length = count;
  }

  /** An unknown date excludes nothing, and comes after all that are known. */
  private daysApart(one: string | null, other: string | null): number {
    const days = Math.abs(this.timeOf(one) - this.timeOf(other)) / 86_400_000;
    return Number.isNaN(days) ? halfYear : days;
  }

  /** NaN where the date is none. */
  private timeOf(date: string | null): number {
    let time = this.times.get(date);
    if (time === undefined) {
      time = Date.parse(/^\d{4}-\d\d-\d\d/.exec(date ?? '')?.[0] ?? '');
      this.times.set(date, time);
    }
    return time;
  }
}

const noAmounts: Amounts = { total: 0, tax: 0 };

/** The whole lei of what may fit its amounts; some may stand there twice. */
function aroundOf({ total, total_fara_tva }: EInvoice): number[] {
  const [gross, net] = [Math.floor(total), Math.floor(total_fara_tva)];
  return [gross - 1, gross, gross + 1, net - 1, net, net + 1];
}

/** How many invoices are looked at in one go, and for how many e-invoices one is sought. */
const partLength = 5000;
const searchesInOneGo = 500;
/** Of a list whose invoices cannot be told apart: no firm has as many with one number and amount. */
const mostLookedAt = 1000;

function isInLei({ currency }: EInvoice): boolean {
  return (currency || 'RON') === 'RON';
}

function differencesOf(eInvoice: EInvoice, booked: Amounts) {
  return {
    net: round2(eInvoice.total_fara_tva - booked.total),
    gross: round2(eInvoice.total - (booked.total + booked.tax)),
  };
}

function differenceOf(eInvoice: EInvoice, booked: Amounts) {
  const { net, gross } = differencesOf(eInvoice, booked);
  return Math.abs(net) > AMOUNT_TOL && Math.abs(net) < Math.abs(gross)
    ? { difference: net, basis: 'net' as const }
    : { difference: gross, basis: 'gross' as const };
}
