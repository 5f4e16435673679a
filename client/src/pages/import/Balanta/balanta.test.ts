/*
 * Checks the trial balance helpers and the ledger's running balance with small amounts whose
 * results can be worked out by hand. The account helper builds records where just the fields that
 * matter to a case differ from zero or null. Several amounts are chosen for the fractions that
 * binary sums leave behind, so the tests fail if rounding to cents is dropped. The impact texts
 * are compared whole, word for word.
 */
import { expect, it } from 'vitest';
import type { TrialBalanceAccount } from '../../../../../contract/importViews.ts';
import { closingMismatch, hasNegativeBalance, withClassTotals } from './accounts.ts';
import { balanceImpactText } from './impactText.ts';
import { sideOf, waitingRows, withPage } from '../../../parts/ledger/ledger.ts';

/**
 * The changes are spread last, so they win over the defaults. The id is the code as a number,
 * which keeps ids distinct as long as the codes in a test differ.
 */
function account(account_id: string, changes: Partial<TrialBalanceAccount> = {}): TrialBalanceAccount {
  return {
    id: Number(account_id),
    import_id: 1,
    account_id,
    account_description: null,
    standard_account_id: null,
    account_type: null,
    opening_debit_balance: 0,
    opening_credit_balance: 0,
    closing_debit_balance: 0,
    closing_credit_balance: 0,
    rulaj_debit: 0,
    rulaj_credit: 0,
    ...changes,
  };
}

it('marks a closing balance from two cents on, and no balance for what a sum leaves behind a cent', () => {
  // 100 + 50 - 20 gives an expected closing balance of 130, the middle of the values tried below.
  const moved = { opening_debit_balance: 100, rulaj_debit: 50, rulaj_credit: 20 };
  const marked = (closing_debit_balance: number) =>
    closingMismatch(account('5121', { ...moved, closing_debit_balance }));
  // One cent either way is tolerated, because closingMismatch asks for more than 0.01 after
  // rounding.
  expect([130, 130.01, 129.99, 130.02, 129.98].map(marked)).toEqual([false, false, false, true, true]);

  // 0.1 + 0.2 is slightly more than 0.3 in binary, so the difference is a tiny negative number
  // that must round to zero.
  expect(hasNegativeBalance(account('401', { closing_credit_balance: 0.3 - (0.1 + 0.2) }))).toBe(false);
  expect(hasNegativeBalance(account('401', { closing_credit_balance: -0.01 }))).toBe(true);
});

it('puts the total of a class after its last account', () => {
  // The accounts are in code order, and the empty 121 shows that an account without amounts keeps
  // its row and adds nothing to the 200 of its class.
  const rows = withClassTotals([
    account('1012', { closing_credit_balance: 200 }),
    account('121'),
    account('401', { closing_credit_balance: 5 }),
  ]);
  expect(
    rows.map((row) => [row.account?.account_id ?? row.label, row.amounts.closing_credit_balance]),
  ).toEqual([
    ['1012', 200],
    ['121', 0],
    ['Total Clasa 1 — Capitaluri', 200],
    ['401', 5],
    ['Total Clasa 4 — Terți', 5],
  ]);
});

/**
 * The class sentences are written out again rather than imported, so a changed wording in the code
 * shows up as a failed case.
 */
const partners =
  'Aceasta ar modifica sumele datorate de sau către partenerii comerciali (clienți, furnizori, stat, angajați) — influențând fluxul de numerar al firmei.';
const expenses =
  'Aceasta ar modifica cheltuielile firmei. Mai multe cheltuieli înseamnă profit mai mic, iar mai puține cheltuieli înseamnă profit mai mare.';
const revenues =
  'Aceasta ar modifica veniturile firmei. Mai multe venituri înseamnă profit mai mare, iar mai puține venituri înseamnă profit mai mic.';
const supplier = account('401', { account_description: 'Furnizori', account_type: 'Pasiv' });

// The cases cover no change, both account types with a net effect, a type without one, and profit
// accounts. For 4111 the net is -1 - (-3) = 2, so assets grow although both sides fall. The last
// case moves the debit side of a revenue account, which gets no profit sentence.
it.each([
  [supplier, 0, 0, ''],
  [
    supplier,
    500,
    0,
    `Soldul final debitor al contului „Furnizori" ar crește cu 500,00 lei. ${partners} Practic, datoriile firmei (ce datorează) ar fi cu 500,00 lei mai mici.`,
  ],
  [
    account('4111', { account_type: 'Activ' }),
    -1,
    -3,
    `Soldul final debitor al contului „Contul 4111" ar scădea cu 1,00 lei. Soldul final creditor ar scădea cu 3,00 lei. ${partners} Practic, activele firmei (ce deține) ar fi cu 2,00 lei mai mari.`,
  ],
  [
    account('4428', { account_type: 'Bifunctional' }),
    0,
    7,
    `Soldul final creditor ar crește cu 7,00 lei. ${partners}`,
  ],
  [
    account('607'),
    1000,
    0,
    `Soldul final debitor al contului „Contul 607" ar crește cu 1.000,00 lei. ${expenses} Concret, dacă cheltuielile ar crește cu 1.000,00 lei, profitul firmei ar fi cu aceeași sumă mai mic.`,
  ],
  [
    account('707'),
    0,
    -40,
    `Soldul final creditor ar scădea cu 40,00 lei. ${revenues} Concret, dacă veniturile ar scădea cu 40,00 lei, profitul firmei ar fi cu aceeași sumă mai mic.`,
  ],
  [account('707'), 1, 0, `Soldul final debitor al contului „Contul 707" ar crește cu 1,00 lei. ${revenues}`],
])('explains what a change means (case %#)', (changed, debit, credit, text) => {
  expect(balanceImpactText(changed, debit, credit)).toBe(text);
});

it('carries the balance from line to line, and its side by whole cents', () => {
  const line = (id: number, debit_amount: number, credit_amount: number) => ({
    id,
    transaction_id: `NC-${id}`,
    transaction_date: '2025-03-01',
    source_document_id: id === 1 ? 'F 1' : '',
    description: null,
    debit_amount,
    credit_amount,
    customer_id: null,
    supplier_id: null,
  });
  // The turnover is that of the three lines: 0.1 + 0.2 + 0.05 = 0.35.
  const ledger = { total: 3, turnover: { debit: 0.35, credit: 0 }, before: 0 };
  const lines = [line(1, 0.1, 0), line(2, 0.2, 0), line(3, 0.05, 0)];
  const rows = withPage(
    waitingRows(4),
    { ...ledger, account: account('401', { opening_credit_balance: 0.3 }), lines },
    1,
  );
  // The first row is the opening balance, a credit shown below zero. From -0.3 the debits lead to
  // -0.2, 0 and 0.05; unrounded sums would miss these values and leave a trace of a side where '-'
  // is expected. A line without a source document shows its transaction id.
  expect(rows.map(({ document, balance }) => [document, balance, sideOf(balance)])).toEqual([
    ['', -0.3, 'C'],
    ['F 1', -0.2, 'C'],
    ['NC-2', 0, '-'],
    ['NC-3', 0.05, 'D'],
  ]);
});
