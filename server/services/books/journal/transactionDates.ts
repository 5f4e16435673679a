import { slices } from '../slices.ts';

export interface TransactionName {
  journal_id: string | null;
  transaction_id: string;
}

export function transactionKey({ journal_id, transaction_id }: TransactionName): string {
  // No XML text can hold the separator.
  return `${journal_id ?? ''}\0${transaction_id}`;
}

/** The earliest date of the transactions that share a key. */
export async function transactionDates(
  importId: number,
  keyOf: (transaction: TransactionName) => string,
): Promise<Map<string, string>> {
  const dates = new Map<string, string>();
  // A million transactions share some ninety dates: one text for each.
  const texts = new Map<string, string>();
  for await (const transactions of slices<TransactionName & { date: string }>(importId, {
    select: 'journal_id, transaction_id, transaction_date AS date',
    from: 'tranzactii',
    where: "transaction_date <> ''",
  })) {
    for (const transaction of transactions) {
      const date = texts.get(transaction.date) ?? transaction.date;
      texts.set(date, date);
      const key = keyOf(transaction);
      const known = dates.get(key);
      if (known === undefined || date < known) dates.set(key, date);
    }
  }
  return dates;
}
