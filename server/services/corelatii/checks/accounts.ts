import type { Database } from '../../../config/database.ts';
import { round2 } from '../../../utils/money.ts';
import { addResult, type Results } from '../results.ts';
import {
  accountTurnovers,
  chartOfAccounts,
  hasBalance,
  isOnBalance,
  noTurnover,
  plainNumber,
  shown,
  shownInHtml,
  startsWithAny,
  totalTurnover,
  type Account,
  type Turnover,
} from './shared.ts';

const law = 'OMFP 1802/2014';

/** BAL-005: the closing balance follows from opening balance and turnover on the side of the account's type. */
export async function verifyBalanceByAccountType(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const accounts = (await chartOfAccounts(db, importId, results)).filter(hasBalance);
  const turnovers = await accountTurnovers(db, importId, results);
  let found = false;
  for (const account of accounts) {
    if (!isOnBalance(account.account_id)) continue;
    const turnover = turnovers.get(account.account_id) ?? noTurnover;
    for (const { kind, formula, computed, balance, stated } of closingBalances(account, turnover)) {
      if (Math.abs(computed - stated) <= tolerance) continue;
      found = true;
      addResult(
        results,
        'Balanță',
        `Sold final eronat cont ${kind} ${shown(account.account_id)}`,
        'BAL-005',
        'eroare',
        `Cont ${shownInHtml(account.account_id)}${formula} = ${plainNumber(computed)} ` +
          `≠ ${balance}(${plainNumber(stated)})`,
        computed,
        stated,
        law,
      );
    }
  }
  if (found || accounts.length === 0) return;
  const title = 'Solduri finale corecte pe tip cont (Activ/Pasiv/Bifuncțional)';
  const details = `Verificat ${accounts.length} conturi`;
  addResult(results, 'Balanță', title, 'BAL-005', 'ok', details, null, null, law);
}

/** The tests that an account's type asks for; a type written in any other way asks for none. */
function* closingBalances({ description, type, sid, sic, sfd, sfc }: Account, { debit, credit }: Turnover) {
  const name = shownInHtml(description);
  const rd = `RD(${plainNumber(round2(debit))})`;
  const rc = `RC(${plainNumber(round2(credit))})`;
  if (type === 'Activ') {
    const formula = ` (${name}): SID(${plainNumber(sid)}) + ${rd} - ${rc}`;
    yield { kind: 'activ', formula, computed: round2(sid + debit - credit), balance: 'SFD', stated: sfd };
  }
  if (type === 'Pasiv') {
    const formula = ` (${name}): SIC(${plainNumber(sic)}) + ${rc} - ${rd}`;
    yield { kind: 'pasiv', formula, computed: round2(sic + credit - debit), balance: 'SFC', stated: sfc };
  }
  if (type === 'Bifunctional' && sfd !== 0) {
    const computed = round2(sid - sic + debit - credit);
    yield { kind: 'bifuncțional', formula: ': SID-SIC + RD - RC', computed, balance: 'SFD', stated: sfd };
  }
  if (type === 'Bifunctional' && sfc !== 0) {
    const computed = round2(sic - sid + credit - debit);
    yield { kind: 'bifuncțional', formula: ': SIC-SID + RC - RD', computed, balance: 'SFC', stated: sfc };
  }
}

/** BAL-006: the period's debit turnover equals the credit turnover. */
export async function verifyTotalRulaje(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const { debit, credit } = totalTurnover(await accountTurnovers(db, importId, results), isOnBalance);
  const equal = Math.abs(debit - credit) <= tolerance;
  addResult(
    results,
    'Balanță',
    `Total rulaje debitoare ${equal ? '=' : '≠'} creditoare (fără cls 8,9)`,
    'BAL-006',
    equal ? 'ok' : 'eroare',
    `Total RD: ${plainNumber(round2(debit))}, Total RC: ${plainNumber(round2(credit))}`,
    debit,
    credit,
    'Legea 82/1991 art.20',
  );
}

/** SNE-001: no balance is negative; down to -1 it may be rounding. */
export async function verifySolduriNegative(db: Database, importId: number, results: Results): Promise<void> {
  let found = false;
  for (const account of await chartOfAccounts(db, importId, results)) {
    const { account_id, description, sid, sic, sfd, sfc } = account;
    if (Math.min(sid, sic, sfd, sfc) >= -1) continue;
    found = true;
    const negative = Object.entries({ SID: sid, SIC: sic, SFD: sfd, SFC: sfc })
      .filter(([, amount]) => amount < 0)
      .map(([name, amount]) => ` ${name}=${plainNumber(amount)}`);
    const details = `Cont ${shownInHtml(account_id)} (${shownInHtml(description)}):${negative.join('')}`;
    const title = `Sold negativ: cont ${shown(account_id)}`;
    addResult(results, 'Erori contabile', title, 'SNE-001', 'eroare', details, null, null, law);
  }
  if (found) return;
  const title = 'Niciun cont cu sold negativ';
  const details = 'Toate soldurile sunt pozitive';
  addResult(results, 'Erori contabile', title, 'SNE-001', 'ok', details, null, null, law);
}

/** SNC-001: VAT, expenses and revenues are closed at the end of the month. */
export async function verifyConturiNeInchise(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  let found = false;
  for (const { account_id, description, sfd, sfc } of await chartOfAccounts(db, importId, results)) {
    if (!startsWithAny(account_id, ['4426', '4427', '6', '7'])) continue;
    if (Math.abs(sfd) <= tolerance && Math.abs(sfc) <= tolerance) continue;
    found = true;
    addResult(
      results,
      'Erori contabile',
      `Cont neînchis: ${shown(account_id)}`,
      'SNC-001',
      'avertisment',
      `Cont ${shownInHtml(account_id)} (${shownInHtml(description)}) ar trebui să fie închis. ` +
        `SFD=${plainNumber(sfd)}, SFC=${plainNumber(sfc)}`,
      0,
      Math.abs(sfd - sfc),
      law,
    );
  }
  if (found) return;
  const title = 'Conturile 4426/4427/clasa 6/7 sunt închise';
  const details = 'Toate conturile care trebuie închise la final de lună au sold zero';
  addResult(results, 'Erori contabile', title, 'SNC-001', 'ok', details, null, null, law);
}
