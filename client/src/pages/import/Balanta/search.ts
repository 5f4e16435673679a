import type { TrialBalanceAccount } from '../../../../../contract/importViews.ts';

/** The accounts whose code or name holds the text; without a text there are none. */
export function findAccounts(accounts: readonly TrialBalanceAccount[], search: string): number[] {
  const text = search.toLowerCase();
  if (text === '') return [];
  return accounts
    .filter(({ account_id, account_description }) =>
      [account_id, account_description ?? ''].some((value) => value.toLowerCase().includes(text)),
    )
    .map(({ id }) => id);
}
