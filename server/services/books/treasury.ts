import { getDatabase } from '../../config/database.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { singleRuns } from '../../base/work/background.ts';
import { prefixCondition, startsWithAny } from './accountCodes.ts';
import { slices } from './slices.ts';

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

/** In the order in which the journal names the accounts. */
export async function treasuryFlows(importId: number): Promise<TreasuryFlow[]> {
  const stored = await storedFlows(importId);
  if (stored.length > 0) return stored;
  // Imports stored before there was such a table get its rows on first sight.
  const missing = await getDatabase().get(
    `SELECT 1 FROM rulaje WHERE import_id = ? AND ${prefixCondition('account_id', TREASURY_PREFIXES)} LIMIT 1`,
    [importId],
  );
  if (!missing) return [];
  await runs.run(importId, () => storeTreasuryFlows(importId));
  return storedFlows(importId);
}

const runs = singleRuns<void>();

function storedFlows(importId: number): Promise<TreasuryFlow[]> | TreasuryFlow[] {
  return getDatabase().all<TreasuryFlow>(
    `SELECT account_id, incasari, nr_incasari, plati, nr_plati FROM fluxuri_trezorerie
     WHERE import_id = ? ORDER BY nr`,
    [importId],
  );
}

export async function storeTreasuryFlows(importId: number): Promise<void> {
  const db = getDatabase();
  const flows = await sumFlows(importId);
  await db.run('DELETE FROM fluxuri_trezorerie WHERE import_id = ?', [importId]);
  await db.bulkInsert(
    'fluxuri_trezorerie',
    ['import_id', 'nr', 'account_id', 'incasari', 'nr_incasari', 'plati', 'nr_plati'],
    flows.map(({ account_id, incasari, nr_incasari, plati, nr_plati }, nr) => [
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

interface Line {
  entry: number | null;
  account: string;
  /** Debit less credit. */
  net: number;
}

/** The lines of an entry stand together: one entry is held at a time. */
async function sumFlows(importId: number): Promise<TreasuryFlow[]> {
  const flows = new Map<string, TreasuryFlow>();
  let entry: Line[] = [];
  for await (const lines of slices<Line>(importId, {
    select: 'tranzactie_id AS entry, account_id AS account, debit_amount - credit_amount AS net',
    from: 'transaction_lines',
  })) {
    for (const line of lines) {
      if (line.entry !== entry[0]?.entry) {
        addEntry(flows, entry);
        entry = [];
      }
      entry.push(line);
    }
  }
  addEntry(flows, entry);
  return [...flows.values()];
}

/**
 * What the money was for tells the line of the same amount on the other side: one entry may hold a day's
 * takings beside the goods that left, or all taxes of a month. Failing that, the largest of the other lines.
 */
function addEntry(flows: Map<string, TreasuryFlow>, entry: Line[]): void {
  const isMoney = ({ account }: Line) => startsWithAny(account, TREASURY_PREFIXES);
  const money = entry.filter((line) => isMoney(line) && Math.abs(round2(line.net)) >= 0.01);
  if (money.length === 0) return;
  const others = entry.filter((line) => !isMoney(line));
  const [first, ...more] = others;
  if (!first) return;
  const main = more.reduce((one, other) => (Math.abs(other.net) > Math.abs(one.net) ? other : one), first);

  const takeOpposite = oppositesAmong(others);
  const unmatched = money.filter((line) => {
    const opposite = takeOpposite(line);
    if (opposite) add(flows, opposite.account, line.net);
    return !opposite;
  });
  // Money that only went from one purse into another came from nobody.
  const takeTransfer = oppositesAmong(unmatched);
  const moved = new Set<Line>();
  for (const line of unmatched) {
    const other = moved.has(line) ? undefined : takeTransfer(line);
    if (other) moved.add(line).add(other);
  }
  for (const line of unmatched) if (!moved.has(line)) add(flows, main.account, line.net);
}

/** Gives the first line, not given before, that takes what another one brings. */
function oppositesAmong(lines: Line[]): (line: Line) => Line | undefined {
  const byAmount = groupedBy([...lines].reverse(), ({ net }) => round2(net));
  return ({ net }) => byAmount.get(round2(-net))?.pop();
}

function add(flows: Map<string, TreasuryFlow>, account_id: string, amount: number): void {
  let flow = flows.get(account_id);
  if (!flow)
    flows.set(account_id, (flow = { account_id, incasari: 0, nr_incasari: 0, plati: 0, nr_plati: 0 }));
  if (amount > 0) {
    flow.incasari += amount;
    flow.nr_incasari += 1;
  } else {
    flow.plati -= amount;
    flow.nr_plati += 1;
  }
}
