import type { AccountLedger, TrialBalanceAccount } from '../../../../contract/importViews.ts';
import { round2 } from '../../../../contract/money.ts';
import { formatAmountRo } from '../../ui/index.ts';

/** What is known of an account before its ledger arrives: at least the code. */
export type KnownAccount = Pick<TrialBalanceAccount, 'account_id'> & Partial<TrialBalanceAccount>;

/** An account's journal lines after its opening balance, each with the balance that it leaves. */
export interface Ledger {
  /** Null when the file uses the code without listing the account. */
  account: TrialBalanceAccount | null;
  rows: LedgerRow[];
  turnover: Turnover;
}

export interface LedgerRow {
  key: number | 'opening';
  date: string | null;
  document: string;
  description: string | null;
  debit: number;
  credit: number;
  /** Above zero a debit balance, below zero a credit balance. */
  balance: number;
}

interface Turnover {
  debit: number;
  credit: number;
}

export function ledgerOf({ account, lines }: AccountLedger): Ledger {
  const turnover = { debit: 0, credit: 0 };
  const opening: LedgerRow = {
    key: 'opening',
    date: null,
    document: '',
    description: null,
    debit: account?.opening_debit_balance ?? 0,
    credit: account?.opening_credit_balance ?? 0,
    balance: balanceAfter(account, turnover),
  };
  const rows = lines.map((line): LedgerRow => {
    turnover.debit += line.debit_amount;
    turnover.credit += line.credit_amount;
    return {
      key: line.id,
      date: line.transaction_date,
      document: line.source_document_id || line.transaction_id,
      description: line.description,
      debit: line.debit_amount,
      credit: line.credit_amount,
      balance: balanceAfter(account, turnover),
    };
  });
  return { account, rows: [opening, ...rows], turnover };
}

export function balanceAfter(account: TrialBalanceAccount | null, { debit, credit }: Turnover): number {
  const { opening_debit_balance = 0, opening_credit_balance = 0 } = account ?? {};
  return round2(opening_debit_balance - opening_credit_balance + debit - credit);
}

/** In balances and ledgers 0 shows as "-", like an amount that the file does not give. */
export const formatAmount = (amount: number | undefined) => formatAmountRo(amount, { zeroAbsent: true });

export const sideOf = (balance: number) => (balance > 0 ? 'D' : balance < 0 ? 'C' : '-');
