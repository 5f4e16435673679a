export function startsWithAny(text: string | null, prefixes: readonly string[]): boolean {
  return text !== null && prefixes.some((prefix) => text.startsWith(prefix));
}

/** Whether an account of class 6 or 7 grows by debits: expenses do, but for discounts got, and discounts given. */
export function isDebited(account: string): boolean {
  return /^(6(?!09)|709)/.test(account);
}

/** `startsWithAny` as a condition of a statement: ranges, which can use an index. For codes written in the source. */
export function prefixCondition(column: string, prefixes: readonly string[]): string {
  const ranges: { from: string; to: string }[] = [];
  for (const prefix of prefixes) {
    const next = prefix.slice(0, -1) + String.fromCharCode(prefix.charCodeAt(prefix.length - 1) + 1);
    const last = ranges.at(-1);
    // Neighbours are one range: each takes its time on every line of a journal.
    if (last?.to === prefix) last.to = next;
    else ranges.push({ from: prefix, to: next });
  }
  return `(${ranges.map(({ from, to }) => `${column} >= '${from}' AND ${column} < '${to}'`).join(' OR ')})`;
}

/**
 * A line that takes over what a month's VAT comes to, as a condition of a statement. Beside it, what 4427 debits and 4426
 * credits is being settled: a program may write the invoices of the same day into the same entry.
 */
export const settlesVat = `(${prefixCondition('account_id', ['4423'])} AND credit_amount > 0
  OR ${prefixCondition('account_id', ['4424'])} AND debit_amount > 0)`;
