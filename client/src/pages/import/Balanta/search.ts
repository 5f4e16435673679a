import type { TrialBalanceAccount } from '../../../../../contract/importViews.ts';
import { holdsText } from '../../../../../contract/searchText.ts';

/** The accounts whose code or name holds the text; without a text there are none. */
export function findAccounts(accounts: readonly TrialBalanceAccount[], text: string): number[] {
  if (text === '') return [];
  return accounts
    .filter(({ account_id, account_description }) => holdsText(text, [account_id, account_description]))
    .map(({ id }) => id);
}
