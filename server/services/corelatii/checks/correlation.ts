import type { Database } from '../../../config/database.ts';
import { round2 } from '../../../utils/money.ts';
import { addResult, type Results } from '../results.ts';
import {
  accountTurnovers,
  chartOfAccounts,
  isOnBalance,
  noTurnover,
  plainNumber,
  shown,
  shownInHtml,
  totalTurnover,
} from './shared.ts';

const category = 'Corelație Balanță-Jurnal';

/** COR-001 and COR-002: the journal moves the balances by what they changed, in all and per account. */
export async function verifyBalanceJournalCorrelation(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const accounts = await chartOfAccounts(db, importId, results);
  const turnovers = await accountTurnovers(db, importId, results);

  const total = totalTurnover(turnovers, isOnBalance);
  const movement = round2(total.debit - total.credit);
  const change = round2(
    accounts
      .filter(({ account_id }) => isOnBalance(account_id))
      .reduce((sum, { sid, sic, sfd, sfc }) => sum + (sfd - sid) - (sfc - sic), 0),
  );
  const details =
    `Mișcare netă jurnal: ${plainNumber(movement)}, ` + `Modificare netă balanță: ${plainNumber(change)}`;
  if (Math.abs(movement - change) > tolerance) {
    const title = 'Mișcare netă jurnal ≠ Modificare netă balanță';
    const law = 'OMFP 1802/2014; Normele D.406 ANAF';
    addResult(results, category, title, 'COR-001', 'avertisment', details, movement, change, law);
  } else {
    const title = 'Mișcare netă jurnal = Modificare netă balanță';
    addResult(results, category, title, 'COR-001', 'ok', details, movement, change, 'OMFP 1802/2014');
  }

  let found = false;
  for (const { account_id, description, sid, sic, sfd, sfc } of accounts) {
    const { debit, credit } = turnovers.get(account_id) ?? noTurnover;
    if (debit === 0 && credit === 0) continue;
    const netChange = round2(round2(sfd - sfc) - round2(sid - sic));
    const netTurnover = round2(debit - credit);
    if (Math.abs(netChange - netTurnover) <= tolerance) continue;
    found = true;
    addResult(
      results,
      category,
      `Neconcordanță cont ${shown(account_id)}`,
      'COR-002',
      'eroare',
      `Cont ${shownInHtml(account_id)} (${shownInHtml(description)}): ` +
        `Rulaj jurnal net=${plainNumber(netTurnover)}, Diferență balanță net=${plainNumber(netChange)}`,
      netChange,
      netTurnover,
      'OMFP 1802/2014; D.406',
    );
  }
  if (found) return;
  const title = 'Rulaje jurnal concordă cu modificările din balanță pe fiecare cont';
  const count = `Verificat pe ${accounts.length} conturi`;
  addResult(results, category, title, 'COR-002', 'ok', count, null, null, 'OMFP 1802/2014');
}
