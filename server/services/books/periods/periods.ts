import { firmCode } from '../../../../contract/companyCodes.ts';
import { lengthOf, monthsOfFile, type FilePeriod } from '../../../../contract/declaredMonths.ts';
import { holds, kindOf } from '../../../../contract/fileContents.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { getDatabase } from '../../../config/database.ts';
import { sortedByName } from '../../../utils/alphabet.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { isKept, isStored } from '../record.ts';

/** A stretch of months of one company, with the books that count for it. */
export interface FirmPeriod {
  /** As "2025-03", in order. None, and no days ("") either, for an import whose file names no period. */
  months: string[];
  firstDay: string;
  lastDay: string;
  /** One import, or one for each segment of a file that was cut up. */
  imports: [ImportRow, ...ImportRow[]];
}

export interface Company {
  /** As `firmCode` has it: files write it with and without "RO" and zeros. */
  cui: string;
  /** That of the latest period. */
  name: string;
  periods: [FirmPeriod, ...FirmPeriod[]];
}

/**
 * Every company of which the user holds books, by name, with its periods as `periodsOf` tells them. Of several
 * firms ask this, once: it is one statement. `among` leaves out files before the periods are settled.
 */
export async function companiesOf(
  userId: number,
  among: (file: ImportRow) => boolean = () => true,
): Promise<Company[]> {
  const byCode = groupedBy((await filesOf(userId)).filter(among), ({ cui }) => firmCode(cui));
  const companies = [...byCode].flatMap(([cui, files]) => {
    const [first, ...others] = periodsAmong(files);
    if (cui === '' || !first) return [];
    const name = (others.at(-1) ?? first).imports[0].company_name ?? '';
    return [{ cui, name, periods: [first, ...others] satisfies Company['periods'] }];
  });
  return sortedByName(companies, ({ name }) => name);
}

/**
 * What a user holds of one company, in order, each month once: by the latest whole import of it. A file of
 * several months counts only where one of them has no file of its own, and then in place of theirs. Files of
 * assets and stocks are no periods. `among` leaves out files before this is settled.
 */
export async function periodsOf(
  userId: number,
  cui: string | null,
  among: (file: ImportRow) => boolean = () => true,
): Promise<FirmPeriod[]> {
  const code = firmCode(cui);
  if (code === '') return [];
  const files = await filesOf(userId, code);
  return periodsAmong(files.filter((file) => firmCode(file.cui) === code && among(file)));
}

/** The periods of an import's company; one whose file names no company or no period stands for itself. */
export async function periodsBeside(
  file: ImportRow,
  among?: (file: ImportRow) => boolean,
): Promise<FirmPeriod[]> {
  const own = importAsPeriod(file);
  if (firmCode(file.cui) === '' || own.months.length === 0) return [own];
  return periodsOf(file.user_id, file.cui, among);
}

/**
 * The periods that end in the year in which the import's does, and not later. For a company's latest period these
 * are the `periods` of its year: no need to ask again.
 */
export function yearToDate(file: ImportRow): Promise<FirmPeriod[]> {
  const { lastDay } = importAsPeriod(file);
  return periodsBeside(file, (other) => {
    const end = importAsPeriod(other).lastDay;
    return hasFigures(other) && end.slice(0, 4) === lastDay.slice(0, 4) && end <= lastDay;
  });
}

/** The one that ends right before another begins. */
export function periodBefore(periods: FirmPeriod[], { months }: FirmPeriod): FirmPeriod | undefined {
  const [first] = months;
  return first === undefined ? undefined : periods.find((one) => one.months.at(-1) === monthAfter(first, -1));
}

/** The one that begins right after another ends. */
export function periodAfter(periods: FirmPeriod[], { months }: FirmPeriod): FirmPeriod | undefined {
  const last = months.at(-1);
  return last === undefined ? undefined : periods.find((one) => one.months[0] === monthAfter(last));
}

/** All files of a company's books that begin in the month after another ends, or in the first few, whichever of them count. */
export function importsAfter(file: ImportRow, months = 1): Promise<ImportRow[]> {
  return booksBeside(file, ([first = ''], last) => first > last && first <= monthAfter(last, months));
}

/** The same of those that end later in the year in which the file does. */
export function importsLaterInYear(file: ImportRow): Promise<ImportRow[]> {
  return booksBeside(file, (months, last) => {
    const end = months.at(-1) ?? '';
    return end > last && end.slice(0, 4) === last.slice(0, 4);
  });
}

async function booksBeside(
  file: ImportRow,
  isMeant: (months: string[], last: string) => boolean,
): Promise<ImportRow[]> {
  const code = firmCode(file.cui);
  const last = monthsOf(file).at(-1);
  if (code === '' || last === undefined || kindOf(file) !== 'books') return [];
  return (await filesOf(file.user_id, code)).filter(
    (other) => firmCode(other.cui) === code && kindOf(other) === 'books' && isMeant(monthsOf(other), last),
  );
}

/** The one that holds a month, "YYYY-MM". */
export function periodWith(periods: FirmPeriod[], month: string): FirmPeriod | undefined {
  return periods.find(({ months }) => months.includes(month));
}

/** Where a user is led first: the latest one whose first checks have ended. */
export function latestPeriod(periods: readonly FirmPeriod[]): FirmPeriod | undefined {
  return periods.findLast(({ imports: [file] }) => isChecked(file));
}

/** From one month to another, "YYYY-MM", both included: the periods that hold some of it, and the months that none holds. */
export function periodsBetween(
  periods: readonly FirmPeriod[],
  first: string,
  last: string,
): { held: FirmPeriod[]; missing: string[] } {
  const held = periods.filter(({ months }) => months.some((month) => first <= month && month <= last));
  const known = new Set(held.flatMap(({ months }) => months));
  const missing: string[] = [];
  // After 9999 comes "+010000", which sorts before all others.
  for (let month = first; first <= month && month <= last; month = monthAfter(month)) {
    if (!known.has(month)) missing.push(month);
  }
  return { held, missing };
}

/** An import with the other segments of its file; one that a later file has replaced stands for itself. */
export async function periodOfImport(file: ImportRow): Promise<FirmPeriod> {
  const own = importAsPeriod(file);
  if (isWhole(file)) return own;
  const isSegment = (other: ImportRow) =>
    other.total_segments === file.total_segments && monthsOf(other).join() === own.months.join();
  const [whole] = await periodsBeside(file, isSegment);
  return whole?.imports.some(({ id }) => id === file.id) ? whole : own;
}

/** What an import covers by itself, whatever else there is of its company. */
export function importAsPeriod(file: ImportRow): FirmPeriod {
  return periodFrom([file]);
}

/** How many such periods make a year: limits of a year are measured by what a whole year brings in. */
export function perYear({ months }: Pick<FirmPeriod, 'months'>): number {
  return 12 / (months.length || 12);
}

/** The months that a file covers, as "2025-03"; none when it does not tell. */
export function monthsOf(file: FilePeriod): string[] {
  const months = monthsOfFile(file);
  const count = months ? lengthOf(months) : 0;
  // A year of five digits would make months without end.
  if (count < 1 || count > longestPeriod) return [];
  const first = `${file.period_start_year}-${String(file.period_start).padStart(2, '0')}`;
  return Array.from({ length: count }, (_, index) => monthAfter(first, index));
}

const longestPeriod = 36;

/** Whether its first checks have ended: until then nobody is led to it. */
export function isChecked({ status, unfinished }: Pick<ImportRow, 'status' | 'unfinished'>): boolean {
  return status === 'verified' || unfinished !== 'run';
}

/** For `among`: files without a ledger, or by another chart of accounts, would count as months of zeros. */
export const hasFigures = (file: ImportRow) => holds(file, 'ledger');
/** The same of months whose file came without invoices. */
export const hasDocuments = (file: ImportRow) => holds(file, 'documents');

type Part = Pick<ImportRow, 'header_comment' | 'segment_index'>;

/** A period may have several files: books, assets, stocks, each in segments. One that names none is the first. */
export function isSamePart(one: Part, other: Part): boolean {
  return partOf(one) === partOf(other);
}

const partOf = (file: Part) => `${kindOf(file)} ${file.segment_index || 1}`;

/** All whole files of a user, or those that may be a company's: `firmCode` ends every form of its code. */
async function filesOf(userId: number, code = ''): Promise<ImportRow[]> {
  const files = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND ${isStored} AND ${isKept}
       ${code && 'AND INSTR(cui, ?) > 0'}`,
    code ? [userId, code] : [userId],
  );
  return withShownTexts(files, 'company_name');
}

function periodsAmong(files: ImportRow[]): FirmPeriod[] {
  const byStretch = groupedBy(
    files.filter((file) => kindOf(file) === 'books'),
    (file) => monthsOf(file).join(),
  );
  byStretch.delete('');
  const candidates = [...byStretch.values()]
    .flatMap((ofStretch) => latestBooks(ofStretch) ?? [])
    // Months come before quarters; of two that cross, the later one counts.
    .sort((a, b) => a.months.length - b.months.length || b.imports[0].id - a.imports[0].id);
  const byMonth = new Map<string, FirmPeriod>();
  for (const candidate of candidates) {
    const { months } = candidate;
    const rivals = new Set(months.flatMap((month) => byMonth.get(month) ?? []));
    const isCovered = months.every((month) => byMonth.has(month));
    const crosses = [...rivals].some((one) => !one.months.every((month) => months.includes(month)));
    if (!isCovered && !crosses) for (const month of months) byMonth.set(month, candidate);
  }
  return [...new Set(byMonth.values())].sort((a, b) => (a.firstDay < b.firstDay ? -1 : 1));
}

/** The latest of the files of the same months, with its other segments. */
function latestBooks(files: ImportRow[]): FirmPeriod | undefined {
  // As when files replace each other: one without entries takes no place, nor does a segment that of a whole
  // file, nor what is still being checked.
  const rank = (file: ImportRow) =>
    (file.total_journal_entries > 0 ? 4 : 0) + (isWhole(file) ? 2 : 0) + (isChecked(file) ? 1 : 0);
  const [latest, ...others] = files.sort((a, b) => rank(b) - rank(a) || b.id - a.id);
  if (!latest) return;
  const segments: [ImportRow, ...ImportRow[]] = [latest];
  const parts = new Set([partOf(latest)]);
  for (const file of isWhole(latest) ? [] : others) {
    if (file.total_segments !== latest.total_segments || parts.has(partOf(file))) continue;
    parts.add(partOf(file));
    segments.push(file);
  }
  return periodFrom(segments.sort((a, b) => (a.segment_index ?? 0) - (b.segment_index ?? 0)));
}

const isWhole = ({ total_segments }: ImportRow) => (total_segments ?? 1) <= 1;

function periodFrom(imports: FirmPeriod['imports']): FirmPeriod {
  const months = monthsOf(imports[0]);
  const [first, last] = [months[0], months.at(-1)];
  return {
    months,
    firstDay: first ? `${first}-01` : '',
    lastDay: last ? new Date(Date.parse(`${monthAfter(last)}-01`) - 1).toISOString().slice(0, 10) : '',
    imports,
  };
}

function monthAfter(month: string, count = 1): string {
  const [year = 0, number = 0] = month.split('-').map(Number);
  return new Date(Date.UTC(year, number - 1 + count)).toISOString().slice(0, 7);
}
