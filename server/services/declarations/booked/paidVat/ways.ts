import { groupedBy } from '../../../../utils/lists.ts';
import { round2, sumOf } from '../../../../utils/money.ts';
import type { DueVat } from './dueVat.ts';
import type { MovedVat } from './movedVat.ts';
import type { PaidInvoices } from './paidInvoices.ts';
import { ratesInPayment, ratesTogether } from './paidPrices.ts';
import { payeesOf } from './payees.ts';

/**
 * At which rates VAT was charged that an invoice's payment made due, and by whom: each way tells what it can, and the next one
 * gets the rest.
 */
const ways: Way[] = [
  byOwnCode,
  byPaidInvoices,
  byPayee,
  byPrice,
  byShareInPayment,
  byUsualRates,
  atStandardRate,
];

export interface Known {
  /** All that the journal moved. */
  moved: readonly MovedVat[];
  paid: PaidInvoices;
  /** As `ratesPaidOn` has them. */
  times: number[][];
  standardRate: number;
  /** Whether it matters who charged it. */
  withNames: boolean;
  /** Leaves out what does not count, once it is known who charged it. */
  counted: (moved: MovedVat[]) => Promise<MovedVat[]>;
}

interface Told extends Known {
  /** Each way adds to it what it tells, and answers with the rest. */
  told: DueVat[];
}

type Way = (left: MovedVat[], known: Told) => MovedVat[] | Promise<MovedVat[]>;

export async function ratedVat(due: MovedVat[], known: Known): Promise<DueVat[]> {
  const told: DueVat[] = [];
  let left = due;
  for (const way of ways) left = await way(left, { ...known, told });
  return told;
}

/** It has a tax code. */
function byOwnCode(left: MovedVat[], { told, withNames }: Told): MovedVat[] {
  return left.filter(({ partner, rate, vat }) => {
    const isTold = rate > 0 && (partner !== '' || !withNames);
    if (isTold) told.push({ partner, rate, vat });
    return !isTold;
  });
}

/**
 * It comes to what those invoices charge that were paid in these months: all VAT of a partner, or all that names nobody, or
 * else everything.
 */
function byPaidInvoices(left: MovedVat[], { told, paid }: Told): MovedVat[] {
  const isTold = (lines: MovedVat[], charged: DueVat[]) => {
    const [vat, all] = [sumOf(lines, 'vat'), sumOf(charged, 'vat')];
    const isSame = Math.abs(vat - all) <= Math.min(0.5, Math.max(0.05, Math.abs(vat) / 200));
    if (round2(all) === 0 || !isSame) return false;
    for (const one of charged) told.push({ ...one, vat: (one.vat * vat) / all });
    return true;
  };
  const ofPartner = groupedBy(untold(paid.waited, told), ({ partner }) => partner);
  const doubtful = groupedBy(left, ({ partner }) => partner);
  for (const [partner, lines] of doubtful) {
    if (partner !== '' && isTold(lines, ofPartner.get(partner) ?? [])) doubtful.delete(partner);
  }
  const ofOthers = untold(paid.waited, told).filter(({ partner }) => !doubtful.has(partner));
  if (isTold(doubtful.get('') ?? [], ofOthers)) doubtful.delete('');
  const others = [...doubtful.values()].flat();
  return isTold(others, untold(paid.waited, told)) ? [] : others;
}

/** Where an entry pays several it stands beside one of the payments: then the ways above may tell. */
async function byPayee(left: MovedVat[], known: Told): Promise<MovedVat[]> {
  if (left.every(({ partner }) => partner)) return left;
  const payees = await payeesOf(known.moved, known);
  const named = left.map((one) => {
    const payment = payees.get(one.id);
    return payment ? { ...one, partner: payment.partner, payments: [payment] } : one;
  });
  return byPaidInvoices(byOwnCode(await known.counted(named), known), known);
}

/** With its bases it comes to what is paid, there or in the whole month. */
function byPrice(left: MovedVat[], { told, paid, times }: Told): MovedVat[] {
  return paidTogether(left, paid).flatMap(({ lines, amount, inMonth }) => {
    const rates = ratesTogether(lines, amount, times) ?? ratesTogether(lines, inMonth, times);
    if (!rates) return lines;
    for (const [place, { partner, vat }] of lines.entries()) {
      told.push({ partner, rate: rates[place] ?? 0, vat });
    }
    return [];
  });
}

/** It has the share of a rate in what is paid, or lies between two that the partner charges. */
function byShareInPayment(left: MovedVat[], { told, paid, times }: Told): MovedVat[] {
  return paidTogether(left, paid).flatMap(({ lines, amount }) => {
    const [{ partner = '' } = {}] = lines;
    const vat = sumOf(lines, 'vat');
    const parts = ratesInPayment(vat, amount, paid.usualRates(partner), times);
    if (!parts) return lines;
    for (const { rate, part } of parts) told.push({ partner, rate, vat: vat * part });
    return [];
  });
}

/** VAT beside the same payments to a partner, or his notes of a day, with what he was paid there. */
function paidTogether(left: MovedVat[], { payments }: PaidInvoices) {
  const groups = groupedBy(
    left,
    ({ day, partner, payments: beside }) => `${beside[0]?.id ?? day} ${beside.length} ${partner}`,
  );
  return Array.from(groups.values(), (lines) => {
    const [{ kind, partner, day, payments: beside }] = lines as [MovedVat];
    // Among all suppliers who are paid some charge no VAT, or none on payment.
    if (kind === 'purchase' && partner === '') return { lines, amount: 0, inMonth: 0 };
    const paidIn = (time: string) => payments.get(`${partner} ${time}`) ?? 0;
    return beside.length > 0
      ? { lines, amount: sumOf(beside, 'amount'), inMonth: 0 }
      : { lines, amount: paidIn(day), inMonth: paidIn(day.slice(0, 7)) };
  });
}

/** It is shared out as his invoices have it; where nobody is named, as those of all who were paid. */
function byUsualRates(left: MovedVat[], { told, paid }: Told): MovedVat[] {
  if (left.length === 0) return left;
  const charged = untold([...paid.waited, ...paid.guessed], told);
  const ofPartner = groupedBy(charged, ({ partner }) => partner);
  const ofRate = groupedBy(charged, ({ rate }) => rate);
  // One sum for each: thousands of notes may stand against thousands of partners.
  return [...groupedBy(left, ({ partner, rate }) => `${rate} ${partner}`).values()].flatMap((lines) => {
    const [{ partner = '', rate = 0 } = {}] = lines;
    const vat = sumOf(lines, 'vat');
    const rests = partner ? (ofPartner.get(partner) ?? []) : (ofRate.get(rate) ?? charged);
    // Those of the other sign, such as credit notes that were paid back, have their part where all come to the VAT. Else
    // they may nearly cancel the others: then each would get many times its part.
    const isWhole = Math.abs(sumOf(rests, 'vat') - vat) <= Math.min(2, Math.abs(vat) / 200);
    const alike = isWhole ? rests : rests.filter((one) => one.vat * vat > 0);
    const some = alike.length > 0 ? alike : partner ? usualVat(partner, paid) : rests;
    const all = some.reduce((sum, one) => sum + one.vat, 0);
    if (all === 0) return lines;
    for (const one of some) {
      told.push({ partner: partner || one.partner, rate: rate || one.rate, vat: (one.vat * vat) / all });
    }
    return [];
  });
}

/** Of a leu that a partner is owed, or owes; credit notes alone show his rates, but no share. */
const usualVat = (partner: string, { usualRates }: PaidInvoices): DueVat[] =>
  usualRates(partner).map(({ rate, share }) => ({ partner, rate, vat: share || 1e-6 }));

/** Nothing tells more. */
function atStandardRate(left: MovedVat[], { told, standardRate }: Told): MovedVat[] {
  for (const { partner, rate, vat } of left) told.push({ partner, rate: rate || standardRate, vat });
  return [];
}

/** What invoices charge and no line has told yet, by partner and rate. */
function untold(charged: DueVat[], told: DueVat[]): DueVat[] {
  const sums = new Map<string, DueVat>();
  const sumWith = ({ partner, rate }: DueVat) => sums.get(`${rate} ${partner}`);
  for (const one of charged) {
    const sum = sumWith(one);
    if (sum) sum.vat += one.vat;
    else sums.set(`${one.rate} ${one.partner}`, { ...one });
  }
  const nameless = new Map<number, number>();
  for (const one of told) {
    const sum = sumWith(one);
    if (sum) sum.vat -= one.vat;
    else if (one.partner === '') nameless.set(one.rate, (nameless.get(one.rate) ?? 0) + one.vat);
  }
  const left = [...sums.values()].filter(({ vat }) => Math.abs(vat) > 0.05);
  const ofRate = groupedBy(left, ({ rate }) => rate);
  // What names nobody is taken off all of its rate.
  for (const [rate, vat] of nameless) {
    const some = ofRate.get(rate) ?? [];
    const part = Math.max(0, 1 - vat / sumOf(some, 'vat'));
    for (const one of some) one.vat *= Number.isFinite(part) ? part : 0;
  }
  return left.filter(({ vat }) => Math.abs(vat) > 0.05);
}
