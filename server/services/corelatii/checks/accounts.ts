import { round2 } from '../../../utils/money.ts';
import { ledgerRules } from '../rules/ledger.ts';
import {
  escaped,
  exceeds,
  hasBalance,
  isOnBalance,
  noTurnover,
  plain,
  report,
  startsWithAny,
  totalTurnover,
  type Account,
  type Turnover,
  type Run,
} from './shared.ts';

/** BAL-005: the closing balance follows from opening balance and turnover, seen from the side of the account. */
export async function verifyBalanceByAccountType(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const accounts = (await books.chartOfAccounts()).filter(hasBalance);
  const turnovers = await books.turnover.byAccount();
  report(run, ledgerRules['BAL-005'], {
    findings: accounts
      .filter(({ account_id }) => isOnBalance(account_id))
      .flatMap((account) => closingBalance(account, turnovers.get(account.account_id) ?? noTurnover))
      .filter(({ computed, stated }) => exceeds(computed - stated, tolerance))
      .map(({ account_id, description, kind, formula, closing, computed, stated }) => ({
        title: plain`Sold final eronat cont ${kind} ${account_id}`,
        details: escaped`Cont ${account_id} (${description}): ${formula} = ${computed} ≠ ${closing} = ${stated}`,
        expected: computed,
        found: stated,
        subject: { kind: 'account', code: account_id },
      })),
    allClear: accounts.length > 0 && { details: `Verificat ${accounts.length} conturi` },
  });
}

/** What an account's type asks to be tested; a type written in any other way asks for nothing. */
function closingBalance(account: Account, turnover: Turnover) {
  const { type, sid, sic, sfd, sfc } = account;
  const kind = kinds.get(type);
  if (!kind || (type === 'Bifunctional' && sfd === 0 && sfc === 0)) return [];
  const [rd, rc] = [round2(turnover.debit), round2(turnover.credit)];
  const computed = round2(sid - sic + turnover.debit - turnover.credit);
  const stated = round2(sfd - sfc);
  const isOwed = type === 'Pasiv' || (type === 'Bifunctional' && sfc > sfd);
  return isOwed
    ? {
        ...{ ...account, kind, computed: round2(-computed), stated: round2(-stated) },
        formula: plain`SIC(${sic}) - SID(${sid}) + RC(${rc}) - RD(${rd})`,
        closing: plain`SFC(${sfc}) - SFD(${sfd})`,
      }
    : {
        ...{ ...account, kind, computed, stated },
        formula: plain`SID(${sid}) - SIC(${sic}) + RD(${rd}) - RC(${rc})`,
        closing: plain`SFD(${sfd}) - SFC(${sfc})`,
      };
}

const kinds = new Map<string | null, string>([
  ['Activ', 'activ'],
  ['Pasiv', 'pasiv'],
  ['Bifunctional', 'bifuncțional'],
]);

/** BAL-006: the period's debit turnover equals the credit turnover. */
export async function verifyTotalRulaje(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const { debit, credit } = totalTurnover(await books.turnover.byAccount(), isOnBalance);
  const totals = {
    details: escaped`Total RD: ${round2(debit)}, Total RC: ${round2(credit)}`,
    expected: debit,
    found: credit,
  };
  report(run, ledgerRules['BAL-006'], {
    findings: exceeds(debit - credit, tolerance) && totals,
    allClear: totals,
  });
}

/** SNE-001: no balance is negative; down to -1 it may be rounding. */
export async function verifySolduriNegative(run: Run): Promise<void> {
  const accounts = await run.books.chartOfAccounts();
  report(run, ledgerRules['SNE-001'], {
    findings: accounts
      .filter(({ sid, sic, sfd, sfc }) => Math.min(sid, sic, sfd, sfc) < -1)
      .map(({ account_id, description, sid, sic, sfd, sfc }) => ({
        title: plain`Sold negativ: cont ${account_id}`,
        details:
          escaped`Cont ${account_id} (${description}):` +
          Object.entries({ SID: sid, SIC: sic, SFD: sfd, SFC: sfc })
            .filter(([, amount]) => amount < 0)
            .map(([name, amount]) => ` ${name}=${amount}`)
            .join(''),
        subject: { kind: 'account', code: account_id },
      })),
    allClear: { details: 'Toate soldurile sunt pozitive' },
  });
}

/** SNC-001: VAT, expenses and revenues are closed at the end of the month. */
export async function verifyConturiNeInchise(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const accounts = await books.chartOfAccounts();
  report(run, ledgerRules['SNC-001'], {
    findings: accounts
      .filter(({ account_id }) => startsWithAny(account_id, ['4426', '4427', '6', '7']))
      .filter(({ sfd, sfc }) => exceeds(sfd, tolerance) || exceeds(sfc, tolerance))
      .map(({ account_id, description, sfd, sfc }) => ({
        title: plain`Cont neînchis: ${account_id}`,
        details: escaped`Cont ${account_id} (${description}) ar trebui să fie închis. SFD=${sfd}, SFC=${sfc}`,
        expected: 0,
        found: Math.abs(sfd - sfc),
        subject: { kind: 'account', code: account_id },
      })),
    allClear: { details: 'Toate conturile care trebuie închise la final de lună au sold zero' },
  });
}
