import type { ImportRow } from '../../../../contract/imports.ts';
import type { Balances } from '../figures.ts';
import { figuresOfPeriods } from './periodFigures.ts';
import { importAsPeriod, yearToDate, type FirmPeriod } from './periods.ts';

/** What limits and results of a year are held against: all of it until an import's end, or the import alone. */
export interface YearSoFar {
  periods: FirmPeriod[];
  /** No month since January is missing, or none since the firm's first file. */
  isWhole: boolean;
}

export async function yearSoFar(file: ImportRow, own = importAsPeriod(file)): Promise<YearSoFar> {
  const earlier = (await yearToDate(file)).filter(({ lastDay }) => lastDay < own.firstDay);
  const periods = [...earlier, own];
  const [first] = await figuresOfPeriods(periods.slice(0, 1), { balances: ['1'] });
  const isWhole = own.months.length > 0 && monthsLacking(periods, first?.balances['1']).length === 0;
  return { periods: isWhole ? periods : [own], isWhole };
}

/**
 * The months of a year until the last of its periods of which there are no books. Who opens without any capital was
 * founded then, and no month before is missing.
 */
export function monthsLacking(
  periods: readonly FirmPeriod[],
  capital: Pick<Balances, 'sid' | 'sic'> | undefined,
): string[] {
  const [year, month = 0] = (periods.at(-1)?.lastDay ?? '').split('-').map(Number);
  const founded = capital?.sic === 0 && capital.sid === 0 ? (periods[0]?.months[0] ?? '') : '';
  return Array.from({ length: month }, (_, index) => `${year}-${String(index + 1).padStart(2, '0')}`).filter(
    (one) => one >= founded && !periods.some(({ months }) => months.includes(one)),
  );
}
