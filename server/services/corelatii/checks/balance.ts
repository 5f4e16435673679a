import { round2 } from '../../../utils/money.ts';
import { ledgerRules } from '../rules/ledger.ts';
import {
  buildBalanceEquationTable,
  escaped,
  exceeds,
  hasBalance,
  isOnBalance,
  noTurnover,
  plain,
  report,
  totalBalances,
  type Account,
  type Turnover,
  type Run,
} from './shared.ts';

/** BAL-001: opening balance plus turnover gives the closing balance, account by account. */
export async function verifyBalanceEquation(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const accounts = (await books.chartOfAccounts()).filter(hasBalance);
  const turnovers = await books.turnover.byAccount();
  const broken = accounts
    .filter(({ account_id }) => isOnBalance(account_id))
    .map((account) => balanceEquation(account, turnovers.get(account.account_id) ?? noTurnover))
    .filter(({ diff }) => exceeds(diff, tolerance));

  report(run, ledgerRules['BAL-001'], {
    findings: broken.length > 0 && {
      title: `Sold inițial + Rulaj ≠ Sold final (${broken.length} conturi)`,
      details: buildBalanceEquationTable(broken),
      expected: 0,
      found: broken.length,
    },
    allClear: accounts.length > 0 && { details: `Verificat pe ${accounts.length} conturi cu sold` },
  });
}

function balanceEquation({ account_id, description, sid, sic, sfd, sfc }: Account, turnover: Turnover) {
  const netOpening = round2(sid - sic);
  const expected = round2(netOpening + turnover.debit - turnover.credit);
  const actual = round2(sfd - sfc);
  return {
    account_id,
    description,
    netOpening,
    rulajDebit: round2(turnover.debit),
    rulajCredit: round2(turnover.credit),
    expected,
    actual,
    diff: round2(expected - actual),
  };
}

/** BAL-002: an asset account has no credit balance, a liability account no debit balance. */
export async function verifyAccountNature(run: Run): Promise<void> {
  const accounts = await run.books.chartOfAccounts();
  report(run, ledgerRules['BAL-002'], {
    findings: accounts
      .map((account) => ({ ...account, side: wrongSide(account) }))
      .filter(({ side }) => side !== null)
      .map(({ account_id, description, type, side }) => ({
        title: plain`Natură sold incorectă: cont ${account_id}`,
        details: escaped`Cont ${account_id} (${description}) tip ${type} are sold ${side}`,
        subject: { kind: 'account', code: account_id },
      })),
    allClear: { details: 'Toate conturile au solduri conforme cu natura lor' },
  });
}

function wrongSide({ type, sfd, sfc }: Account): string | null {
  if (type === 'Activ' && sfc > 0 && sfd === 0) return 'creditor';
  if (type === 'Pasiv' && sfd > 0 && sfc === 0) return 'debitor';
  return null;
}

/** BAL-003 and BAL-004: the debit balances of all accounts equal the credit balances. */
export async function verifyOpeningClosingBalance(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const { sid, sic, sfd, sfc } = totalBalances(await books.chartOfAccounts());
  for (const { rule, sign, debit, credit } of [
    { rule: ledgerRules['BAL-003'], sign: 'SI', debit: sid, credit: sic },
    { rule: ledgerRules['BAL-004'], sign: 'SF', debit: sfd, credit: sfc },
  ]) {
    const totals = {
      details: escaped`Total ${sign} debit: ${round2(debit)}, Total ${sign} credit: ${round2(credit)}`,
      expected: debit,
      found: credit,
    };
    report(run, rule, { findings: exceeds(debit - credit, tolerance) && totals, allClear: totals });
  }
}
