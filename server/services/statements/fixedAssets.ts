import { round2, sumOf } from '../../utils/money.ts';
import { F10_ROWS, F10_SIDES } from './f10Rows.ts';
import type { StatementData } from './statementData.ts';
import { rowFinder, rowsWithin, startIn, wholeEitherWay } from './statementRows.ts';

/** What the year opens with, what comes and goes, and what is left. */
export interface Movement {
  opening: number;
  increases: number;
  decreases: number;
  closing: number;
}

/** Accounts of the fixed assets whose codes begin alike. What lowers the assets is above zero, too. */
export interface AssetGroup extends Movement {
  start: string;
  /** The row of the balance sheet that it stands in. */
  rd: number;
  /** Depreciation or impairment. */
  lowers: boolean;
}

/**
 * How the fixed assets went over the period, in whole lei: the balance sheet adds up the same opening and closing
 * values, and what roundings leave over goes to what came or went.
 */
export function fixedAssetsOf({ forms, rulaje }: Pick<StatementData, 'forms' | 'rulaje'>): AssetGroup[] {
  const rows = rowsWithin(forms.f10, F10_SIDES.explained);
  const groups = new Map<string, AssetGroup>();
  for (const { row } of rows.keys()) {
    for (const start of row.accounts?.split(' ') ?? []) {
      groups.set(start, { start, rd: row.rd, lowers: /^(28|29|49)/.test(start), ...nothing });
    }
  }
  const groupOf = (accountId: string) => {
    const row = rowOf(accountId, 1);
    return row && groups.get(startIn(row, accountId));
  };

  for (const evaluated of forms.f10.values()) {
    for (const [accountId, { opening, closing }] of evaluated.accounts) {
      const group = groupOf(accountId);
      if (!group) continue;
      const sign = group.lowers === (evaluated.row.sign === 'C') ? 1 : -1;
      if (rows.has(evaluated)) {
        group.opening += sign * opening;
        group.closing += sign * closing;
      } else {
        // Advances that suppliers have more than paid back are debts: only what led there from an asset counts.
        const left = round2(sign * (opening - closing));
        if (left < 0) group.increases += left;
        else group.decreases -= left;
      }
    }
  }
  for (const [accountId, { debit, credit }] of rulaje) {
    const group = groupOf(accountId);
    if (!group) continue;
    group.increases += group.lowers ? credit : debit;
    group.decreases += group.lowers ? debit : credit;
  }
  return [...groups.values()].map((group) => ({ ...group, ...inWholeLei(group) }));
}

/** What several of them come to. */
export function together(movements: Movement[]): Movement {
  return {
    opening: sumOf(movements, 'opening'),
    increases: sumOf(movements, 'increases'),
    decreases: sumOf(movements, 'decreases'),
    closing: sumOf(movements, 'closing'),
  };
}

const rowOf = rowFinder(F10_ROWS);
const nothing: Movement = { opening: 0, increases: 0, decreases: 0, closing: 0 };

/** Books that don't add up are not made to. */
function inWholeLei(booked: Movement): Movement {
  const { opening, increases, decreases, closing } = booked;
  const whole = {
    opening: wholeEitherWay(opening),
    increases: wholeEitherWay(increases),
    decreases: wholeEitherWay(decreases),
    closing: wholeEitherWay(closing),
  };
  if (leftOver(booked) !== 0) return whole;
  const missing = leftOver(whole);
  const isNearer = increases - whole.increases > whole.decreases - decreases === missing > 0;
  return isNearer
    ? { ...whole, increases: whole.increases + missing }
    : { ...whole, decreases: whole.decreases - missing };
}

const leftOver = ({ opening, increases, decreases, closing }: Movement) =>
  round2(closing - (opening + increases - decreases));
