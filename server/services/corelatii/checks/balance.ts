import { round2 } from '../../../utils/money.ts';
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

const category = 'Balanță';

/** BAL-001: opening balance plus turnover gives the closing balance, account by account. */
export async function verifyBalanceEquation({ tolerance, results, books }: Run): Promise<void> {
  const accounts = (await books.chartOfAccounts()).filter(hasBalance);
  const turnovers = await books.turnover.byAccount();
  const broken = accounts
    .filter(({ account_id }) => isOnBalance(account_id))
    .map((account) => balanceEquation(account, turnovers.get(account.account_id) ?? noTurnover))
    .filter(({ diff }) => exceeds(diff, tolerance));

  report(results, {
    code: 'BAL-001',
    category,
    law: 'Legea 82/1991 art.20 - Registrele de contabilitate; OMFP 1802/2014',
    findings: broken.length > 0 && {
      title: `Sold inițial + Rulaj ≠ Sold final (${broken.length} conturi)`,
      details: buildBalanceEquationTable(broken),
      expected: 0,
      found: broken.length,
    },
    allClear: accounts.length > 0 && {
      title: 'Sold inițial + Rulaj = Sold final (toate conturile)',
      details: `Verificat pe ${accounts.length} conturi cu sold`,
      law: 'Legea 82/1991 art.20',
    },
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
export async function verifyAccountNature({ results, books }: Run): Promise<void> {
  const accounts = await books.chartOfAccounts();
  report(results, {
    code: 'BAL-002',
    category,
    status: 'avertisment',
    law: 'OMFP 1802/2014 - Plan de conturi general',
    findings: accounts
      .map((account) => ({ ...account, side: wrongSide(account) }))
      .filter(({ side }) => side !== null)
      .map(({ account_id, description, type, side }) => ({
        title: plain`Natură sold incorectă: cont ${account_id}`,
        details: escaped`Cont ${account_id} (${description}) tip ${type} are sold ${side}`,
      })),
    allClear: {
      title: 'Natura soldurilor corespunde tipului contului',
      details: 'Toate conturile au solduri conforme cu natura lor',
      law: 'OMFP 1802/2014',
    },
  });
}

function wrongSide({ type, sfd, sfc }: Account): string | null {
  if (type === 'Activ' && sfc > 0 && sfd === 0) return 'creditor';
  if (type === 'Pasiv' && sfd > 0 && sfc === 0) return 'debitor';
  return null;
}

/** BAL-003 and BAL-004: the debit balances of all accounts equal the credit balances. */
export async function verifyOpeningClosingBalance({ tolerance, results, books }: Run): Promise<void> {
  const { sid, sic, sfd, sfc } = totalBalances(await books.chartOfAccounts());
  for (const { code, name, sign, debit, credit } of [
    { code: 'BAL-003', name: 'inițiale', sign: 'SI', debit: sid, credit: sic },
    { code: 'BAL-004', name: 'finale', sign: 'SF', debit: sfd, credit: sfc },
  ]) {
    const totals = {
      details: escaped`Total ${sign} debit: ${round2(debit)}, Total ${sign} credit: ${round2(credit)}`,
      expected: debit,
      found: credit,
    };
    report(results, {
      code,
      category,
      law: 'Legea 82/1991 art.20 - Dubla înregistrare',
      findings: exceeds(debit - credit, tolerance) && { title: `Dezechilibru solduri ${name}`, ...totals },
      allClear: {
        title: `Echilibru solduri ${name} (Total ${sign} Debit = Total ${sign} Credit)`,
        ...totals,
        law: 'Legea 82/1991 art.20',
      },
    });
  }
}
