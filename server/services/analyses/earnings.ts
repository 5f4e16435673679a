import type { ImportRow } from '../../../contract/imports.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { figuresOfPeriods, perYear, yearSoFar, type FirmPeriod } from '../books/index.ts';

export interface Earnings {
  revenue: number;
  /** Below zero: a loss. */
  result: number;
  /** What makes a year's of them. */
  perYear: number;
  /** Says of which months it is told; "" where the period is all of its year so far. */
  inWhich: string;
  /** The result leaves out the tax on profit: that of a quarter would weigh on one month. */
  isBeforeTax: boolean;
}

/**
 * Whether a firm earns shows since January: one month may bear the tax of a quarter. Where months are missing, its period
 * stands alone, before tax.
 */
export async function earningsOf(file: ImportRow, period: FirmPeriod): Promise<Earnings> {
  const { periods, isWhole } = await yearSoFar(file, period);
  const figures = await figuresOfPeriods(periods, { turnover: ['69'] });
  const taxes = figures.map(({ turnover }) => turnover['69']);
  const tax = isWhole ? 0 : sumOf(taxes, 'debit') - sumOf(taxes, 'credit');
  const ofPeriod = period.months.length === 1 ? ' în această lună' : ' în această perioadă';
  // The period itself may have earned something.
  const sinceJanuary = periods.length > 1 ? ' de la începutul anului' : '';
  return {
    revenue: sumOf(figures, 'revenue'),
    result: round2(sumOf(figures, 'result') + tax),
    perYear: perYear({ months: periods.flatMap(({ months }) => months) }),
    inWhich: isWhole ? sinceJanuary : ofPeriod,
    isBeforeTax: round2(tax) !== 0,
  };
}
