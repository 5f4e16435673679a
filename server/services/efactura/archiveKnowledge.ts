import { addDays, nextWorkingDay } from '../../../contract/calendar.ts';
import { markup } from '../corelatii/texts.ts';
import { day, isCovered, spansOf, type CoverageOfFirm, type Span } from './coverage.ts';

/*
 * What a company's archive can tell about an invoice that it lacks. The tax authority lists the messages of 60 days,
 * downloads fail, and who issues an invoice has some days to send it: all of that is nobody's omission.
 */

export interface Archive {
  spans: Span[];
  /** Until then messages have been listed; what failed to arrive is missing in the spans. */
  listed: number;
  firstSync: number;
  /** Nothing new is fetched any more. */
  isEnded?: boolean;
}

/** Null for a company that was never synchronised. */
export function archiveOf(firm: CoverageOfFirm & { enabled?: number }): Archive | null {
  const spans = spansOf(firm);
  if (spans.length === 0) return null;
  return {
    spans,
    listed: Number(firm.last_sync_ms),
    firstSync: Number(firm.first_sync_ms),
    isEnded: firm.enabled === 0,
  };
}

/**
 * `certain`: it would be there if it had been sent. `before`: the tax authority had forgotten it when messages were
 * first listed.
 */
export type Standing = 'certain' | 'before' | 'gap' | 'recent' | 'failed';

/** Between two dates its message would have been created, or until its time was over. */
export function standingOf({ spans, listed }: Archive, first: string, last = first): Standing {
  const from = Date.parse(first);
  const to = endOfAllowance(last);
  if (isCovered(spans, from, to)) return 'certain';
  const [earliest, latest] = [spans[0]?.[0] ?? 0, spans.at(-1)?.[0] ?? 0];
  if (from < latest) return from < earliest && !isWithinReach(earliest) ? 'before' : 'gap';
  return to > listed ? 'recent' : 'failed';
}

/** The last date whose invoices must have been sent when messages were last listed. */
export function allowanceDate({ listed }: Archive): string {
  let date = dateOf(listed);
  while (endOfAllowance(date) > listed) date = addDays(date, -1);
  return date;
}

/** Who issues an invoice has five working days to send it. */
function endOfAllowance(date: string): number {
  let end = ends.get(date);
  if (end === undefined) {
    let last = date;
    for (let days = 0; days < 5; days += 1) last = nextWorkingDay(addDays(last, 1));
    ends.set(date, (end = Date.parse(last) + day));
  }
  return end;
}

/** Thousands of invoices share few dates. */
const ends = new Map<string, number>();

/** From when on the archive holds messages. */
export function coverageStart({ spans }: Archive): string {
  return dateOf(spans[0]?.[0] ?? 0);
}

/** What the archive lacks of a period, in words: `isWhole` when that is everything. */
export function lackOf({ spans, firstSync, isEnded }: Archive, start: string, end: string) {
  const to = Date.parse(end) + day - 1;
  const gaps = gapsBetween(spans, Date.parse(start), Math.min(to, spans.at(-1)?.[1] ?? 0));
  const [first] = gaps;
  const last = gaps.at(-1);
  if (!first || !last) return null;
  const isWhole = !spans.some(([from, until]) => from < to && until > Math.max(from, Date.parse(start)));

  if (isWithinReach(last[1])) {
    const lacking = isWhole
      ? markup`Arhiva e-Factura nu are încă mesajele perioadei ${start} – ${end}.`
      : markup`Arhivei e-Factura îi lipsesc mesaje dintre ${dateOf(first[0])} și ${dateOf(last[1])}.`;
    const advice = isEnded
      ? endedText
      : 'Apasă „Sincronizează acum” în pagina e-Factura pentru cele pe care ANAF le mai păstrează (60 de zile); corelarea va rula automat.';
    return { isWhole, details: `${lacking} ${advice}` };
  }
  if (isWhole) {
    const synced = firstSync ? dateOf(firstSync) : '?';
    return {
      isWhole,
      title: 'Corelare e-Factura — indisponibilă definitiv',
      details: markup`Perioada ${start} – ${end} este anterioară acoperirii arhivei e-Factura (ANAF păstrează mesajele 60 de zile; prima sincronizare a firmei a fost ${synced}). Corelarea nu se mai poate face pentru această perioadă.`,
    };
  }
  const details =
    first[0] === Date.parse(start) && gaps.length === 1
      ? markup`Arhiva e-Factura acoperă mesajele de după ${dateOf(first[1])}; facturile transmise în SPV înainte de această dată nu mai sunt disponibile. Rezultatele pot fi incomplete pentru începutul perioadei.`
      : markup`Arhivei e-Factura îi lipsesc mesaje dintre ${dateOf(first[0])} și ${dateOf(last[1])}, care nu mai sunt disponibile. Rezultatele pot fi incomplete pentru acele zile.`;
  return { isWhole, title: 'Corelare e-Factura — acoperire parțială', details };
}

export const endedText =
  'Sincronizarea firmei cu SPV este oprită; pornește din nou odată cu următorul ei import SAF-T.';

function gapsBetween(spans: Span[], from: number, to: number): Span[] {
  const gaps: Span[] = [];
  let covered = from;
  for (const [start, end] of [...spans, [to, to] satisfies Span]) {
    if (start > covered && covered < to) gaps.push([covered, Math.min(start, to)]);
    covered = Math.max(covered, end);
  }
  return gaps;
}

/** A synchronisation by hand goes back 59 days. */
function isWithinReach(moment: number): boolean {
  return moment > Date.now() - 59 * day;
}

function dateOf(moment: number): string {
  return new Date(moment).toISOString().slice(0, 10);
}
