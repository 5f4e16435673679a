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

/** Who buys in the Union in the second month of a quarter declares two months as a T, and then each by itself. */
const periodLength = (kind: string, last: number) =>
  kind === 'T' && last % 3 === 2 ? 2 : periodLengths[kind];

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
  const length = type === 'D390' ? 1 : (periodLength(kind, last) ?? (isQuarter ? 3 : 1));
  return { first: last - length + 1, last };
}

/** Why a declaration cannot be made from an import: it lacks months that are to be declared. Else null. */
export function lackOfMonths(type: string, declared: DeclaredPeriod, file: FilePeriod): string | null {
  const [wanted, known] = [declaredMonths(type, declared, file), monthsOfFile(file)];
  if (!wanted || !known || coversMonths(known, wanted)) return null;
  return (
    `Importul cuprinde ${monthsText(known)}, iar declarația se întocmește pentru ${monthsText(wanted)}. Alegeți o ` +
    'perioadă pe care importul o cuprinde întreagă sau importați fișierul SAF-T al perioadei declarate.'
  );
}

export function coversMonths(all: Months, some: Months): boolean {
  return all.first <= some.first && some.last <= all.last;
}

/** "9/2025", or "7/2025 – 9/2025". */
export function monthsText({ first, last }: Months): string {
  const text = (month: number) => `${((month - 1) % 12) + 1}/${Math.floor((month - 1) / 12)}`;
  return first === last ? text(first) : `${text(first)} – ${text(last)}`;
}

/** The months of an import; null for one without a period. */
export function monthsOfFile(file: FilePeriod): Months | null {
  const first = monthNumber(file.period_start_year, file.period_start);
  const last = monthNumber(file.period_end_year, file.period_end);
  return first === null || last === null ? null : { first, last };
}

export const lengthOf = ({ first, last }: Months): number => last - first + 1;

/** The kind of period under which all of an import is declared at once; "L" where none fits. */
export function periodKindOf(file: FilePeriod): string {
  const months = monthsOfFile(file);
  if (!months) return 'L';
  const [length, { last }] = [lengthOf(months), months];
  const kind = Object.keys(periodLengths).find((one) => periodLength(one, last) === length);
  return kind && (length === 2 || last % length === 0) ? kind : 'L';
}

function monthNumber(year: unknown, month: unknown): number | null {
  const [ofYear, ofMonth] = [Number(year), Number(month)];
  return ofYear > 0 && ofMonth >= 1 && ofMonth <= 12 ? ofYear * 12 + ofMonth : null;
}
