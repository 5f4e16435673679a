import type { YearToDate } from '../../../contract/analyses.ts';
import type { FirmPeriod } from '../books/periods/periods.ts';

/** Names the periods that `yearToDate` of the books gave; null when an import tells no period. */
export function aboutYearToDate(periods: FirmPeriod[]): YearToDate | null {
  const [year, month] = (periods.at(-1)?.months.at(-1) ?? '').split('-').map(Number);
  if (!year || !month) return null;
  const importuri = periods.flatMap(({ imports }) => imports.map(({ id, perioada }) => ({ id, perioada })));
  return { an: year, pana_la_luna: month, nr_importuri: importuri.length, importuri };
}
