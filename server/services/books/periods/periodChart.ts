import { chartOfAccounts } from '../chartOfAccounts.ts';
import type { Account } from '../figures.ts';
import type { FirmPeriod } from './periods.ts';

/** The accounts of a period, each once: the segments of a file may all bring the whole list. */
export async function chartOfPeriod({ imports }: Pick<FirmPeriod, 'imports'>): Promise<Account[]> {
  const { accounts, add } = joinedCharts<Account>();
  // One after the other: together they would take many times the memory of what stays.
  for (const { id } of imports) add(await chartOfAccounts(id));
  return accounts;
}

/** The lists of several segments as one; what a list names twice counts twice. */
export function accountsOnce<Listed extends Pick<Account, 'account_id'>>(charts: Listed[][]): Listed[] {
  const { accounts, add } = joinedCharts<Listed>();
  charts.forEach(add);
  return accounts;
}

function joinedCharts<Listed extends Pick<Account, 'account_id'>>() {
  const accounts: Listed[] = [];
  const known = new Set<string>();
  const add = (chart: Listed[]) => {
    const more = chart.filter(({ account_id }) => !known.has(account_id));
    for (const account of more) {
      known.add(account.account_id);
      accounts.push(account);
    }
  };
  return { accounts, add };
}
