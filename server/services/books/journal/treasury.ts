import { getDatabase } from '../../../config/database.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { round2 } from '../../../utils/money.ts';
import { startsWithAny } from '../accountCodes.ts';
import type { JournalLine } from '../figures.ts';
import { withoutTakenBack } from './takenBack.ts';

/** Money, and what lies close to it; 519 is what the banks lend for a short time. */
export const TREASURY_PREFIXES = ['511', '512', '513', '514', '519', '531', '532', '541', '542', '581'];

/** What came in and went out against one account, with the number of lines. */
export interface TreasuryFlow {
  account_id: string;
  incasari: number;
  nr_incasari: number;
  plati: number;
  nr_plati: number;
}

/** Those of an import, in the order in which its journal names the accounts. */
export function storedFlows(importId: number): Promise<TreasuryFlow[]> | TreasuryFlow[] {
  return getDatabase().all<TreasuryFlow>(
    `SELECT account_id, incasari, nr_incasari, plati, nr_plati FROM fluxuri_trezorerie
     WHERE import_id = ? ORDER BY nr`,
    [importId],
  );
}

export async function storeFlows(importId: number, flows: TreasuryFlows): Promise<void> {
  const db = getDatabase();
  await db.run('DELETE FROM fluxuri_trezorerie WHERE import_id = ?', [importId]);
  await db.bulkInsert(
    'fluxuri_trezorerie',
    ['import_id', 'nr', 'account_id', 'incasari', 'nr_incasari', 'plati', 'nr_plati'],
    [...flows.byAccount.values()]
      .map(withoutMinus)
      .map(({ account_id, incasari, nr_incasari, plati, nr_plati }, nr) => [
        importId,
        nr,
        account_id,
        round2(incasari),
        nr_incasari,
        round2(plati),
        nr_plati,
      ]),
  );
}

/** More may be taken back in red than came: then it went. */
function withoutMinus(flow: TreasuryFlow): TreasuryFlow {
  const { account_id, incasari, nr_incasari, plati, nr_plati } = flow;
  const count = nr_incasari + nr_plati;
  if (round2(incasari) < 0)
    return { account_id, incasari: 0, nr_incasari: 0, plati: plati - incasari, nr_plati: count };
  if (round2(plati) < 0)
    return { account_id, incasari: incasari - plati, nr_incasari: count, plati: 0, nr_plati: 0 };
  return flow;
}

interface Line {
  account: string;
  /** Debit less credit. */
  net: number;
  /** Below zero on its side: it takes back what an earlier one said. */
  isRed: boolean;
}

/** What a journal's entries say of the money, added up one after the other. */
export class TreasuryFlows {
  readonly byAccount = new Map<string, TreasuryFlow>();

  add(entry: JournalLine[]): void {
    if (!entry.some(({ account }) => startsWithAny(account, TREASURY_PREFIXES))) return;
    addEntry(
      this.byAccount,
      entry.map(({ account, debit, credit }) => ({
        account,
        net: debit - credit,
        isRed: debit < 0 || credit < 0,
      })),
    );
  }
}

/**
 * What the money was for tells the line of the same amount on the other side: one entry may hold a day's takings beside
 * the goods that left, or all taxes of a month. Money without such a line goes to the largest.
 */
function addEntry(flows: Map<string, TreasuryFlow>, entry: Line[]): void {
  const money = entry.filter((line) => isMoney(line) && round2(line.net) !== 0);
  const others = entry.filter((line) => !isMoney(line) && !line.account.startsWith('121'));
  if (money.length === 0 || others.length === 0) return;
  const takeOpposite = oppositesAmong(others);
  const unmatched = money.filter((line) => {
    const opposite = takeOpposite(line);
    if (opposite) add(flows, opposite.account, line.net, line.isRed);
    return !opposite;
  });
  const largest = others.reduce((one, other) => (Math.abs(other.net) > Math.abs(one.net) ? other : one));
  addRest(flows, largest.account, unmatched);
}

const isMoney = ({ account }: Line) => startsWithAny(account, TREASURY_PREFIXES);
const isOfPartner = ({ account }: Line) => /^4[0-6]/.test(account);
const isRateDifference = ({ account }: Line) => /^[67]65/.test(account);

/**
 * Finds what a sum was for, each line once: the partner before his invoice, which may stand beside the payment. The rate
 * may have moved between the two, but among the differences of a whole month one would always fit.
 */
function oppositesAmong(lines: Line[]): (money: Line) => Line | undefined {
  const partnersFirst = [...lines.filter(isOfPartner), ...lines.filter((line) => !isOfPartner(line))];
  const byAmount = groupedBy(partnersFirst.reverse(), ({ net }) => round2(net));
  const differences = lines.filter(isRateDifference).map(({ net }) => net);
  const moves = [0, ...(differences.length <= 50 ? differences : [])];
  return ({ net }) => {
    for (const move of moves) {
      const opposite = byAmount.get(round2(-(net + move)))?.pop();
      if (opposite) return opposite;
    }
    return;
  };
}

/** Card takings come less the bank's fee, and what only went from one purse into another came from nobody. */
function addRest(flows: Map<string, TreasuryFlow>, account: string, money: Line[]): void {
  const left = withoutTakenBack(money, ({ net }) => net);
  const rest = left.reduce((sum, { net }) => sum + net, 0);
  const isRed = left.every((line) => line.isRed);
  if (round2(rest) !== 0) add(flows, account, rest, isRed);
}

function add(flows: Map<string, TreasuryFlow>, account_id: string, amount: number, isRed: boolean): void {
  let flow = flows.get(account_id);
  if (!flow)
    flows.set(account_id, (flow = { account_id, incasari: 0, nr_incasari: 0, plati: 0, nr_plati: 0 }));
  if (amount > 0 !== isRed) {
    flow.incasari += amount;
    flow.nr_incasari += 1;
  } else {
    flow.plati -= amount;
    flow.nr_plati += 1;
  }
}
