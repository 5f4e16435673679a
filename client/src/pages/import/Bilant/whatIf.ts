import { round2 } from '../../../../../contract/money.ts';
import type { Row, StatementKey } from './statement.ts';

/** What a new value of one row changes in its statement. */
export interface Simulation {
  statement: StatementKey;
  row: Row;
  change: number;
  /** Of the watched rows, those that change. */
  indicators: Indicator[];
  /** All rows by number, as they are and as they would be. */
  actual: ReadonlyMap<number, number>;
  simulated: ReadonlyMap<number, number>;
}

export interface Indicator {
  name: string;
  actual: number;
  simulated: number;
}

/** Null when nothing would change. */
export function recomputeBilantTotals(
  statement: StatementKey,
  rows: readonly Row[],
  chosen: Row,
  newValue: number | null,
): Simulation | null {
  const change = round2((newValue ?? 0) - chosen.now);
  if (change === 0) return null;
  const actual = new Map(rows.map(({ rd, now }) => [rd, now]));
  const simulated = new Map(actual).set(chosen.rd, newValue ?? 0);
  const totals = rows.filter(({ totalRefs }) => totalRefs);
  // Totals are rounded by themselves, and may lie some lei beside the sum of their rows: that is no change.
  const roundings = new Map(totals.map((row) => [row.rd, row.now - totalOf(row, actual)]));
  // A total may stand before the rows that it adds: it settles in a later pass.
  for (let pass = 0; pass < 5; pass += 1) {
    for (const row of totals) {
      simulated.set(row.rd, Math.round(totalOf(row, simulated, roundings.get(row.rd))) + 0);
    }
  }
  const indicators = bilantWhatIfIndicators[statement]
    .map(([rd, name]) => ({ name, actual: actual.get(rd) ?? 0, simulated: simulated.get(rd) ?? 0 }))
    .filter((indicator) => indicator.actual !== indicator.simulated);
  return { statement, row: chosen, change, indicators, actual, simulated };
}

function totalOf(
  { totalRefs, subtractRefs, oneSided }: Row,
  values: ReadonlyMap<number, number>,
  rounding = 0,
): number {
  const sum = (numbers: readonly number[] | null) =>
    (numbers ?? []).reduce((total, rd) => total + (values.get(rd) ?? 0), 0);
  const total = sum(totalRefs) - sum(subtractRefs) + rounding;
  return oneSided ? Math.max(total, 0) : total;
}

const bilantWhatIfIndicators: Record<StatementKey, [rd: number, name: string][]> = {
  f10: [
    [25, 'Active Imobilizate - Total'],
    [41, 'Active Circulante - Total'],
    [51, 'Datorii (sub 1 an)'],
    [52, 'Active Circulante Nete'],
    [53, 'Total Active - Datorii Curente'],
    [86, 'Capitaluri - Total'],
  ],
  f20: [
    [1, 'Cifra de Afaceri Netă'],
    [11, 'Venituri din Exploatare - Total'],
    [34, 'Cheltuieli din Exploatare - Total'],
    [35, 'Profit din Exploatare'],
    [36, 'Pierdere din Exploatare'],
    [54, 'Venituri Totale'],
    [55, 'Cheltuieli Totale'],
    [56, 'Profit Brut'],
    [57, 'Pierdere Brută'],
    [61, 'Profit Net'],
    [62, 'Pierdere Netă'],
  ],
};
