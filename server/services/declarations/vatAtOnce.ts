import type { Months } from '../../../contract/declaredMonths.ts';
import { CASH_VAT_CODES, isTaxedHere } from '../../data/taxCodes.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { invoiceTables, type Books, type InvoiceKind } from '../books/index.ts';
import { vatOfEntries } from './bookedVat.ts';
import { ratesOfCodes } from './domesticTrade.ts';
import type { PaidVat } from './movedVat.ts';
import { paidParts } from './paidParts.ts';
import { isReversedInPlace, rateInPlaceOf, withRates, type CodedSum } from './uncodedVat.ts';

interface Wanted {
  months: Months | null;
  /** Whether the firm is on cash VAT itself: then all that it buys and sells here is. */
  onCashVat: boolean;
  /** What is known already. */
  moved: readonly PaidVat[];
}

/** VAT that was booked on 4426 or 4427 at once, since the invoice is paid in the same months. */
export async function vatBookedAtOnce(
  books: Books,
  kind: InvoiceKind,
  { months, onCashVat, moved }: Wanted,
): Promise<PaidVat[]> {
  const invoiced = await dueWhenPaid(books, kind, onCashVat, months);
  if (invoiced.length === 0) return [];
  const { groupOf } = await books.postedInvoices();
  const booked = await vatOfEntries(books);
  const paidPart = await paidParts(books, kind, new Set(invoiced.map(({ partner }) => partner)), months);
  const movedIn = groupedBy(
    moved.filter((one) => one.kind === kind),
    ({ entry }) => groupOf(entry),
  );
  return Array.from(
    groupedBy(invoiced, ({ entry }) => entry),
    ([entry, sums]) => {
      const atOnce = (booked.get(entry)?.[kind].vat ?? 0) - sumOf(movedIn.get(entry) ?? [], 'vat');
      const all = sumOf(sums, 'vat');
      const part = all === 0 ? 0 : Math.min(1, Math.max(0, atOnce / all));
      return sums.map((sum) => ({ ...sum, vat: sum.vat * part * paidPart(entry, sum.partner) }));
    },
  )
    .flat()
    .filter(({ vat }) => round2(vat) !== 0);
}

/** What is due when it is paid, by invoice and rate, with the entries that post it. */
async function dueWhenPaid(
  books: Books,
  kind: InvoiceKind,
  onCashVat: boolean,
  months: Months | null,
): Promise<PaidVat[]> {
  const { groups } = await books.postedInvoices();
  const rateOf = await ratesOfCodes(books);
  const rated = await withRates(books, kind);
  // What the customs collect has no rate.
  const isMeant = (code: string) =>
    !onCashVat || isTaxedHere(code) || (Boolean(rateInPlaceOf(code)) && !isReversedInPlace(code));
  const codes = [...CASH_VAT_CODES].map((code) => `'${code}'`).join(', ');
  const found: PaidVat[] = [];
  for await (const rows of books[kind === 'sales' ? 'sales' : 'purchases'].slices<
    CodedSum & { partner: string }
  >({
    select: `line.invoice_id AS invoice, COALESCE(invoice.${invoiceTables[kind].partner}, '') AS partner,
      line.tax_code AS code, line.base, line.vat`,
    where: onCashVat ? '' : `line.tax_code IN (${codes})`,
    months,
  })) {
    for (const { partner, ...row } of rows) {
      const entry = groups[kind].get(row.invoice);
      if (entry === undefined) continue;
      for (const { code, vat } of rated(row)) {
        if (isMeant(code)) found.push({ kind, partner, rate: rateOf(code), vat, entry, code, isPaid: true });
      }
    }
  }
  return found;
}
