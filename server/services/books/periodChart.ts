import { chartOfAccounts } from './chartOfAccounts.ts';
import type { Account } from './figures.ts';
import type { FirmPeriod } from './periods.ts';

/** The accounts of a period, each once: the segments of a file may all bring the whole list. */
export async function chartOfPeriod({ imports }: Pick<FirmPeriod, 'imports'>): Promise<Account[]> {
  const charts = [];
  for (const { id } of imports) charts.push(await chartOfAccounts(id));
  return accountsOnce(charts);
}

/** The lists of several segments as one; what a list names twice counts twice. */
export function accountsOnce<Listed extends Pick<Account, 'account_id'>>(charts: Listed[][]): Listed[] {
  if (charts.length < 2) return charts[0] ?? [];
  const known = new Set<string>();
  return charts.flatMap((accounts) => {
    const more = accounts.filter(({ account_id }) => !known.has(account_id));
    for (const { account_id } of more) known.add(account_id);
    return more;
  });
}
