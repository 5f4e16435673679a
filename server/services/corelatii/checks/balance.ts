import type { Database } from '../../../config/database.ts';
import { round2 } from '../../../utils/money.ts';
import { addResult, type Results } from '../results.ts';
import {
  accountTurnovers,
  buildBalanceEquationTable,
  chartOfAccounts,
  hasBalance,
  isOnBalance,
  noTurnover,
  plainNumber,
  shown,
  shownInHtml,
  type Account,
  type Turnover,
} from './shared.ts';

const category = 'Balanță';

/** BAL-001: opening balance plus turnover gives the closing balance, account by account. */
export async function verifyBalanceEquation(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const accounts = (await chartOfAccounts(db, importId, results)).filter(hasBalance);
  const turnovers = await accountTurnovers(db, importId, results);
  const broken = accounts
    .filter(({ account_id }) => isOnBalance(account_id))
    .map((account) => balanceEquation(account, turnovers.get(account.account_id) ?? noTurnover))
    .filter(({ expected, actual }) => Math.abs(expected - actual) > tolerance);

  if (broken.length > 0) {
    const title = `Sold inițial + Rulaj ≠ Sold final (${broken.length} conturi)`;
    const law = 'Legea 82/1991 art.20 - Registrele de contabilitate; OMFP 1802/2014';
    const details = buildBalanceEquationTable(broken);
    addResult(results, category, title, 'BAL-001', 'eroare', details, 0, broken.length, law);
  } else if (accounts.length > 0) {
    const title = 'Sold inițial + Rulaj = Sold final (toate conturile)';
    const details = `Verificat pe ${accounts.length} conturi cu sold`;
    addResult(results, category, title, 'BAL-001', 'ok', details, null, null, 'Legea 82/1991 art.20');
  }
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
export async function verifyAccountNature(db: Database, importId: number, results: Results): Promise<void> {
  let found = false;
  for (const { account_id, description, type, sfd, sfc } of await chartOfAccounts(db, importId, results)) {
    const wrongSide =
      type === 'Activ' && sfc > 0 && sfd === 0
        ? 'creditor'
        : type === 'Pasiv' && sfd > 0 && sfc === 0
          ? 'debitor'
          : null;
    if (!wrongSide) continue;
    found = true;
    addResult(
      results,
      category,
      `Natură sold incorectă: cont ${shown(account_id)}`,
      'BAL-002',
      'avertisment',
      `Cont ${shownInHtml(account_id)} (${shownInHtml(description)}) tip ${type} are sold ${wrongSide}`,
      null,
      null,
      'OMFP 1802/2014 - Plan de conturi general',
    );
  }
  if (found) return;
  const title = 'Natura soldurilor corespunde tipului contului';
  const details = 'Toate conturile au solduri conforme cu natura lor';
  addResult(results, category, title, 'BAL-002', 'ok', details, null, null, 'OMFP 1802/2014');
}

/** BAL-003 and BAL-004: the debit balances of all accounts equal the credit balances. */
export async function verifyOpeningClosingBalance(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const accounts = (await chartOfAccounts(db, importId, results)).filter(({ account_id }) =>
    isOnBalance(account_id),
  );
  const sum = (balance: 'sid' | 'sic' | 'sfd' | 'sfc') =>
    accounts.reduce((total, account) => total + account[balance], 0);

  const balances = [
    { code: 'BAL-003', name: 'inițiale', sign: 'SI', debit: sum('sid'), credit: sum('sic') },
    { code: 'BAL-004', name: 'finale', sign: 'SF', debit: sum('sfd'), credit: sum('sfc') },
  ];
  for (const { code, name, sign, debit, credit } of balances) {
    const details =
      `Total ${sign} debit: ${plainNumber(round2(debit))}, ` +
      `Total ${sign} credit: ${plainNumber(round2(credit))}`;
    if (Math.abs(debit - credit) > tolerance) {
      const law = 'Legea 82/1991 art.20 - Dubla înregistrare';
      addResult(
        results,
        category,
        `Dezechilibru solduri ${name}`,
        code,
        'eroare',
        details,
        debit,
        credit,
        law,
      );
    } else {
      const title = `Echilibru solduri ${name} (Total ${sign} Debit = Total ${sign} Credit)`;
      addResult(results, category, title, code, 'ok', details, debit, credit, 'Legea 82/1991 art.20');
    }
  }
}
