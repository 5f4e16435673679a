import { hash } from 'node:crypto';
import { invoiceTables } from '../../books/index.ts';

export * from '../../books/index.ts';
export { groupedBy, placeholders, slicesOf } from '../../../utils/lists.ts';
export { report, reportEach, reportFinding, type Notice } from '../report.ts';
export { buildBalanceEquationTable, buildContinuityTable } from '../resultTables.ts';
export { rulesOf, type Rule } from '../rules/rule.ts';
export type { Run } from '../run.ts';
export {
  counted,
  dated,
  figure,
  firstInWords,
  htmlList,
  markup,
  named,
  optional,
  percent,
  text,
} from '../texts.ts';

/**
 * Whether a difference is more than rounding. Doubles carry some noise: compared bare, one ban is above a
 * limit of one ban for some amounts and not for others.
 */
export function exceeds(difference: number, limit: number): boolean {
  return Math.abs(difference) > limit + noise;
}

/** `exceeds` as a condition of a statement. */
export function exceedsCondition(difference: string, limit: number): string {
  return `ABS(${difference}) > ${limit + noise}`;
}

const noise = 0.001;

/**
 * A note at the very end of details, by which the page offers a closer look. It holds codes as they are
 * stored; the page cannot read one with a ">".
 */
export function pageMarker(kind: 'COMPARE' | 'PAYDETAIL', ...codes: string[]): string {
  const value = codes.join(':');
  return value.includes('>') ? '' : `\n<!--${kind}:${value}-->`;
}

/**
 * The two kinds of invoices, for rules that hold for both. `ofLine` ties the lines of a slice to their
 * own invoice: by its row id, for numbers recur from partner to partner.
 */
export const invoiceKinds = {
  purchase: {
    ...invoiceTables.purchase,
    partners: 'suppliers',
    words: { invoice: 'cumpărare', partner: 'furnizor' },
    ofLine: 'JOIN purchase_invoices AS invoice ON invoice.id = line.invoice_id',
  },
  sales: {
    ...invoiceTables.sales,
    partners: 'customers',
    words: { invoice: 'vânzare', partner: 'client' },
    ofLine: 'JOIN sales_invoices AS invoice ON invoice.id = line.invoice_id',
  },
} as const;

/**
 * Whether a code is that of one partner: the customers of a shop, whom nobody asks for a name, share "08" and
 * zeros.
 */
export function isOnePartner(code: string): boolean {
  return !/^(08)?0*$/.test(code);
}

/** Lets the first of those records pass that are equal in the fields; without fields, every one. */
export function firstOf<T>(fields?: (keyof T)[]): (record: T) => boolean {
  if (!fields) return () => true;
  const seen = new Set<string>();
  return (record) => {
    const key = shortKey(JSON.stringify(fields.map((field) => record[field])));
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  };
}

/** Stands for a text among others: a long one by its hash, for thousands of them would fill the memory. */
export function shortKey(text: string): string {
  return text.length > 100 ? hash('sha1', text) : text;
}

/** The first of those with the largest amount. */
export function largestBy<T>(items: readonly T[], amountOf: (item: T) => number): T | undefined {
  let [largest] = items;
  for (const item of items) if (largest && amountOf(item) > amountOf(largest)) largest = item;
  return largest;
}
