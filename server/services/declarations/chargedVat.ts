import { taxCodes } from '../../data/taxCodes.ts';
import { addTo, groupedBy } from '../../utils/lists.ts';
import { sumOf } from '../../utils/money.ts';
import { prefixCondition, type Books, type InvoiceKind } from '../books/index.ts';
import type { CodedSum } from './uncodedVat.ts';

/*
 * Half of the VAT on a company car is deductible, and some programs write that half alone. Whoever declares the invoice, or
 * sets a declaration beside it, needs all that was charged.
 */

type Mend = (sum: CodedSum) => CodedSum;

/** For one reading of the sums: each with the VAT that the supplier charged. */
export async function asCharged(books: Books, kind: InvoiceKind): Promise<Mend> {
  if (kind === 'sales') return (sum) => sum;
  let known = readBefore.get(books);
  if (!known) readBefore.set(books, (known = halvedSums(books)));
  const halved = await known;
  return (sum) => halved.get(sum.invoice)?.get(sum.code)?.(sum) ?? sum;
}

const readBefore = new WeakMap<Books, ReturnType<typeof halvedSums>>();

/** By invoice and tax code. */
async function halvedSums(books: Books): Promise<ReadonlyMap<number, ReadonlyMap<string, Mend>>> {
  const invoices = new Map<number, CodedSum[]>();
  for await (const sums of books.purchases.slices<CodedSum>({
    select: 'line.invoice_id AS invoice, line.tax_code AS code, line.base, line.vat',
    where: prefixCondition('line.tax_code', ['32', '33', '34', '39']),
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
  const isOtherHalf = ({ code }: { code: string }) => code.startsWith('39');
  for (const { code, rate = 0, base, vat } of codes.filter((one) => !isOtherHalf(one))) {
    const half = (base * rate) / 200;
    // Programs round line by line.
    const isHalf = (amount: number) => Math.abs(amount - half) <= Math.max(0.02, Math.abs(base) / 1000);
    if (half === 0 || !isHalf(vat)) continue;
    const other = codes.find((one) => isOtherHalf(one) && one.rate === rate);
    if (!other) mends.set(code, (sum) => ({ ...sum, vat: sum.vat * 2 }));
    // Booked as an expense, it is no part of what was bought.
    else if (isHalf(other.base)) mends.set(other.code, (sum) => ({ ...sum, base: 0, vat: sum.base }));
  }
  return mends;
}
