import { round2 } from '../../../utils/money.ts';
import { ledgerRules } from '../rules/ledger.ts';
import {
  escaped,
  exceeds,
  isOnBalance,
  noTurnover,
  plain,
  report,
  totalBalances,
  totalTurnover,
  type Account,
  type Turnover,
  type Run,
} from './shared.ts';

/** COR-001 and COR-002: the journal moves the balances by what they changed, in all and per account. */
export async function verifyBalanceJournalCorrelation(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const accounts = await books.chartOfAccounts();
  const turnovers = await books.turnover.byAccount();

  const { debit, credit } = totalTurnover(turnovers, isOnBalance);
  const { sid, sic, sfd, sfc } = totalBalances(accounts);
  const movement = round2(debit - credit);
  const change = round2(sfd - sid - (sfc - sic));
  const both = {
    details: escaped`Mișcare netă jurnal: ${movement}, Modificare netă balanță: ${change}`,
    expected: movement,
    found: change,
  };
  report(run, ledgerRules['COR-001'], {
    findings: exceeds(movement - change, tolerance) && both,
    allClear: both,
  });

  const moved = accounts
    .map((account) => movementOf(account, turnovers.get(account.account_id) ?? noTurnover))
    .filter(({ hasTurnover, change, movement }) => hasTurnover && exceeds(change - movement, tolerance));
  report(run, ledgerRules['COR-002'], {
    findings: moved.map(({ account_id, description, change, movement }) => ({
      title: plain`Neconcordanță cont ${account_id}`,
      details:
        escaped`Cont ${account_id} (${description}): Rulaj jurnal net=${movement}, ` +
        escaped`Diferență balanță net=${change}`,
      expected: change,
      found: movement,
      subject: { kind: 'account', code: account_id },
    })),
    allClear: { details: `Verificat pe ${accounts.length} conturi` },
  });
}

function movementOf(account: Account, { debit, credit }: Turnover) {
  const { account_id, description, sid, sic, sfd, sfc } = account;
  return {
    account_id,
    description,
    hasTurnover: round2(debit) !== 0 || round2(credit) !== 0,
    movement: round2(debit - credit),
    change: round2(round2(sfd - sfc) - round2(sid - sic)),
  };
}
