/** Months from the first to the last, each as `year * 12 + month`. */
export interface Months {
  first: number;
  last: number;
}

/** By which a declaration says what it covers: its closing month and, but for a D390, the kind of its period. */
export interface DeclaredPeriod {
  luna?: string | number | null;
  an?: string | number | null;
  tip_D394?: string | number | null;
  tip_decont?: string | number | null;
}

export type FilePeriod = Record<
  'period_start' | 'period_start_year' | 'period_end' | 'period_end_year',
  number | null
>;

/** L a month, T a quarter, S half a year, A a year: how many months each kind of period has. */
const periodLengths: Record<string, number | undefined> = { L: 1, T: 3, S: 6, A: 12 };

/**
 * The months of a declaration; null where it names none. One that does not tell its kind of period covers all of an
 * import of the quarter that it closes, since most small firms file by quarter; a D390 is always monthly.
 */
export function declaredMonths(type: string, declared: DeclaredPeriod, file?: FilePeriod): Months | null {
  const last = monthNumber(declared.an, declared.luna);
  if (last === null) return null;
  const months = file && monthsOfFile(file);
  const isQuarter = months?.last === last && last % 3 === 0 && last - months.first === 2;
  const kind = String(declared.tip_D394 ?? declared.tip_decont ?? '')
    .trim()
    .toUpperCase();
  const length = type === 'D390' ? 1 : (periodLengths[kind] ?? (isQuarter ? 3 : 1));
  return { first: last - length + 1, last };
}

/** The months of an import; null for one without a period. */
export function monthsOfFile(file: FilePeriod): Months | null {
  const first = monthNumber(file.period_start_year, file.period_start);
  const last = monthNumber(file.period_end_year, file.period_end);
  return first === null || last === null ? null : { first, last };
}

/** The kind of period under which all of an import is declared at once; "L" where none fits. */
export function periodKindOf(file: FilePeriod): string {
  const months = monthsOfFile(file);
  const length = months && months.last - months.first + 1;
  const [kind = 'L'] = Object.entries(periodLengths).find(([, one]) => one === length) ?? [];
  return months && length && months.last % length === 0 ? kind : 'L';
}

function monthNumber(year: unknown, month: unknown): number | null {
  const [ofYear, ofMonth] = [Number(year), Number(month)];
  return ofYear > 0 && ofMonth >= 1 && ofMonth <= 12 ? ofYear * 12 + ofMonth : null;
}
