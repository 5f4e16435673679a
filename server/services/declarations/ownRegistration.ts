/*
 * Works out on which days of a period the firm was registered for VAT, if its registration began
 * or ended within it. The months asked for are first cut to those of the import, and the
 * registration periods on the firm's own sheet are then cut to the days that remain.
 */
import { addDays, romanianDate } from '../../../contract/calendar.ts';
import { monthsOfFile, type Months } from '../../../contract/declaredMonths.ts';
import type { RegisteredDays } from '../../../contract/generatedDeclarations.ts';
import type { Books } from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { daysOf } from './coveredMonths.ts';
import { ownSheet } from './firmOnForm.ts';
import { paysVatOn, vatPeriodsOf } from './registeredPartners.ts';

/** A firm that joined or left VAT within the period: only the invoices of its registered days are declared. */
export interface OwnRegistration {
  isRegistered: (day: string) => boolean;
  days: RegisteredDays[];
}

/** Null where the tax authority tells of no such change, or of nothing. */
export async function ownRegistration(books: Books, months: Months | null): Promise<OwnRegistration | null> {
  const file = await findImport(books.importId);
  const all = file && monthsOfFile(file);
  if (!all) return null;
  const { first, last } = daysOf({
    first: Math.max(all.first, months?.first ?? all.first),
    last: Math.min(all.last, months?.last ?? all.last),
  });
  const vat = vatPeriodsOf((await ownSheet(file)).inregistrare_scop_Tva ?? {}, romanianDate());
  const isMeant = (day: string) => first <= day && day <= last;
  // An open period has "" as its end, which is before any first day and so does not count as a
  // change.
  if (!vat.periods.some(({ from, to }) => isMeant(from) || isMeant(to))) return null;
  // The end is the first day without registration: 2024-02-15 gives 2024-02-14 as the last day. A
  // period that ends on the first day has none left and drops out, though it counted as a change
  // above.
  const days = vat.periods
    .filter(({ from, to }) => from <= last && (to === '' || (to > first && to > from)))
    .map(({ from, to }) => ({
      prima: from > first ? from : first,
      ultima: to !== '' && to <= last ? addDays(to, -1) : last,
    }))
    .sort((one, other) => one.prima.localeCompare(other.prima));
  return { isRegistered: (day) => paysVatOn(day, vat), days };
}
