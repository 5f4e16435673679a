import { CASH_VAT_CODES, isTaxedHere } from '../../../../data/taxCodes.ts';
import { placeAmong } from '../../../../utils/lists.ts';
import { sumOf } from '../../../../utils/money.ts';
import { prefixCondition, type Books } from '../../../books/index.ts';
import { findImport } from '../../../books/record.ts';
import { companyCodes } from '../bookedPartners.ts';
import { ownSheet } from '../ownRegistration.ts';
import type { DueVat } from './dueVat.ts';
import type { MovedVat } from './movedVat.ts';
import { fiveYearsBefore, ratesPaidOn } from './paidPrices.ts';
import { registrationsOn } from '../registeredPartners.ts';
import { invoicesOfPartners } from './partnerInvoices.ts';

/** Of a firm on cash VAT: whether a supplier is on it, too, on a day. */
export async function suppliersOnCashVat(
  books: Books,
  partners: string[],
  day: string,
): Promise<(partner: string) => boolean> {
  const registrationOf = await registrationsOf(books, partners, day);
  return (partner) => registrationOf(partner)?.isOnCashVat === true;
}

/** Of any other firm: the VAT that waited for its payment because the supplier is on cash VAT, or was when he charged it. */
export async function fromCashVat(books: Books, purchases: MovedVat[], day: string): Promise<MovedVat[]> {
  if (purchases.length === 0) return [];
  const named = [...new Set(purchases.flatMap(({ partner }) => partner || []))];
  const leftBefore = await registrationsOf(books, named, day);
  const wasOnCashVat = (partner: string) => isRecent(leftBefore(partner)?.leftCashVat, day);
  // An invoice that comes after its goods moves VAT as well, maybe in a note of its own.
  const isDoubtful = purchases.some(({ partner }) => partner === '' || wasOnCashVat(partner));
  const late = isDoubtful ? await lateInvoices(books) : [];
  const partners = [...new Set([...named, ...late.map(({ partner }) => partner)])];
  const registrationOf = await registrationsOf(books, partners, day);

  const coded = new Map<string, boolean>();
  for (const { partner, parts } of await invoicesOfPartners(books, 'purchase', partners)) {
    for (const { code } of parts) {
      const told = toldBy(code);
      if (told !== null) coded.set(partner, told || coded.get(partner) === true);
    }
  }
  // While it was on cash VAT itself, it had such codes on all that it bought.
  const hasLeft = await hasLeftCashVat(books, day);
  /** Null where neither a tax code nor the authority tells. */
  const isOnCashVat = (partner: string, code = '') => {
    const told = toldBy(code);
    if (coded.get(partner) || (told && !hasLeft)) return true;
    return registrationOf(partner)?.isOnCashVat ?? told ?? coded.get(partner) ?? null;
  };
  const usual = late.filter(({ partner }) => !isOnCashVat(partner));
  const shares = ratesPaidOn(day).flatMap((rates) => rates.map((rate) => rate / (100 + rate)));
  const lateVat = Float64Array.from(
    [...usual, { vat: sumOf(usual, 'vat'), booked: sumOf(usual, 'booked') }].flatMap(({ vat, booked }) => [
      vat,
      ...shares.map((share) => booked * share),
    ]),
  ).sort();
  const isLate = (vat: number) => {
    const place = placeAmong(lateVat, vat);
    return lateVat.subarray(Math.max(0, place - 1), place + 1).some((one) => Math.abs(one - vat) < 0.05);
  };
  return purchases.filter(({ partner, code, vat, payments }) => {
    // Many programs name nobody and move a month's VAT in one sum, some under the code of any purchase.
    if (partner === '') return CASH_VAT_CODES.has(code) || !isLate(vat);
    const isPaid = payments.some((one) => one.partner === partner);
    // What he charged before he left is still due when it is paid.
    return (isOnCashVat(partner, code) ?? isPaid) || (wasOnCashVat(partner) && (isPaid || !isLate(vat)));
  });
}

/** Of a firm that has left cash VAT itself: all that it had bought until then waited for its payment. */
export async function withoutOtherSuppliers(books: Books, due: DueVat[], day: string): Promise<DueVat[]> {
  const partners = due.map(({ partner }) => partner);
  const registrationOf = await registrationsOf(books, partners, day);
  return due.filter(({ partner }) => {
    const registration = registrationOf(partner);
    return !registration || registration.isOnCashVat || isRecent(registration.leftCashVat, day);
  });
}

/** Whether the firm itself was on cash VAT, and may still pay what it bought then. */
export async function hasLeftCashVat(books: Books, day: string): Promise<boolean> {
  const file = await findImport(books.importId);
  return !!file && isRecent((await ownSheet(file)).entry.inregistrare_RTVAI?.dataSfarsitTvaInc, day);
}

const isRecent = (left: string | null | undefined, day: string) =>
  !!left && fiveYearsBefore(day) < left && left <= day;

/** What the tax authority tells of some suppliers. */
async function registrationsOf(books: Books, partners: string[], day: string) {
  const codeOf = await companyCodes(books, 'purchase');
  const registrations = await registrationsOn(day, [...new Set(partners.map(codeOf).filter(Boolean))]);
  return (partner: string) => registrations.get(codeOf(partner));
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
