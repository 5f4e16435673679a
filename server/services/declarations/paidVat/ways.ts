import { groupedBy } from '../../../utils/lists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import type { DueVat } from './dueVat.ts';
import type { MovedVat } from './movedVat.ts';
import type { PaidInvoices } from './paidInvoices.ts';
import { payeesOf } from './payees.ts';
import { ratesTogether, shareOf } from './paidPrices.ts';

export interface Known {
  paid: PaidInvoices;
  /** As `ratesPaidOn` has them. */
  times: number[][];
  standardRate: number;
  /** Whether it matters who charged it. */
  withNames: boolean;
  /** Leaves out what does not count, once it is known who charged it. */
  counted: (moved: MovedVat[]) => Promise<MovedVat[]>;
}

type Way = (
  left: MovedVat[],
  known: Known & { moved: MovedVat[]; told: DueVat[] },
) => MovedVat[] | Promise<MovedVat[]>;

/**
 * At which rates VAT was charged that an invoice's payment makes due, and by whom: each way tells what it can and leaves the
 * rest to the next.
 */
const ways: Way[] = [
  byOwnCode,
  byCodeBeside,
  byPaidInvoices,
  byPayee,
  byPrice,
  byShare,
  byUsualRates,
  atStandardRate,
];

export async function charged(moved: MovedVat[], known: Known): Promise<DueVat[]> {
  const told: DueVat[] = [];
  let left = moved;
  for (const way of ways) left = await way(left, { ...known, moved, told });
  return told;
}

/** Its own tax code has the rate. */
function byOwnCode(left: MovedVat[], { told, withNames }: Parameters<Way>[1]) {
  return left.filter((one) => {
    const isTold = one.rate > 0 && (one.partner !== '' || !withNames);
    if (isTold) told.push(dueAt(one, one.rate));
    return !isTold;
  });
}

/** Other lines of its entry have one. */
function byCodeBeside(left: MovedVat[], known: Parameters<Way>[1]) {
  return byOwnCode(
    left.map((one) => ({ ...one, rate: one.rate || one.rateBeside })),
    known,
  );
}

/** It comes to what those invoices charge that were paid in these months. */
function byPaidInvoices(left: MovedVat[], { told, paid }: Parameters<Way>[1]) {
  const ofPartner = groupedBy(left, ({ partner }) => partner);
  const isTold = (lines: MovedVat[], due: DueVat[]) => {
    const [vat, all] = [sumOf(lines, 'vat'), sumOf(due, 'vat')];
    const isSame = lines.length > 0 && Math.abs(vat - all) <= Math.max(0.05, Math.abs(vat) / 200);
    if (isSame && all !== 0) for (const one of due) told.push({ ...one, vat: (one.vat * vat) / all });
    return isSame && all !== 0;
  };
  const due = groupedBy(untold(paid.waited, told), ({ partner }) => partner);
  const stillLeft = [...ofPartner].flatMap(([partner, lines]) =>
    partner !== '' && isTold(lines, due.get(partner) ?? []) ? [] : lines,
  );
  // Nobody is named: then all who were paid are meant.
  const nameless = stillLeft.filter(({ partner }) => partner === '');
  const named = stillLeft.filter(({ partner }) => partner !== '');
  const others = new Set(named.map(({ partner }) => partner));
  const ofOthers = untold(paid.waited, told).filter(({ partner }) => !others.has(partner));
  return isTold(nameless, ofOthers) ? named : stillLeft;
}

/** What is left of some VAT when all is taken off that is told already. */
function untold(due: DueVat[], told: DueVat[]): DueVat[] {
  const keyOf = ({ partner, rate }: DueVat) => `${rate} ${partner}`;
  const sums = new Map<string, DueVat>();
  for (const one of due) {
    const sum = sums.get(keyOf(one));
    if (sum) sum.vat += one.vat;
    else sums.set(keyOf(one), { ...one });
  }
  const nameless = new Map<number, number>();
  for (const one of told) {
    const sum = sums.get(keyOf(one));
    if (sum) sum.vat -= one.vat;
    else if (one.partner === '') nameless.set(one.rate, (nameless.get(one.rate) ?? 0) + one.vat);
  }
  const left = [...sums.values()].filter(({ vat }) => Math.abs(vat) > 0.05);
  const ofRate = groupedBy(left, ({ rate }) => rate);
  return left.flatMap((one) => {
    const all = sumOf(ofRate.get(one.rate) ?? [], 'vat');
    const vat = all === 0 ? one.vat : one.vat * Math.max(0, 1 - (nameless.get(one.rate) ?? 0) / all);
    return Math.abs(vat) > 0.005 ? { ...one, vat } : [];
  });
}

/** Where an entry pays several it comes to one of the payments: then his invoices may tell. */
async function byPayee(left: MovedVat[], known: Parameters<Way>[1]) {
  if (left.every(({ partner }) => partner)) return left;
  const { moved, paid, times, counted } = known;
  const withNames = moved[0]?.kind === 'purchase';
  const payees = payeesOf(moved, { ratesOf: (partner) => ratesIn(paid, partner), times, withNames });
  const named = left.map((one) => {
    const payment = payees.get(one.id);
    return payment ? { ...one, partner: payment.partner, payments: [payment] } : one;
  });
  return byPaidInvoices(byOwnCode(await counted(named), known), known);
}

/** VAT and its bases come to what is paid with it. */
function byPrice(left: MovedVat[], { told, paid, times }: Parameters<Way>[1]) {
  return paidTogether(left).flatMap((lines) => {
    for (const amount of amountsPaid(lines, paid)) {
      const rates = ratesTogether(lines, amount, times);
      if (!rates) continue;
      for (const [place, line] of lines.entries()) told.push(dueAt(line, rates[place] ?? 0));
      return [];
    }
    return lines;
  });
}

/** By partner and entry; notes of their own by the day. */
const paidTogether = (left: MovedVat[]) => [
  ...groupedBy(left, ({ entry, day, payments, partner }) =>
    [payments.length > 0 ? entry : day, partner].join(' '),
  ).values(),
];

/** What was paid with some VAT of an entry and a partner: there, or on that day. */
function amountsPaid([line]: MovedVat[], { payments }: PaidInvoices): number[] {
  if (!line) return [];
  return line.payments.length > 0
    ? [sumOf(line.payments, 'amount')]
    : (payments.get(`${line.partner} ${line.day}`) ?? []);
}

/** It has the share of a rate in what is paid with it, or lies between two that the partner charges. */
function byShare(left: MovedVat[], { told, paid, times }: Parameters<Way>[1]) {
  return paidTogether(left).flatMap((lines) => {
    const vat = sumOf(lines, 'vat');
    for (const amount of amountsPaid(lines, paid)) {
      const rates = shareOf(vat, amount, { charged: ratesIn(paid, lines[0]?.partner ?? ''), times });
      if (rates.length === 0) continue;
      for (const line of lines) {
        for (const { rate, part } of rates) told.push({ ...dueAt(line, rate), vat: line.vat * part });
      }
      return [];
    }
    return lines;
  });
}

/** By the rates of the partner's invoices; where nobody is named, by those of all who were paid. */
function byUsualRates(left: MovedVat[], { told, paid }: Parameters<Way>[1]) {
  if (left.length === 0) return left;
  const due = [...untold(paid.waited, told), ...guessed(paid)];
  const ofPartner = groupedBy(due, ({ partner }) => partner);
  const ofRate = groupedBy(due, ({ rate }) => rate);
  // One sum for each: as many lines may stand against as many partners.
  return [...groupedBy(left, ({ partner, rate }) => `${rate} ${partner}`).values()].flatMap((lines) => {
    const [first] = lines;
    if (!first) return [];
    const { partner, rate } = first;
    const own = partner ? ofPartner.get(partner) : rate ? ofRate.get(rate) : due;
    const [vat, all] = [sumOf(lines, 'vat'), sumOf(own ?? [], 'vat')];
    if (!own || round2(all) === 0) return lines;
    for (const one of own) told.push({ ...one, vat: (one.vat * vat) / all });
    return [];
  });
}

/** What was paid for invoices that no file has, at the rates of those that one has. */
function guessed({ unknown, invoiced }: PaidInvoices): DueVat[] {
  return [...unknown].flatMap(([partner, amount]) => {
    const { owed = 0, parts = [] } = invoiced.get(partner) ?? {};
    return owed > 0 ? parts.map((one) => ({ ...one, vat: (one.vat * amount) / owed })) : [];
  });
}

function atStandardRate(left: MovedVat[], { told, standardRate }: Parameters<Way>[1]) {
  for (const one of left) told.push(dueAt(one, one.rate || standardRate));
  return [];
}

const dueAt = ({ kind, partner, vat, code }: MovedVat, rate: number): DueVat => ({
  kind,
  partner,
  vat,
  code,
  rate,
});

/** The rates of a partner's invoices; whom the firm has sold nothing else is thought to pay the usual ones. */
function ratesIn({ invoiced, kind }: PaidInvoices, partner: string): number[] {
  const own = invoiced.get(partner);
  const some = own ? [own] : kind === 'sales' || partner === '' ? [...invoiced.values()] : [];
  const parts = some.flatMap((one) => one.parts);
  return [...new Set(parts.flatMap(({ rate, vat }) => (vat === 0 ? [] : rate)))];
}
