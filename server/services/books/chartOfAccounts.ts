/*
 * Reads all accounts of an import, slice by slice, into one array, under the short names of
 * `Account`: `sid` and `sic` for opening balances, `sfd` and `sfc` for closing ones.
 */
import type { Account } from './figures.ts';
import { slices } from './slices.ts';

export async function chartOfAccounts(importId: number): Promise<Account[]> {
  const accounts: Account[] = [];
  for await (const rows of slices<Account>(importId, {
    select: `account_id, account_description AS description, account_type AS type,
      opening_debit_balance AS sid, opening_credit_balance AS sic,
      closing_debit_balance AS sfd, closing_credit_balance AS sfc`,
    from: 'conturi',
  })) {
    accounts.push(...rows);
  }
  return accounts;
}
