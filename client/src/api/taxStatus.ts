/*
 * Turns the loosely filled blocks of a tax-authority record into short Romanian phrases and badge
 * colours. The block functions read a flag first and then choose a date to explain it, sharing two
 * small builders for the yes and no texts. Dates are cut to their day on the way, and an absent
 * block or field reads as "no" instead of failing. The badge functions work differently: there an
 * unknown state gives no badge at all.
 */
import type { AnafEntry } from '../../../contract/anaf.ts';
import { romanianDate, withShownDays } from '../../../contract/calendar.ts';
import type { Firma } from '../../../contract/firms.ts';
import type { ResultStatus } from '../../../contract/results.ts';

/* One line about each block of a tax-authority record, for a badge or a table cell. */

export interface StatusText {
  status: boolean;
  text: string;
}

type DateText = string | null;

export interface VatRegistration {
  scpTVA?: boolean | null;
  perioade_TVA?: { data_inceput_ScpTVA?: DateText; data_sfarsit_ScpTVA?: DateText }[] | null;
}

export interface VatOnCollection {
  statusTvaIncasare?: boolean | null;
  dataInceputTvaInc?: DateText;
  dataSfarsitTvaInc?: DateText;
  dataAnulareTvaInc?: DateText;
}

export interface Inactivity {
  statusInactivi?: boolean | null;
  dataInactivare?: DateText;
  dataPublicare?: DateText;
}

type Registration = Pick<AnafEntry, 'stare_activa' | 'stare_inactiv'> & {
  date_generale?: { stare_inregistrare?: string };
};

/** The badges of a company's state: what is wrong with it, or that it is active. None where nobody has told it. */
export function taxStates(entry: Registration): { status: ResultStatus; text: string }[] {
  const { stare_activa: active, stare_inactiv: inactivity, date_generale: general } = entry;
  const since = inactiveSinceDate(inactivity);
  // Both faults can hold at once and then give two badges. An empty registration text falls back
  // to the fixed sentence; an active flag of null or undefined adds nothing.
  const wrong = [
    inactivity?.statusInactivi === true && `Inactiv fiscal${since ? ` din ${since}` : ''}`,
    active === 0 && (general?.stare_inregistrare || 'Firma nu este activă'),
  ].filter((text) => text !== false);
  if (wrong.length > 0) return wrong.map((text) => ({ status: 'eroare', text: withShownDays(text) }));
  // Reached only without faults, so a company flagged both active and fiscally inactive shows just
  // the error badge.
  return active === 1 ? [{ status: 'ok', text: 'Activ' }] : [];
}

/** The same of a firm whose books the user keeps. */
export function firmStates(firm: Pick<Firma, 'stare_activa' | 'stare_inactiv' | 'stare_inregistrare'>) {
  // No inactivation dates are passed on, so the badge reads "Inactiv fiscal" without a "din" part.
  return taxStates({
    stare_activa: firm.stare_activa,
    stare_inactiv: { statusInactivi: firm.stare_inactiv === 1 },
    date_generale: { stare_inregistrare: firm.stare_inregistrare ?? undefined },
  });
}

/** Said of data that is not of today; `day` is of which it is. */
export function silenceText(day: string | undefined): string | null {
  if (!day || day === romanianDate()) return null;
  return `ANAF nu răspunde; date din ${withShownDays(day)}`;
}

export function vatStatusText(block?: VatRegistration | null): StatusText {
  const periods = block?.perioade_TVA ?? [];
  // While registered, the start comes from the first period in the list; with no periods the text
  // is a bare "DA".
  if (block?.scpTVA === true) return yesSince(periods[0]?.data_inceput_ScpTVA);
  // Ends on 2019-03-31 and 2021-06-30 give "NU — radiat din 2021-06-30"; no end at all gives
  // "Niciodată".
  const ended = latestDay(periods.map((period) => period.data_sfarsit_ScpTVA));
  return no(ended ? `radiat din ${ended}` : 'Niciodată');
}

export function vatOnCollectionStatusText(block?: VatOnCollection | null): StatusText {
  if (block?.statusTvaIncasare === true) return yesSince(block.dataInceputTvaInc);
  const end = day(block?.dataSfarsitTvaInc) || day(block?.dataAnulareTvaInc);
  if (end) return no(`până la ${end}`);
  // A start without an end gives a plain "NU", since "Niciodată" would contradict it.
  return no(day(block?.dataInceputTvaInc) ? '' : 'Niciodată');
}

export function inactiveStatusText(block?: Inactivity | null): StatusText {
  return block?.statusInactivi === true ? yesSince(inactiveSinceDate(block)) : no('');
}

function inactiveSinceDate(block?: Inactivity | null): string | null {
  return latestDay([block?.dataInactivare, block?.dataPublicare]);
}

function yesSince(date?: DateText): StatusText {
  return { status: true, text: day(date) ? `DA — din ${day(date)}` : 'DA' };
}

function no(reason: string): StatusText {
  return { status: false, text: reason ? `NU — ${reason}` : 'NU' };
}

function latestDay(dates: (DateText | undefined)[]): string | null {
  // Sorting as text finds the latest day only because the year comes first, then month and day.
  // Empty days are dropped beforehand, and an empty list gives null.
  return dates.map(day).filter(Boolean).sort().at(-1) ?? null;
}

function day(date?: DateText): string {
  return (date ?? '').slice(0, 10);
}
