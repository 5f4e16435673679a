import { round2 } from '../../../utils/money.ts';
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

const category = 'Corelație Balanță-Jurnal';

/** COR-001 and COR-002: the journal moves the balances by what they changed, in all and per account. */
export async function verifyBalanceJournalCorrelation({ tolerance, results, books }: Run): Promise<void> {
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
  report(results, {
    code: 'COR-001',
    category,
    status: 'avertisment',
    law: 'OMFP 1802/2014; Normele D.406 ANAF',
    findings: exceeds(movement - change, tolerance) && {
      title: 'Mișcare netă jurnal ≠ Modificare netă balanță',
      ...both,
    },
    allClear: { title: 'Mișcare netă jurnal = Modificare netă balanță', ...both, law: 'OMFP 1802/2014' },
  });

  const moved = accounts
    .map((account) => movementOf(account, turnovers.get(account.account_id) ?? noTurnover))
    .filter(({ hasTurnover, change, movement }) => hasTurnover && exceeds(change - movement, tolerance));
  report(results, {
    code: 'COR-002',
    category,
    law: 'OMFP 1802/2014; D.406',
    findings: moved.map(({ account_id, description, change, movement }) => ({
      title: plain`Neconcordanță cont ${account_id}`,
      details:
        escaped`Cont ${account_id} (${description}): Rulaj jurnal net=${movement}, ` +
        escaped`Diferență balanță net=${change}`,
      expected: change,
      found: movement,
    })),
    allClear: {
      title: 'Rulaje jurnal concordă cu modificările din balanță pe fiecare cont',
      details: `Verificat pe ${accounts.length} conturi`,
      law: 'OMFP 1802/2014',
    },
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
