/*
 * Collects the VAT of invoices that falls due with their payment, and splits it into what was
 * booked at once and what waited on 4428. The invoices up to the end of the months are read first,
 * then the paid share of each debt is found, and the two are multiplied. Invoices from earlier
 * files join in only when the waiting VAT is asked for. Beside this, the full amounts are kept by
 * partner.
 */
import type { Months } from '../../../../contract/declaredMonths.ts';
import { CASH_VAT_CODES, isTaxedHere } from '../../../data/taxCodes.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { invoiceTables, ofMonths, type Books, type InvoiceKind } from '../../books/index.ts';
import { vatOfEntries } from '../bookedVat.ts';
import { ratesOfCodes } from '../domesticTrade.ts';
import {
  isDuePaidInPlace,
  isReversedInPlace,
  rateInPlaceOf,
  withRates,
  type CodedSum,
} from '../uncodedVat.ts';
import type { DueVat } from './dueVat.ts';
import { earlierInvoices } from './earlierInvoices.ts';
import type { MovedVat } from './movedVat.ts';
import { paidDebts, type PaidDebts } from './paidDebts.ts';

/** What invoices charge that were paid in some months. */
export interface PaidInvoices extends Pick<PaidDebts, 'unknown' | 'payments'> {
  kind: InvoiceKind;
  /** What was booked on 4426 or 4427 at once, since the invoice is paid in the same months. */
  atOnce: DueVat[];
  /** What waited on 4428 until then. */
  waited: DueVat[];
  /** All that a partner invoiced, or was invoiced, in these files. */
  invoiced: ReadonlyMap<string, { owed: number; parts: DueVat[] }>;
}

interface Wanted {
  months: Months | null;
  /** Whether the firm is on cash VAT itself: then all that it buys and sells here is. */
  onCashVat: boolean;
  /** What the journal moved from 4428. */
  moved: readonly MovedVat[];
  /** Without it only `atOnce` is told. */
  withWaited: boolean;
}

export async function paidInvoices(
  books: Books,
  kind: InvoiceKind,
  { months, onCashVat, moved, withWaited }: Wanted,
): Promise<PaidInvoices> {
  const invoices = await dueWhenPaid(books, kind, { months, onCashVat, withWaited });
  const partners = new Set(invoices.map(({ partner }) => partner));
  // Partners with a balance but no invoice in this file may have paid one from an earlier file, so
  // they must be in the set before the debts are worked out.
  if (withWaited) {
    for (const { partner_id } of (
      await books[kind === 'sales' ? 'customers' : 'suppliers'].balances()
    ).values())
      partners.add(partner_id);
  }
  const find = withWaited ? earlierInvoices(books, kind) : undefined;
  const debts = await paidDebts(books, kind, { partners, months, earlierInvoices: find });
  const { groupOf } = await books.postedInvoices();
  const booked = await vatOfEntries(books);
  const movedIn = groupedBy(moved, ({ entry }) => groupOf(entry));
  const [atOnce, waited]: [DueVat[], DueVat[]] = [[], []];
  for (const [entry, sums] of groupedBy(invoices, (one) => one.entry)) {
    // VAT that came to the due account from 4428 was not booked at once, so it is taken off.
    const due = (booked.get(entry)?.[kind].vat ?? 0) - sumOf(movedIn.get(entry) ?? [], 'vat');
    const all = sumOf(sums, 'vat');
    // The share booked at once, held between 0 and 1. With 57 booked at once of 190 it is 0.3; if
    // half of a sum with 100 of VAT is paid, 15 of the 50 go to atOnce and 35 to waited.
    const part = all === 0 ? 0 : Math.min(1, Math.max(0, due / all));
    for (const { isWithin, entry: _, owed: __, ...sum } of sums) {
      const vat = sum.vat * debts.partOf(entry, sum.partner);
      // The part booked at once counts only for invoices of these months, while the waiting part
      // counts for older ones too.
      if (isWithin && round2(vat * part) !== 0) atOnce.push({ ...sum, vat: vat * part });
      if (round2(vat * (1 - part)) !== 0) waited.push({ ...sum, vat: vat * (1 - part) });
    }
  }
  const isMeant = isDueWhenPaid(onCashVat);
  const invoiced = new Map<string, { owed: number; parts: DueVat[] }>();
  const add = (partner: string, owed: number, parts: DueVat[]) => {
    const known = invoiced.get(partner);
    // The list is copied because later calls push to it, which would otherwise change the caller's
    // own.
    if (!known) invoiced.set(partner, { owed, parts: [...parts] });
    else {
      known.owed += owed;
      known.parts.push(...parts);
    }
  };
  for (const { isWithin: _, entry: __, owed, ...sum } of invoices) add(sum.partner, owed, [sum]);
  for (const { invoice, part } of debts.older) {
    const parts = invoice.parts
      .filter(({ code }) => isMeant(code))
      .map((one) => ({ ...one, kind, partner: invoice.partner }));
    // Only the paid part is due, but the partner's totals get the whole invoice: with a part of
    // 0.25, VAT of 40 adds 10 here and 40 there.
    waited.push(...parts.map((one) => ({ ...one, vat: one.vat * part })));
    add(invoice.partner, invoice.owed, parts);
  }
  return { kind, atOnce, waited, invoiced, unknown: debts.unknown, payments: debts.payments };
}

/** What the customs collect has no rate. */
const isDueWhenPaid = (onCashVat: boolean) => (code: string) =>
  onCashVat
    ? isTaxedHere(code) || (Boolean(rateInPlaceOf(code)) && !isReversedInPlace(code))
    : CASH_VAT_CODES.has(code) || isDuePaidInPlace(code);

interface InvoicedVat extends DueVat {
  /** The group of entries that posts it. */
  entry: number;
  /**
   * Stands on the first part of a row and is 0 on its others, so that sums by partner count it
   * once.
   */
  owed: number;
  /**
   * 1 for an invoice of the months asked for, 0 for an earlier one.
   */
  isWithin: number;
}

/** What is due when it is paid, by invoice and rate, until the months end. */
async function dueWhenPaid(
  books: Books,
  kind: InvoiceKind,
  { months, onCashVat, withWaited }: Omit<Wanted, 'moved'>,
): Promise<InvoicedVat[]> {
  const { groups } = await books.postedInvoices();
  const rateOf = await ratesOfCodes(books);
  const rated = await withRates(books, kind);
  const booked = await vatOfEntries(books);
  const isMeant = isDueWhenPaid(onCashVat);
  // Tells an invoice whose VAT was deferred by its posting, even if its tax code does not say so.
  const waits = (entry: number) => booked.get(entry)?.isWaiting && booked.get(entry)?.[kind].count === 0;
  const within = months && ofMonths('invoice', months);
  const codes = [...CASH_VAT_CODES].map((code) => `'${code}'`).join(', ');
  const found: InvoicedVat[] = [];
  // Reads from the beginning of the file, since an older invoice may be paid only now; isWithin
  // keeps the two apart. Without months, every invoice is within.
  for await (const rows of books[kind === 'sales' ? 'sales' : 'purchases'].slices<
    CodedSum & { partner: string; owed: number; isWithin: number }
  >({
    select: `line.invoice_id AS invoice, COALESCE(invoice.${invoiceTables[kind].partner}, '') AS partner,
      line.tax_code AS code, line.base, line.vat, line.owed,
      ${within ? `CASE WHEN ${within.where} THEN 1 ELSE 0 END` : '1'} AS isWithin`,
    selectParameters: within?.parameters,
    where: onCashVat || withWaited ? '' : `line.tax_code IN (${codes})`,
    months: months && { ...months, first: 0 },
  })) {
    for (const { partner, isWithin, owed, ...row } of rows) {
      const entry = groups[kind].get(row.invoice);
      // Without a group of entries there is nothing to compare the VAT with, so such an invoice is
      // left out altogether.
      if (entry === undefined) continue;
      for (const [place, { code, vat }] of rated(row).entries()) {
        const isAsked = isMeant(code) || (withWaited && isTaxedHere(code) && waits(entry));
        // A sum that is not asked for stays with zero VAT instead of being dropped, because what
        // it owes still belongs to the partner's total.
        const sum = { kind, partner, rate: rateOf(code), vat: isAsked ? vat : 0, code, entry, isWithin };
        found.push({ ...sum, owed: place === 0 ? owed : 0 });
      }
    }
  }
  return found;
}
