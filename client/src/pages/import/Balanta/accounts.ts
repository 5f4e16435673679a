import type { TrialBalanceAccount } from '../../../../../contract/importViews.ts';
import { round2 } from '../../../../../contract/money.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';

/** The tabs of the trial balance, by the first digit of an account's code. */
export const balanceClassTabs = [
  { key: 'financiare', label: 'Conturi Financiare (1-7)', codes: /^[1-7]/ },
  { key: 'extrabilantiere', label: 'Extrabilanțiere (8)', codes: /^8/ },
  { key: 'gestiune', label: 'Gestiune (9)', codes: /^9/ },
] as const;
export type TabKey = (typeof balanceClassTabs)[number]['key'];

const accountClassNames: Record<string, string> = {
  1: 'Capitaluri',
  2: 'Imobilizări',
  3: 'Stocuri',
  4: 'Terți',
  5: 'Trezorerie',
  6: 'Cheltuieli',
  7: 'Venituri',
  8: 'Conturi speciale',
  9: 'Conturi de gestiune',
};

export const classOf = ({ account_id }: { account_id: string }) => account_id.charAt(0);
export const classTotalLabel = (accountClass: string) =>
  `Total Clasa ${accountClass} — ${accountClassNames[accountClass] ?? ''}`;

export const accountTypeStatus = (type: string): ResultStatus =>
  type === 'Activ' ? 'ok' : type === 'Pasiv' ? 'avertisment' : 'info';

const balanceKeys = [
  'opening_debit_balance',
  'opening_credit_balance',
  'closing_debit_balance',
  'closing_credit_balance',
] as const;
const amountKeys = [...balanceKeys, 'rulaj_debit', 'rulaj_credit'] as const;
export type BalanceKey = (typeof balanceKeys)[number];
export type AmountKey = (typeof amountKeys)[number];
export type Amounts = Record<AmountKey, number>;

export function sumAmounts(accounts: readonly Amounts[]): Amounts {
  const sums = {
    opening_debit_balance: 0,
    opening_credit_balance: 0,
    rulaj_debit: 0,
    rulaj_credit: 0,
    closing_debit_balance: 0,
    closing_credit_balance: 0,
  };
  for (const account of accounts) for (const key of amountKeys) sums[key] += account[key];
  return sums;
}

/** An account, or the total that stands after the last account of a class. */
export type BalanceRow =
  | { key: number; account: TrialBalanceAccount; label?: never; amounts: Amounts }
  | { key: string; account?: never; label: string; amounts: Amounts };

/** The accounts come in the order of their codes, so each class stands together. */
export function withClassTotals(accounts: readonly TrialBalanceAccount[]): BalanceRow[] {
  return [...new Set(accounts.map(classOf))].flatMap((accountClass): BalanceRow[] => {
    const members = accounts.filter((account) => classOf(account) === accountClass);
    return [
      ...members.map((account) => ({ key: account.id, account, amounts: account })),
      { key: `clasa ${accountClass}`, label: classTotalLabel(accountClass), amounts: sumAmounts(members) },
    ];
  });
}

/** A balance below zero stands on the wrong side. */
export const isNegative = (amount: number) => round2(amount) < 0;
export const hasNegativeBalance = (account: Amounts) => balanceKeys.some((key) => isNegative(account[key]));

/** The file's closing balance is not what opening balance and turnover give. */
export function closingMismatch(account: Amounts): boolean {
  const opening = account.opening_debit_balance - account.opening_credit_balance;
  const turnover = account.rulaj_debit - account.rulaj_credit;
  const closing = account.closing_debit_balance - account.closing_credit_balance;
  return Math.abs(round2(opening + turnover - closing)) > 0.01;
}
