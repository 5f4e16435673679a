import type { Months } from '../../../../../contract/declaredMonths.ts';
import { CASH_VAT_CODES, isTaxedHere } from '../../../../data/taxCodes.ts';
import { groupedBy } from '../../../../utils/lists.ts';
import { round2, sumOf } from '../../../../utils/money.ts';
import { invoiceTables, ofMonths, type Books, type InvoiceKind } from '../../../books/index.ts';
import { vatOfEntries } from '../bookedVat.ts';
import type { CodedSum } from '../chargedVat.ts';
import { ratesOfCodes } from '../domesticTrade.ts';
import { isDuePaidInPlace, isReversedInPlace, rateInPlaceOf, withRates } from '../uncodedVat.ts';
import type { DueVat } from './dueVat.ts';
import { earlierInvoices } from './earlierInvoices.ts';
import type { MovedVat } from './movedVat.ts';
import { paidDebts, type PaidDebts } from './paidDebts.ts';

/** What invoices charge that were paid in some months. */
export interface PaidInvoices extends Pick<PaidDebts, 'payments'> {
  /** What was booked on 4426 or 4427 at once, since the invoice is paid in the same months. */
  atOnce: DueVat[];
  /** What waited on 4428 until then. */
  waited: DueVat[];
  /** What was paid for invoices that no file has, at the usual rates. */
  guessed: DueVat[];
  /** At which rates a partner charges on payment, or is charged; those of all others where he has no invoices. */
  usualRates: (partner: string) => readonly UsualRate[];
  /** Whether they are his own. */
  hasRates: (partner: string) => boolean;
}

export interface UsualRate {
  rate: number;
  /** How much VAT at this rate each leu has that is owed. A deposit on bottles has none. */
  share: number;
}

interface Wanted {
  months: Months | null;
  /** Whether the firm is on cash VAT itself: then all that it buys and sells here is. */
  onCashVat: boolean;
  /** What the journal moved from 4428. */
  moved: readonly MovedVat[];
  /** Without it only `atOnce` is told: that needs no earlier files. */
  withWaited: boolean;
  standardRate: number;
}

export async function paidInvoices(
  books: Books,
  kind: InvoiceKind,
  { moved, standardRate, ...wanted }: Wanted,
): Promise<PaidInvoices> {
  const { months, onCashVat, withWaited } = wanted;
  const invoices = await dueWhenPaid(books, kind, wanted);
  const partners = new Set(invoices.flatMap(({ partner, vat }) => (vat === 0 ? [] : partner)));
  if (withWaited) {
    const balances = await books[kind === 'sales' ? 'customers' : 'suppliers'].balances();
    for (const { partner_id } of balances.values()) partners.add(partner_id);
  }
  const invoiced = new Map<string, number>();
  for (const { entry, partner, owed } of invoices) {
    const key = `${entry} ${partner}`;
    invoiced.set(key, (invoiced.get(key) ?? 0) + owed);
  }
  const debts = await paidDebts(books, kind, {
    partners,
    invoiced,
    months,
    earlierInvoices: withWaited ? earlierInvoices(books, kind) : undefined,
  });
  const usual = usualRates();
  const [atOnce, waited]: [DueVat[], DueVat[]] = [[], []];
  const { groupOf } = await books.postedInvoices();
  const movedIn = groupedBy(moved, ({ entry }) => groupOf(entry));
  const booked = invoices.length > 0 ? await vatOfEntries(books) : null;
  for (const [entry, sums] of groupedBy(invoices, (one) => one.entry)) {
    const others = sumOf(sums, 'otherVat') + sumOf(movedIn.get(entry) ?? [], 'vat');
    const due = (booked?.get(entry)?.[kind].vat ?? 0) - others;
    const all = sumOf(sums, 'vat');
    const part = all === 0 ? 0 : Math.min(1, Math.max(0, due / all));
    for (const { partner, rate, vat, owed, isWithin } of sums) {
      usual.add(partner, owed, [{ rate, vat }]);
      const paid = vat * debts.partOf(entry, partner);
      // A credit note corrects at once what was due already.
      if (isWithin) atOnce.push({ partner, rate, vat: (vat < 0 ? vat : paid) * part });
      waited.push({ partner, rate, vat: paid * (1 - part) });
    }
  }
  const isMeant = isDueWhenPaid(onCashVat);
  for (const { invoice, part } of debts.older) {
    const { partner, owed } = invoice;
    const parts = invoice.parts.filter(({ code }) => invoice.hasWaited ?? isMeant(code));
    usual.add(partner, owed, parts);
    for (const { rate, vat } of parts) waited.push({ partner, rate, vat: vat * part });
  }
  const standard = { rate: standardRate, share: standardRate / (100 + standardRate) };
  const guessed = [...debts.unknown].flatMap(([partner, amount]) => {
    // Which suppliers of any other firm are on cash VAT, their invoices alone tell.
    if (!onCashVat && !usual.has(partner)) return [];
    const rates = usual.of(partner);
    return (rates.length > 0 ? rates : [standard]).map(({ rate, share }) => {
      return { partner, rate, vat: amount * share };
    });
  });
  const isAny = ({ vat }: DueVat) => round2(vat) !== 0;
  return {
    atOnce: atOnce.filter(isAny),
    waited: waited.filter(isAny),
    guessed,
    payments: debts.payments,
    usualRates: usual.of,
    hasRates: usual.has,
  };
}

interface Sum {
  owed: number;
  /** By rate. */
  vat: Map<number, number>;
}

/** Adds up what is invoiced, and tells the rates. */
function usualRates() {
  const all: Sum = { owed: 0, vat: new Map() };
  const sums = new Map<string, Sum>();
  const has = (partner: string) => (sums.get(partner)?.vat.size ?? 0) > 0;
  return {
    has,
    of: (partner: string): UsualRate[] => {
      const { owed, vat } = (has(partner) && sums.get(partner)) || all;
      return Array.from(vat, ([rate, sum]) => ({ rate, share: owed > 0 ? Math.max(0, sum / owed) : 0 }));
    },
    add: (partner: string, owed: number, parts: Pick<DueVat, 'rate' | 'vat'>[]) => {
      const own = sums.get(partner) ?? { owed: 0, vat: new Map<number, number>() };
      sums.set(partner, own);
      for (const sum of [own, all]) {
        sum.owed += owed;
        for (const { rate, vat } of parts) if (vat !== 0) sum.vat.set(rate, (sum.vat.get(rate) ?? 0) + vat);
      }
    },
  };
}

/** What the customs collect has no rate. */
const isDueWhenPaid = (onCashVat: boolean) => (code: string) =>
  onCashVat
    ? isTaxedHere(code) || (Boolean(rateInPlaceOf(code)) && !isReversedInPlace(code))
    : CASH_VAT_CODES.has(code) || isDuePaidInPlace(code);

interface InvoicedVat extends DueVat {
  /** The group of entries that posts it. */
  entry: number;
  /** What was due when it was charged. */
  otherVat: number;
  owed: number;
  isWithin: number;
}

/** What is due when it is paid, by invoice and rate, until the months end. */
async function dueWhenPaid(
  books: Books,
  kind: InvoiceKind,
  { months, onCashVat, withWaited }: Pick<Wanted, 'months' | 'onCashVat' | 'withWaited'>,
): Promise<InvoicedVat[]> {
  if (!onCashVat && !withWaited && !(await hasCashVat(books))) return [];
  const { groups } = await books.postedInvoices();
  const rateOf = await ratesOfCodes(books);
  const rated = await withRates(books, kind);
  const isMeant = isDueWhenPaid(onCashVat);
  const booked = withWaited ? await vatOfEntries(books) : null;
  const hasWaited = (entry: number) => booked?.get(entry)?.isWaiting && booked.get(entry)?.[kind].count === 0;
  const within = months && ofMonths('invoice', months);
  const found: InvoicedVat[] = [];
  for await (const rows of books[kind === 'sales' ? 'sales' : 'purchases'].slices<
    CodedSum & { partner: string; owed: number; isWithin: number }
  >({
    select: `line.invoice_id AS invoice, COALESCE(invoice.${invoiceTables[kind].partner}, '') AS partner,
      line.tax_code AS code, line.base, line.vat, line.owed,
      ${within ? `CASE WHEN ${within.where} THEN 1 ELSE 0 END` : '1'} AS isWithin`,
    selectParameters: within?.parameters,
    months: months && { ...months, first: 0 },
  })) {
    for (const { partner, isWithin, owed, ...row } of rows) {
      const entry = groups[kind].get(row.invoice);
      if (entry === undefined) continue;
      for (const [place, { code, vat }] of rated(row).entries()) {
        const isAsked = isMeant(code) || (isTaxedHere(code) && hasWaited(entry));
        const isTaxed = isTaxedHere(code) || (Boolean(rateInPlaceOf(code)) && !isReversedInPlace(code));
        found.push({
          partner,
          rate: rateOf(code),
          vat: isAsked ? vat : 0,
          otherVat: isTaxed && !isAsked ? vat : 0,
          entry,
          owed: place === 0 ? owed : 0,
          isWithin,
        });
      }
    }
  }
  return found;
}

async function hasCashVat(books: Books): Promise<boolean> {
  const codes = [...CASH_VAT_CODES].map((code) => `'${code}'`).join(', ');
  const where = `line.tax_code IN (${codes})`;
  for await (const _ of books.purchases.slices({ select: 'line.invoice_id', where })) return true;
  return false;
}
