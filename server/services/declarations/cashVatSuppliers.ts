import { CASH_VAT_CODES, isTaxedHere } from '../../data/taxCodes.ts';
import { sumOf } from '../../utils/money.ts';
import { prefixCondition, type Books } from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { partnersOf } from './bookedPartners.ts';
import { ownSheet } from './firmOnForm.ts';
import type { PaidVat } from './movedVat.ts';
import { ratesPaidOn } from './paidRates.ts';
import { registrationsOn } from './registeredPartners.ts';
import { taxedInvoices } from './taxedInvoices.ts';

/** Tells which VAT waited for the payment because the supplier is on cash VAT. */
export async function cashVatSuppliers(
  books: Books,
  purchases: PaidVat[],
  { day, onCashVat }: { day: string; onCashVat: boolean },
): Promise<(one: PaidVat) => boolean> {
  if (purchases.length === 0) return () => false;
  const partnerOf = await partnersOf(books, 'purchase');
  const codeOf = (partner: string) => {
    const filed = partnerOf(partner).filedCode();
    return filed?.of === 'company' ? filed.code : '';
  };
  const late = onCashVat || purchases.every(({ partner }) => partner) ? [] : await lateInvoices(books);
  const partners = [...new Set([...purchases, ...late].flatMap(({ partner }) => partner || []))];
  const registrations = await registrationsOn(day, partners.map(codeOf).filter(Boolean));
  const answerOf = (partner: string) => registrations.get(codeOf(partner))?.isOnCashVat;
  // All that such a firm buys waits for its payment: tax codes say nothing of the supplier.
  if (onCashVat) return ({ partner }) => answerOf(partner) === true;

  const coded = new Map<string, boolean>();
  for (const { partner, parts } of await taxedInvoices(books, 'purchase', 'partner', partners)) {
    for (const { code } of parts) {
      const told = toldBy(code);
      if (told !== null) coded.set(partner, told || coded.get(partner) === true);
    }
  }
  const file = await findImport(books.importId);
  // While it was on cash VAT itself, it had such codes on all that it bought.
  const hasLeft = Boolean(file && (await ownSheet(file)).entry.inregistrare_RTVAI?.dataSfarsitTvaInc);
  /** Null where neither a tax code nor the authority tells. */
  const isOnCashVat = (partner: string, code = '') => {
    const told = toldBy(code);
    if (coded.get(partner) || (told && !hasLeft)) return true;
    return answerOf(partner) ?? told ?? coded.get(partner) ?? null;
  };
  const usual = late.filter(({ partner }) => !isOnCashVat(partner));
  const shares = ratesPaidOn(day).flatMap((rates) => rates.map((rate) => rate / (100 + rate)));
  const lateVat = [...usual, { vat: sumOf(usual, 'vat'), booked: sumOf(usual, 'booked') }].flatMap(
    ({ vat, booked }) => [vat, ...shares.map((share) => booked * share)],
  );
  const isLate = (vat: number) => lateVat.some((one) => Math.abs(one - vat) < 0.05);
  // Many programs name nobody and move a month's VAT in one sum.
  return ({ partner, code, vat, isPaid }) => isOnCashVat(partner, code) ?? (partner ? isPaid : !isLate(vat));
}

/** Whether a tax code tells that the supplier is on cash VAT; null for one that tells nothing of it. */
const toldBy = (code: string) => CASH_VAT_CODES.has(code) || (isTaxedHere(code) ? false : null);

/** A purchase that was booked on 408 before its invoice came. */
interface LateInvoice {
  partner: string;
  vat: number;
  /** What it settles there, with the VAT that waited on 4428. */
  booked: number;
}

async function lateInvoices(books: Books): Promise<LateInvoice[]> {
  const settled = new Map<number, number>();
  const { groups, groupOf } = await books.postedInvoices();
  for await (const lines of books.slices<{ entry: number; amount: number }>({
    select: 'line.tranzactie_id AS entry, line.debit_amount - line.credit_amount AS amount',
    from: 'transaction_lines',
    where: prefixCondition('line.account_id', ['408']),
  })) {
    for (const { entry, amount } of lines) {
      const group = groupOf(entry);
      settled.set(group, (settled.get(group) ?? 0) + amount);
    }
  }
  const late: LateInvoice[] = [];
  if (settled.size === 0) return late;
  for await (const rows of books.purchases.slices<{ invoice: number; partner: string; vat: number }>({
    select: `line.invoice_id AS invoice, MAX(COALESCE(invoice.supplier_id, '')) AS partner, SUM(line.vat) AS vat`,
    groupBy: 'line.invoice_id',
  })) {
    for (const { invoice, partner, vat } of rows) {
      const booked = settled.get(groups.purchase.get(invoice) ?? 0) ?? 0;
      if (booked > 0) late.push({ partner, vat, booked });
    }
  }
  return late;
}
