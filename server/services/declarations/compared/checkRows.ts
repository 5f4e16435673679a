import type { ComparisonCheck } from '../../../../contract/comparisons.ts';
import type { ResultCounts, ResultStatus } from '../../../../contract/results.ts';
import { round2 } from '../../../utils/money.ts';

/** Lei: declarations are rounded, so less than one is none. */
const leastDifference = 1;

/** What is left in a sum of amounts that were declared in whole lei each: it grows with the root of their number. */
export function roundingOf(amounts: number): number {
  return Math.max(leastDifference, Math.ceil(Math.sqrt(amounts)));
}

export function makeCheck(
  name: string,
  declared: number,
  ofImport: number,
  tolerance = leastDifference,
): ComparisonCheck {
  const diferenta = round2(declared - ofImport);
  return {
    verificare: name,
    valoare_declaratie: round2(declared),
    valoare_saft: round2(ofImport),
    diferenta,
    status: gradeOf(diferenta, { tolerance }),
  };
}

/** How much a difference in lei weighs; from `error` on it is an error. */
export function gradeOf(
  difference: number,
  { tolerance = leastDifference, error = 100 } = {},
): Exclude<ResultStatus, 'info'> {
  const size = Math.abs(difference);
  if (size < tolerance) return 'ok';
  return size < error ? 'avertisment' : 'eroare';
}

export function summaryOf(checks: readonly { status: ResultStatus }[]): ResultCounts {
  const count = (wanted: ResultStatus) => checks.filter(({ status }) => status === wanted).length;
  return {
    total: checks.length,
    ok: count('ok'),
    avertismente: count('avertisment'),
    erori: count('eroare'),
  };
}
