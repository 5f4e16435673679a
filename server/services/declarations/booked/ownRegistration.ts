import type { AnafEntry } from '../../../../contract/anaf.ts';
import { addDays } from '../../../../contract/calendar.ts';
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { monthsOfFile, type Months } from '../../../../contract/declaredMonths.ts';
import type { RegisteredDays } from '../../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { noteFailure } from '../../../base/outside/outsideService.ts';
import { romanianDate } from '../../../utils/clock.ts';
import type { Books } from '../../books/index.ts';
import { findImport } from '../../books/record.ts';
import { answersOfToday } from '../../registries/answersOfToday.ts';
import { askAnaf } from '../../registries/firmSheets.ts';
import { daysOf } from '../coveredMonths.ts';
import { paysVatOn, vatPeriodsOf } from './registeredPartners.ts';

/** Of a firm that joined or left VAT within the period only the invoices of its registered days are declared. */
export interface OwnRegistration {
  /** Missing, as the days are null, where the tax authority tells of no such change. */
  isRegistered?: (day: string) => boolean;
  days: RegisteredDays[] | null;
  /** Whether it has not answered yet, or only of a day before the period ended. */
  isUnanswered: boolean;
}

export async function ownRegistration(books: Books, months: Months | null): Promise<OwnRegistration> {
  const file = await findImport(books.importId);
  const all = file && monthsOfFile(file);
  if (!all) return { days: null, isUnanswered: false };
  const { first, last } = daysOf({
    first: Math.max(all.first, months?.first ?? all.first),
    last: Math.min(all.last, months?.last ?? all.last),
  });
  const { entry, day: known } = await ownSheet(file);
  const vat = vatPeriodsOf(entry.inregistrare_scop_Tva ?? {}, known);
  const isMeant = (day: string) => first <= day && day <= last;
  const hasChanged = vat.periods.some(({ from, to }) => isMeant(from) || isMeant(to));
  if (!hasChanged) return { days: null, isUnanswered: known < last };
  const days = vat.periods
    .filter(({ from, to }) => from <= last && (to === '' || (to > first && to > from)))
    .map(({ from, to }) => ({
      prima: from > first ? from : first,
      ultima: to !== '' && to <= last ? addDays(to, -1) : last,
    }))
    .sort((one, other) => one.prima.localeCompare(other.prima));
  return { isRegistered: (day) => paysVatOn(day, vat), days, isUnanswered: false };
}

interface OwnSheet {
  entry: AnafEntry;
  /** The day of which it is; "" while nobody answers. */
  day: string;
}

/** What the tax authority knows of the firm. */
export async function ownSheet(file: ImportRow): Promise<OwnSheet> {
  const cui = cuiCanonic(file.cui);
  return (await sheets([cui])).answers.get(cui) ?? { entry: {}, day: '' };
}

const sheets = answersOfToday<OwnSheet>(async (codes) => {
  const answers = await Promise.all(
    codes.map(async (cui) => {
      const answer = await askAnaf(cui).catch((error: unknown) => {
        noteFailure('[Declarații generate] ANAF:', error);
        return null;
      });
      if (!answer) return null;
      return [cui, { entry: answer.entry ?? {}, day: answer.lastKnown ?? romanianDate() }] as const;
    }),
  );
  return new Map(answers.filter((answer) => answer !== null));
});

/** Whether the firm is on cash VAT, by the kind of taxpayer that its file names. */
export function isOnCashVat(companyTaxType: string | null | undefined): boolean {
  return companyTaxType?.trim() === '100040';
}
