/*
 * Turns the state codes of registrations into what is shown and judged, and decides which
 * registration of a firm is the current one. `attachPrimaryStates` is the usual way in: it reads
 * the states of all rows in one query and adds the result of `statesOf` to each.
 * `compareFirmaRecency` and `collapseRelocations` then work on the headline code, so rows must
 * have their states before they are compared.
 */
import {
  isActiveCode,
  isNegativeState,
  onrcStateText,
  ownStates,
  type OnrcFirmaRow,
  type OnrcHeadline,
  type OnrcState,
  type OnrcStates,
} from '../../../../contract/tradeRegister.ts';
import { leadingWholeNumber } from '../../../utils/numbers.ts';
import { cuiDigits } from './folding.ts';
import { grouped, read } from './reading.ts';
import { placeholders } from '../../../utils/lists.ts';

/** The state shown for a registration: "active" before all, mentions only where there is no state. */
export function pickPrimaryStare(stari: OnrcState[] | null | undefined): OnrcHeadline {
  // `ownStates` leaves mentions out where there are real states, so the choice below is made among
  // what remains.
  const taken = ownStates(stari ?? []);
  const active = taken.find(({ cod }) => isActiveCode(cod));
  if (active) return { stare_cod: active.cod, stare_denumire: active.denumire || 'funcţiune' };
  if (taken.length === 0) return { stare_cod: null, stare_denumire: null };
  // The highest code gives the headline, and the names follow in the same order: 1083 and 1107
  // give 1107 and "state 1107, state 1083". A state without a name is written "cod 1107".
  const sorted = taken.toSorted((a, b) => b.cod - a.cod);
  return {
    stare_cod: sorted[0]?.cod ?? null,
    stare_denumire: sorted.map(({ cod, denumire }) => denumire || `cod ${cod}`).join(', '),
  };
}

/**
 * Active and negative don't exclude each other: a working firm in insolvency proceedings is both.
 * Without any states the firm is neither, and its texts are null.
 */
export function statesOf(stari: OnrcState[]): OnrcStates {
  return {
    stari,
    ...pickPrimaryStare(stari),
    stare: onrcStateText(stari) || null,
    is_active: stari.some(({ cod }) => isActiveCode(cod)),
    is_negative: isNegativeState({ stari }),
  };
}

/** The distinct states of registrations, oldest first, by registration number. */
export async function readStates(registrations: string[]): Promise<Map<string, OnrcState[]>> {
  const numbers = [...new Set(registrations)];
  // An empty list would make `IN ()`, which MySQL rejects.
  if (numbers.length === 0) return new Map();
  // The left join keeps a state whose code has no name in the nomenclature, with a null name. A
  // registration without states has no entry in the map.
  const rows = await read<OnrcState & { cod_inmatriculare: string }>(
    `SELECT s.cod_inmatriculare, s.cod, n.denumire FROM onrc_stari_firma s
     LEFT JOIN onrc_nomenclator_stari n ON n.cod = s.cod
     WHERE s.cod_inmatriculare IN (${placeholders(numbers)}) ORDER BY s.id`,
    numbers,
  );
  return new Map(
    [...grouped(rows, (row) => row.cod_inmatriculare)].map(([number, own]) => [number, distinctStates(own)]),
  );
}

export function distinctStates(rows: OnrcState[]): OnrcState[] {
  const byCode = new Map<number, OnrcState>();
  // The first row of a code wins and sets its place: 1048, 1107, 1048 become 1048, 1107.
  for (const { cod, denumire } of rows) if (!byCode.has(cod)) byCode.set(cod, { cod, denumire });
  return [...byCode.values()];
}

export async function attachPrimaryStates<T extends Pick<OnrcFirmaRow, 'cod_inmatriculare'>>(
  rows: T[],
): Promise<(T & OnrcStates)[]> {
  const states = await readStates(rows.map((row) => row.cod_inmatriculare));
  return rows.map((row) => ({ ...row, ...statesOf(states.get(row.cod_inmatriculare) ?? []) }));
}

type Registration = Pick<OnrcFirmaRow, 'cui' | 'cod_inmatriculare' | 'data_inmatriculare'> &
  Pick<OnrcHeadline, 'stare_cod'>;

/** The current registration first: an active one, else the latest. */
export function compareFirmaRecency(a: Registration, b: Registration): number {
  // The year goes before the full date because the number may tell a later year than the date
  // does. Within the same year the date decides.
  return (
    Number(isActiveCode(b.stare_cod)) - Number(isActiveCode(a.stare_cod)) ||
    registrationYear(b) - registrationYear(a) ||
    compareTexts(sortableDate(b.data_inmatriculare), sortableDate(a.data_inmatriculare))
  );
}

/** One row for each company code, its current registration, at the place of the code's first row. */
export function collapseRelocations<T extends Registration>(rows: T[]): T[] {
  // A row without a code is its own key, so such firms are not merged with each other.
  const chosen = new Map<string | T, T>();
  for (const row of rows) {
    const key = cuiDigits(row.cui) || row;
    const known = chosen.get(key);
    // Setting a known key again keeps its place in the map. On a tie the earlier row stays.
    if (!known || compareFirmaRecency(row, known) < 0) chosen.set(key, row);
  }
  return [...chosen.values()];
}

/** Numbers read "J40/1234/2014", newer ones "J2024…"; where they differ from the date, the later year counts. */
function registrationYear({ cod_inmatriculare, data_inmatriculare }: Registration): number {
  const year = /\/(\d{4})\s*$/.exec(cod_inmatriculare) ?? /^\s*[A-Z]\s*(\d{4})/i.exec(cod_inmatriculare);
  const date = /\d{4}/.exec(data_inmatriculare ?? '');
  // "J1/9/2001" dated 03/02/2020 counts as 2020. A year that can't be read counts as 0.
  return Math.max(leadingWholeNumber(year?.[1]) ?? 0, leadingWholeNumber(date?.[0]) ?? 0);
}

/** Day/month/year as year-month-day, any other text as it is. */
export function sortableDate(text: string | null): string {
  // "5.2.2020" becomes "2020-02-05", so that comparing texts compares dates. A time after the date
  // stays at the end, and null becomes an empty text.
  return (text ?? '')
    .trim()
    .replace(/^(\d\d?)[/.](\d\d?)[/.](\d{4})/, (_date, day: string, month: string, year) => {
      return `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
    });
}

const compareTexts = (a: string, b: string) => (a < b ? -1 : Number(a > b));
