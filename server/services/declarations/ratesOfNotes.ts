/*
 * Finds the rate of VAT booked without one by setting it against what moved on the same partner's
 * account that day. Payments are tried first; a sum that stands alone and is still open is then
 * split between the two rates of the partner's invoices, which are read for such partners only.
 * The caller's array is changed in place: its lines get their rates, and a split adds a line to
 * it.
 */
import { getDatabase } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { addTo, groupedBy, placeholders, slicesOf } from '../../utils/lists.ts';
import {
  hasDocuments,
  importAsPeriod,
  openBooks,
  periodsBeside,
  prefixCondition,
  type Books,
} from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { accountsOf, type PaidVat } from './movedVat.ts';
import { ratesPaidOn, settledBy } from './paidRates.ts';
import { taxedInvoices, type TaxedInvoice } from './taxedInvoices.ts';

/**
 * Some programs write VAT apart from its payment, or that of two rates in one sum: what the partner was paid that day tells
 * its rates.
 */
export async function tellRatesOfNotes(books: Books, moved: PaidVat[], day: string): Promise<void> {
  const untold = moved.filter(({ rate, partner }) => rate === null && partner);
  const times = ratesPaidOn(day);
  for (const [kind, ofKind] of groupedBy(untold, (one) => one.kind)) {
    const alone: { line: PaidVat; amount: number }[] = [];
    for (const some of slicesOf(ofKind, 500)) {
      const payments = groupedBy(await paidOnDaysOf(some, kind), keyOf);
      const dayOf = (one: PaidVat) => payments.get(keyOf(one))?.[0]?.day;
      // Notes of one day and partner face the same payments, so they are judged together, and the
      // first one's key finds the payments for all. Those without a payment share the day
      // `undefined` and are passed over.
      for (const vat of groupedBy(some, (one) => `${dayOf(one)} ${one.partner}`).values()) {
        for (const { amount } of (vat[0] && payments.get(keyOf(vat[0]))) ?? []) {
          for (const { line, rate } of settledBy(amount, vat, times)) line.rate = rate;
          const [line, ...others] = vat;
          // A line comes here once for each payment of its day, so it can be in `alone` several
          // times.
          if (line && others.length === 0) alone.push({ line, amount });
        }
      }
      await turnOfEventLoop();
    }
    const left = alone.filter(({ line }) => line.rate === null);
    const invoices = await invoicesOf(books, kind, [...new Set(left.map(({ line }) => line.partner))]);
    for (const { line, amount } of left) moved.push(...secondRate(line, amount, invoices));
  }
}

/**
 * One sum beside a payment to who charges two rates has both where its share lies between them: it keeps the higher, and
 * gives what is at the other.
 */
function secondRate(line: PaidVat, amount: number, invoices: ReadonlyMap<string, TaxedInvoice[]>): PaidVat[] {
  // An earlier payment of the same day may have split this line already; a second split would add
  // its VAT again.
  if (line.rate !== null) return [];
  const charged = (invoices.get(line.partner) ?? []).flatMap(({ parts }) => parts.map(({ rate }) => rate));
  // With one rate or none `high` stays 0, which leaves no range for the share to lie in.
  const [low = 0, high = 0, ...others] = [...new Set(charged)].sort((one, other) => one - other);
  const share = (line.vat / (amount - line.vat)) * 100;
  if (others.length > 0 || share <= low || share >= high) return [];
  // VAT of 28 in a payment of 228 is a share of 14. Between 9 and 19 that makes 28 × 19 × 5 / 14 /
  // 10 = 19 at the higher rate, and leaves 9 at the lower.
  const atHigh = (line.vat * high * (share - low)) / share / (high - low);
  // Copied before `line` changes, as the rest is taken from its old sum.
  const rest = { ...line, rate: low, vat: line.vat - atHigh };
  Object.assign(line, { rate: high, vat: atHigh });
  return [rest];
}

/** Those of this file, and of the half year before for whom these show one rate at most: he may be paid for older ones. */
async function invoicesOf(
  books: Books,
  kind: PaidVat['kind'],
  partners: string[],
): Promise<ReadonlyMap<string, TaxedInvoice[]>> {
  const found = new Map<string, TaxedInvoice[]>();
  if (partners.length === 0) return found;
  const file = await findImport(books.importId);
  const start = file ? importAsPeriod(file).firstDay : '';
  const periods = file ? await periodsBeside(file, hasDocuments) : [];
  const earlier = periods.filter(({ lastDay }) => lastDay < start).slice(-6);
  const hasOneRate = (partner: string) => {
    const parts = (found.get(partner) ?? []).flatMap((invoice) => invoice.parts);
    // True also for a partner without invoices so far, who is thus looked for further back.
    return parts.every(({ rate }) => rate === parts[0]?.rate);
  };
  // This file first, then the earlier periods from the latest back.
  for (const importId of [
    books.importId,
    ...earlier.reverse().flatMap(({ imports }) => imports.map(({ id }) => id)),
  ]) {
    // Who has shown two rates is dropped from the search, so older invoices cannot bring a third,
    // at which `secondRate` gives up.
    const left = partners.filter(hasOneRate);
    if (left.length === 0) break;
    for (const invoice of await taxedInvoices(openBooks(importId), kind, 'partner', left)) {
      addTo(found, invoice.partner, invoice);
    }
  }
  return found;
}

/**
 * `entry` is the one that has the VAT, not the one that pays.
 */
interface Payment extends Pick<PaidVat, 'entry' | 'partner'> {
  day: string;
  amount: number;
}

const keyOf = ({ entry, partner }: Pick<PaidVat, 'entry' | 'partner'>) => `${entry} ${partner}`;

/** By the entries that have the VAT. */
async function paidOnDaysOf(vat: PaidVat[], kind: PaidVat['kind']): Promise<Payment[]> {
  const { partner, column } = accountsOf[kind];
  // The two lists are matched apart, so pairs of entry and partner that no VAT line has may come
  // back too; looking up by `keyOf` passes over them. The side of the account tells payments from
  // charges: debit for purchases, credit for sales.
  return await getDatabase().all<Payment>(
    `SELECT note.id AS entry, line.${column} AS partner, note.transaction_date AS day,
       ABS(line.debit_amount - line.credit_amount) AS amount
     FROM tranzactii note
     JOIN tranzactii paying ON paying.import_id = note.import_id AND paying.transaction_date = note.transaction_date
     JOIN transaction_lines line ON line.tranzactie_id = paying.id
     WHERE note.id IN (${placeholders(vat)}) AND line.${column} IN (${placeholders(vat)})
       AND ${prefixCondition('line.account_id', partner)}
       AND line.debit_amount ${kind === 'purchase' ? '>' : '<'} line.credit_amount
     ORDER BY line.id`,
    [...vat.map(({ entry }) => entry), ...vat.map((one) => one.partner)],
  );
}
