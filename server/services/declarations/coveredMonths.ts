import { romanianDate } from '../../../contract/calendar.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import {
  coversMonths,
  declaredMonths,
  monthsOfFile,
  monthsText,
  type DeclaredPeriod,
  type FilePeriod,
  type Months,
} from '../../../contract/declaredMonths.ts';
import type { DeclarationImport } from '../../../contract/declarations.ts';

/** What a declaration and an import have of each other's months. */

/**
 * The months of an import that a declaration covers; null where all of it counts. What was booked late or too early
 * belongs to the import's first or last month.
 */
export function monthsWithin(file: FilePeriod, type: string, declared: DeclaredPeriod): Months | null {
  const [covered, all] = [declaredMonths(type, declared, file), monthsOfFile(file)];
  if (!covered || !all || covered.last < all.first || covered.first > all.last) return null;
  const [isFromStart, isToEnd] = [covered.first <= all.first, covered.last >= all.last];
  if (isFromStart && isToEnd) return null;
  return { first: isFromStart ? 0 : covered.first, last: isToEnd ? noEnd : covered.last };
}

const noEnd = 9999 * 12;

/**
 * The first and the last day of some months, "YYYY-MM-DD". While they go on they count until today, for nobody knows who
 * will be registered on their last day.
 */
export function daysOf(months: Months): { first: string; last: string; isOver: boolean } {
  const day = (month: number, ofMonth: number) =>
    new Date(Date.UTC(Math.floor((month - 1) / 12), (month - 1) % 12, ofMonth)).toISOString().slice(0, 10);
  const today = romanianDate();
  const until = (date: string) => (date < today ? date : today);
  const [first, last] = [day(months.first, 1), day(months.last + 1, 0)];
  return { first: until(first), last: until(last), isOver: last <= today };
}

/** The period of an uploaded D394 or D390. */
export function periodOfStored(row: StoredPeriod): DeclaredPeriod {
  return { luna: row.luna, an: row.an, tip_D394: row.tip_d394 };
}

type StoredPeriod = Pick<DeclarationImport, 'luna' | 'an'> & Partial<Pick<DeclarationImport, 'tip_d394'>>;

/** What is asked for, with the import's last month where no month is named. */
export function closingMonth<Declared extends DeclaredPeriod>(file: FilePeriod, declared: Declared) {
  return {
    ...declared,
    luna: declared.luna || file.period_end,
    an: declared.an || file.period_end_year,
  };
}

/** Why a declaration and an import cannot agree: they are of other companies or periods. Else null. */
export function foreignTo(
  file: FilePeriod & { cui: string | null },
  type: string,
  declared: DeclaredPeriod & { cui?: string | number | null },
): string | null {
  const code = cuiCanonic(String(declared.cui ?? ''));
  if (code && file.cui && code !== cuiCanonic(file.cui)) {
    return `Declarația este a altei companii (CUI ${code}) decât importul (CUI ${cuiCanonic(file.cui)}), deci sumele nu au cum să se potrivească.`;
  }
  const [ofDeclaration, ofFile] = [declaredMonths(type, declared, file), monthsOfFile(file)];
  if (!ofDeclaration || !ofFile) return null;
  if (coversMonths(ofFile, ofDeclaration)) return null;
  return `Declarația acoperă ${monthsText(ofDeclaration)}, iar importul ${monthsText(ofFile)}, deci sumele nu au cum să se potrivească.`;
}
