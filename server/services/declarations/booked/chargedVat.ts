import { halfDeducted, otherHalf, taxCodes } from '../../../data/taxCodes.ts';
import { addTo, groupedBy } from '../../../utils/lists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { prefixCondition, type Books, type InvoiceKind } from '../../books/index.ts';
import { vatOfEntries } from './bookedVat.ts';

/*
 * Some programs write less VAT than the supplier charged: of a company car only the half that is deductible, or none at all,
 * since the journal has it. Whoever declares the invoices, or sets a declaration beside them, needs all of it.
 */

/** What an invoice comes to under a tax code. */
export interface CodedSum {
  invoice: number;
  code: string;
  base: number;
  vat: number;
}

type Mend = (sum: CodedSum) => CodedSum;

/** For one reading of the sums: each with the VAT that was charged. */
export async function asCharged(books: Books, kind: InvoiceKind): Promise<Mend> {
  if (await isVatLeftOut(books, kind)) return withUsualVat;
  if (kind === 'sales') return (sum) => sum;
  let known = readBefore.get(books);
  if (!known) readBefore.set(books, (known = halvedSums(books)));
  const halved = await known;
  return (sum) => halved.get(sum.invoice)?.get(sum.code)?.(sum) ?? sum;
}

/** Whether the file has the VAT of its sales, or of its purchases, in the journal alone. */
export async function isVatLeftOut(books: Books, kind: InvoiceKind): Promise<boolean> {
  if (!(await books[kind === 'sales' ? 'sales' : 'purchases'].lackVat())) return false;
  const { groups } = await books.postedInvoices();
  const booked = await vatOfEntries(books);
  return [...groups[kind].values()].some((group) => {
    const entry = booked.get(group);
    return entry && (entry.isWaiting || (entry.reversed === 0 && round2(entry[kind].vat) !== 0));
  });
}

/** What the buyer owes in his supplier's place is known already. */
function withUsualVat(sum: CodedSum): CodedSum {
  const rate = taxCodes.get(sum.code)?.rate ?? 0;
  return sum.vat === 0 ? { ...sum, vat: round2((sum.base * rate) / 100) } : sum;
}

const readBefore = new WeakMap<Books, ReturnType<typeof halvedSums>>();

/** By invoice and tax code. */
async function halvedSums(books: Books): Promise<ReadonlyMap<number, ReadonlyMap<string, Mend>>> {
  const invoices = new Map<number, CodedSum[]>();
  for await (const sums of books.purchases.slices<CodedSum>({
    select: 'line.invoice_id AS invoice, line.tax_code AS code, line.base, line.vat',
    where: prefixCondition('line.tax_code', [...halfDeducted, otherHalf]),
  })) {
    for (const sum of sums) addTo(invoices, sum.invoice, sum);
  }
  return new Map(Array.from(invoices, ([invoice, sums]) => [invoice, mendsOf(sums)]));
}

function mendsOf(sums: CodedSum[]): ReadonlyMap<string, Mend> {
  const mends = new Map<string, Mend>();
  const codes = Array.from(
    groupedBy(sums, ({ code }) => code),
    ([code, those]) => {
      return { code, rate: taxCodes.get(code)?.rate, base: sumOf(those, 'base'), vat: sumOf(those, 'vat') };
    },
  );
  const isOtherHalf = ({ code }: { code: string }) => code.startsWith(otherHalf);
  for (const { code, rate = 0, base, vat } of codes.filter((one) => !isOtherHalf(one))) {
    if (rate === 0 || base === 0) continue;
    // Programs round line by line.
    const isHalfOf = (whole: number, amount: number) =>
      Math.abs(amount - (whole * rate) / 200) <= Math.max(0.02, Math.abs(whole) / 1000);
    const other = codes.find((one) => isOtherHalf(one) && one.rate === rate);
    if (isHalfOf(base, vat)) {
      if (!other) mends.set(code, (sum) => ({ ...sum, vat: sum.vat * 2 }));
      // Booked as an expense, it is no part of what was bought.
      else if (isHalfOf(base, other.base))
        mends.set(other.code, (sum) => ({ ...sum, base: 0, vat: sum.base }));
    } else if (isHalfOf(base - vat, vat)) {
      // So it is where it stands under the same code.
      mends.set(code, (sum) => ({ ...sum, base: sum.base - sum.vat, vat: sum.vat * 2 }));
    }
  }
  return mends;
}
