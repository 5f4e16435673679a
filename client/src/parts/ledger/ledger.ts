import { nextTick, onScopeDispose, shallowRef } from 'vue';
import type { AccountLedger, TrialBalanceAccount } from '../../../../contract/importViews.ts';
import { round2 } from '../../../../contract/money.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { apiClient } from '../../api/client.ts';
import { formatAmountRo, useLoad } from '../../ui/index.ts';

/** What is known of an account before its ledger arrives: at least the code. */
export type KnownAccount = Pick<TrialBalanceAccount, 'account_id'> & Partial<TrialBalanceAccount>;

/** The opening balance, which is row 0, or a line. */
export interface LedgerRow {
  key: number;
  /** Its page has not been read yet. */
  isWaiting?: true;
  date: string | null;
  document: string;
  description: string | null;
  debit: number;
  credit: number;
  /** Above zero a debit balance, below zero a credit balance. */
  balance: number;
}

/** A busy account has hundreds of thousands of lines: they are read in pages, as they come into view. */
const pageLength = 500;
/** Some 250 sheets of paper; nobody waits for more. */
export const mostOnPaper = 10_000;

export function useLedger(importId: string, accountId: string) {
  const rows = shallowRef<LedgerRow[]>([]);
  /** The pages in view that have not come yet. */
  let missing: number[] = [];
  const closing = new AbortController();

  const ledger = useLoad(async () => {
    const first = await read(1);
    rows.value = withPage(waitingRows(first.total + 1), first, 1);
    return first;
  });
  const further = useLoad(async () => {
    for (const page of missing) rows.value = withPage(rows.value, await read(page), page);
  });

  const whole = useLoad(async () => (rows.value = withPage(rows.value, await read(1, mostOnPaper), 1)));

  async function read(page: number, limit = pageLength): Promise<AccountLedger> {
    const options = { page, limit, signal: closing.signal };
    return (await apiClient.getFisaCont(importId, accountId, options)).data;
  }

  /** The browser prints at once what it has: the lines that nobody has scrolled to are read before. */
  async function printWhole(event: KeyboardEvent) {
    const isPrint = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'p';
    const isShort = rows.value.length <= mostOnPaper + 1;
    if (!isPrint || !isShort || !rows.value.some(({ isWaiting }) => isWaiting)) return;
    event.preventDefault();
    await whole.load();
    if (whole.error.value) return;
    await nextTick();
    window.print();
  }
  window.addEventListener('keydown', printWhole);

  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Waits until the scrolling rests: on the way to the end nobody reads the middle. */
  function show(first: number, last: number) {
    const pages = [...new Set([first, last].map((row) => Math.ceil(row / pageLength)))];
    const now = pages.filter((page) => rows.value[page * pageLength - pageLength + 1]?.isWaiting);
    // What failed is tried again on request.
    if (now.join() === missing.join()) return;
    missing = now;
    clearTimeout(timer);
    timer = setTimeout(() => void further.load(), 100);
  }
  onScopeDispose(() => {
    clearTimeout(timer);
    closing.abort();
    window.removeEventListener('keydown', printWhole);
  });

  return { ...ledger, rows, further, whole, show };
}

export function waitingRows(length: number): LedgerRow[] {
  const row = { date: null, document: '', description: null, debit: 0, credit: 0, balance: 0 };
  return Array.from({ length }, (_, key) => ({ key, isWaiting: true, ...row }));
}

/** The rows with the lines of a page in their places, each with the balance that it leaves. */
export function withPage(
  rows: LedgerRow[],
  { account, before, lines }: AccountLedger,
  page: number,
): LedgerRow[] {
  const { opening_debit_balance: debit = 0, opening_credit_balance: credit = 0 } = account ?? {};
  const start = (page - 1) * pageLength + 1;
  const all = rows.slice();
  all[0] = {
    key: 0,
    date: null,
    document: '',
    description: null,
    debit,
    credit,
    balance: round2(debit - credit),
  };
  let balance = debit - credit + before;
  lines.forEach((line, index) => {
    balance += line.debit_amount - line.credit_amount;
    const key = start + index;
    all[key] = {
      key,
      date: line.transaction_date,
      document: decodeXmlReferences(line.source_document_id || line.transaction_id),
      description: line.description,
      debit: line.debit_amount,
      credit: line.credit_amount,
      balance: round2(balance),
    };
  });
  return all;
}

/** In balances and ledgers 0 shows as "-", like an amount that the file does not give. */
export const formatAmount = (amount: number | undefined) => formatAmountRo(amount, { zeroAbsent: true });

export const sideOf = (balance: number) => (balance > 0 ? 'D' : balance < 0 ? 'C' : '-');
