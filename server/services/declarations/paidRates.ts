import { vatRates, vatRatesOn } from '../../data/legalLimits.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import type { TaxedInvoice } from './taxedInvoices.ts';

/** Who charged VAT that is due because he was paid, and at which rates. */

/** A line of the journal with such VAT. */
interface DueLine {
  partner: string;
  /** That of its tax code; 0 without one. */
  rate: number;
  document: string;
  vat: number;
}

interface Payment {
  partner: string;
  document: string;
  /** With the sign of the VAT that it makes due. */
  amount: number;
}

export interface Known {
  /** As `ratesPaidOn` has them. */
  times: number[][];
  numbered: ReadonlyMap<string, TaxedInvoice[]>;
  ofPartner: ReadonlyMap<string, TaxedInvoice[]>;
}

interface Part {
  partner: string;
  /** Null where nothing tells it. */
  rate: number | null;
  vat: number;
}

/**
 * Each line by its own tax code, or by the invoice that it or the payment names; else by the only rate that stands beside
 * it, or by those at which VAT and bases come to what is paid. Where nothing of this tells, by an invoice of the partner
 * that has the same VAT, and last by its share in the payment.
 */
export function chargedBy<Line extends DueLine>(
  lines: Line[],
  paid: Payment[],
  known: Known & { rateBeside: number },
): (Part & { line: Line; isPaid: boolean })[] {
  const sign = Math.sign(sumOf(lines, 'vat'));
  return groupsOf(lines, paid, known.times).flatMap((group) => {
    const payments = Array.from(
      groupedBy(group.paid, ({ partner }) => partner),
      ([partner, those]) => ({ partner, document: '', amount: sumOf(those, 'amount') }),
    ).filter(({ amount }) => Math.sign(round2(amount)) === sign);
    const [payment, another] = payments;
    const hasOnePayment = payment && !another && group.lines.length > 1;
    const rates = hasOnePayment ? ratesTogether(group.lines, payment.amount, known.times) : null;
    return group.lines.flatMap((line, place) =>
      partsOf(line, known.rateBeside || (rates?.[place] ?? 0), { ...group, payments }, known).map((part) => ({
        ...part,
        line,
        isPaid: payments.some(({ partner }) => partner === part.partner),
      })),
    );
  });
}

interface Group<Line = DueLine> {
  lines: Line[];
  paid: Payment[];
}

/** VAT beside what was paid with it: to the partner whom it names, or else what it and its bases come to. */
function groupsOf<Line extends DueLine>(lines: Line[], paid: Payment[], times: number[][]): Group<Line>[] {
  const paidTo = groupedBy(paid, ({ partner }) => partner);
  const named = groupedBy(lines, ({ partner }) => partner);
  const nameless = named.get('') ?? [];
  named.delete('');
  const groups = Array.from(named, ([partner, those]) => ({
    lines: those,
    paid: [...(paidTo.get(partner) ?? []), ...(paidTo.get('') ?? [])],
  }));
  if (paidTo.size < 2) return [...groups, { lines: nameless, paid }];
  // A bank's whole statement may be one entry, with the VAT in the order of the payments.
  for (const one of paid) {
    const settled = settledBy(one.amount, nameless, times);
    if (settled.length > 0) groups.push({ lines: settled.map(({ line }) => line), paid: [one] });
  }
  return [...groups, ...nameless.map((line) => ({ lines: [line], paid }))];
}

/** Takes off the head of some VAT what comes to a payment with its bases, and tells the rates. */
export function settledBy<Line extends { vat: number }>(amount: number, lines: Line[], times: number[][]) {
  for (const count of [1, 2, 3, 4]) {
    const rates = ratesTogether(lines.slice(0, count), amount, times);
    if (rates) return lines.splice(0, count).map((line, place) => ({ line, rate: rates[place] ?? null }));
  }
  return [];
}

function partsOf(
  line: DueLine,
  rateBeside: number,
  { lines, paid, payments }: Group & { payments: Payment[] },
  { times, numbered, ofPartner }: Known,
): Part[] {
  const all = sumOf(lines, 'vat');
  const isSame = (vat: number) => Math.abs(vat - line.vat) < 0.05 || Math.abs(vat - all) < 0.05;
  if (line.rate === 0) {
    const namedBy = ({ document, partner, amount }: Payment): PaidInvoice[] => {
      const found = (numbered.get(document) ?? []).filter((one) => !partner || one.partner === partner);
      return found.length === 1 ? found.map((invoice) => ({ invoice, part: partPaid(invoice, amount) })) : [];
    };
    const own = namedBy({ ...line, amount: Infinity });
    const named = own.length > 0 ? own : paid.flatMap(namedBy);
    const exact = named.find(({ invoice, part }) => isSame(invoice.vat * part));
    const parts = split(line.vat, exact ? [exact] : named);
    if (parts.length > 0) return parts;
  }
  const rate = line.rate || rateBeside;
  if (rate === 0) {
    // A note of its own pays nobody.
    for (const { partner, amount } of payments.length > 0 ? payments : [{ ...line, amount: Infinity }]) {
      const invoices = ofPartner.get(partner) ?? [];
      const invoice = invoices.find((one) => isSame(one.vat * partPaid(one, amount)));
      if (invoice) return split(line.vat, [{ invoice, part: 1 }]);
    }
  }
  const nearest = closest(all, payments, rate ? [rate] : (times.at(-1) ?? []));
  return [{ partner: line.partner || nearest.partner, rate: rate || nearest.rate, vat: line.vat }];
}

interface PaidInvoice {
  invoice: TaxedInvoice;
  part: number;
}

const partPaid = ({ owed }: TaxedInvoice, amount: number) => Math.min(1, Math.abs(amount / owed));

/** VAT among the rates of the invoices that it belongs to. */
function split(vat: number, invoices: PaidInvoice[]): Part[] {
  const shares = invoices.flatMap(({ invoice: { partner, parts }, part }) =>
    parts.map((one) => ({ partner, rate: one.rate, vat: one.vat * part })),
  );
  const total = sumOf(shares, 'vat');
  return total === 0 ? [] : shares.map((one) => ({ ...one, vat: (vat * one.vat) / total }));
}

/** The payment in which VAT has a share that fits one of the rates, and the rate; null where none fits. */
function closest(vat: number, payments: Payment[], rates: readonly number[]) {
  const fitting = payments.flatMap(({ partner, amount }) => {
    const price = Math.abs(amount) - Math.abs(vat);
    const share = price > 0 ? (Math.abs(vat) / price) * 100 : 0;
    return rates.map((rate) => ({ partner, rate, distance: Math.abs(rate - share) }));
  });
  const [best] = fitting.filter(({ distance }) => distance < 0.5).sort((a, b) => a.distance - b.distance);
  return best ?? { partner: payments[0]?.partner ?? '', rate: null };
}

/** The rates of invoices that are still paid on a day, time by time and the latest first; all of them stand last. */
export function ratesPaidOn(day: string): number[][] {
  const oldest = `${Number(day.slice(0, 4)) - 5}${day.slice(4)}`;
  const ends = vatRates.flatMap(({ until = '' }) => (oldest < until && until < day ? until : []));
  const times = [day, ...[...new Set(ends)].sort().reverse()].map(vatRatesOn);
  return [...times, [...new Set(times.flat())]];
}

/**
 * The rates at which some VAT and its bases come to what is paid; null where none do. VAT at the same rate seldom stands
 * apart, and most invoices are of the latest time: others must come nearer, by some bani.
 */
function ratesTogether(lines: { vat: number }[], paid: number, times: number[][]): number[] | null {
  // Programs round VAT line by line.
  const tolerance = Math.max(0.5, Math.abs(paid) / 10_000);
  const [best] = times
    .flatMap((rates, age) =>
      combinations(rates, lines.length).map((some) => {
        const left = some.reduce((sum, rate, i) => sum - (lines[i]?.vat ?? 0) * (1 + 100 / rate), paid);
        const isApart = new Set(some).size === some.length;
        return { some, distance: Math.abs(left), doubt: age / 10 + (isApart ? 0 : 0.2) };
      }),
    )
    .filter(({ distance }) => distance < tolerance)
    .sort((one, other) => one.distance + one.doubt - other.distance - other.doubt);
  return best?.some ?? null;
}

/** None where there are too many to try. */
function combinations(rates: readonly number[], length: number): number[][] {
  if (rates.length ** length > 1000) return [];
  let all: number[][] = [[]];
  for (let i = 0; i < length; i += 1) all = all.flatMap((some) => rates.map((rate) => [...some, rate]));
  return all;
}
