import { romanianDate } from '../../../contract/calendar.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import type {
  ApplicationCode,
  ApplicationFindings,
  FindingPeriod,
  FindingType,
  FindingTypeDetail,
} from '../../../contract/findingStatistics.ts';
import { getDatabase } from '../../config/database.ts';
import type { StoredFindings } from '../../migrate/imports.ts';
import { isoFromDatabase } from '../../utils/clock.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { findRule } from '../corelatii/rules/index.ts';
import { findingTexts } from './findingTexts.ts';
import { startOfPeriod } from './periods.ts';

/*
 * What the checks find at all firms. The results themselves are far too many to count: what every run has gathered of
 * them for its import is added up. A firm is a company code, whoever uploads its files.
 */

/** The types found at the most firms. */
export async function findingTypes(period: FindingPeriod) {
  const types = await talliesOfTypes();
  const firms = new Set<string>();
  for await (const files of checkedFiles(period)) {
    for (const file of files) {
      types.add(file);
      if (file.firm && file.found.length > 0) firms.add(file.firm);
    }
  }
  const tipuri = types.found().sort(mostFirms).slice(0, 30);
  return { period, total_firme: firms.size, tipuri };
}

interface WantedType {
  /** None for results without a code, whose type is their category. */
  code: string;
  /** Any that has the code when it is not given. */
  category: string;
  /** Only in files of this program, if one is given. */
  software: string;
}

/** All that is stored of one type. */
export async function findingDetail({ code, category, software }: WantedType): Promise<FindingTypeDetail> {
  const counts = await countsOf({ code, category, software });
  const firms = new Map(counts.map(({ import_id, cui }) => [import_id, cuiCanonic(cui)]));

  const categorie = counts[0]?.categorie ?? null;
  const whole = new Tally();
  const months = new Map<string, Tally>();
  const firstMonth = monthsAgo(11);
  for (const { import_id, status, results, created_at } of counts) {
    const month = monthOf(created_at);
    for (const tally of month < firstMonth ? [whole] : [whole, tallyOf(months, month)]) {
      const firm = firms.get(import_id) ?? '';
      if (status === 'eroare') tally.add(results, 0, firm);
      else tally.add(0, results, firm);
    }
  }
  return {
    ...typeOf(whole, category, code || null),
    categorie,
    descriere: findRule(code, categorie)?.finds ?? null,
    max_pe_firma: [...whole.firms.values()].reduce((most, found) => Math.max(most, found), 0),
    ...(await findingTexts(code, counts, (importId) => firms.get(importId))),
    trend: [...months]
      .map(([luna, { firms: those, found }]) => ({ luna, firme: those.size, aparitii: found }))
      .sort((a, b) => (a.luna < b.luna ? -1 : 1)),
  };
}

/** In slices of imports, between which others have their turn. */
async function countsOf({ code, category, software }: WantedType): Promise<StoredCount[]> {
  const db = getDatabase();
  const type = code ? 'cod_regula = ?' : 'cod_regula IS NULL';
  const ends = await db.get<{ first: number | null; last: number | null }>(
    `SELECT MIN(import_id) AS first, MAX(import_id) AS last FROM result_counts WHERE ${type}`,
    code ? [code] : [],
  );
  const values = [code, category, software].filter(Boolean);
  const counts: StoredCount[] = [];
  for (let first = ends?.first ?? 1; first <= (ends?.last ?? 0); first += sliceLength) {
    const some = await db.all<StoredCount>(
      `SELECT counted.import_id, counted.categorie, counted.status, counted.results, counted.created_at, file.cui
       FROM result_counts counted JOIN imports file ON file.id = counted.import_id
       WHERE counted.${type}${category ? ' AND counted.categorie = ?' : ''}${software ? ' AND file.software = ?' : ''}
         AND counted.import_id BETWEEN ? AND ? AND counted.status IN ('eroare', 'avertisment')`,
      [...values, first, first + sliceLength - 1],
    );
    for (const count of some) counts.push(count);
    await turnOfEventLoop();
  }
  return counts;
}

export interface StoredCount {
  import_id: number;
  categorie: string;
  status: string;
  results: number;
  created_at: string;
  cui: string | null;
}

/** By the program that wrote the file: one that has far more of a code than others points at a false alarm. */
export async function findingsByApplication(period: FindingPeriod) {
  const programs = new Map<string, { files: number; tally: Tally }>();
  for await (const files of checkedFiles(period)) {
    for (const { firm, software, found } of files) {
      if (!software) continue;
      const program = programs.get(software) ?? { files: 0, tally: new Tally() };
      programs.set(software, program);
      program.files += 1;
      let [errors, warnings] = [0, 0];
      for (const counts of found) {
        for (let i = 0; i < counts.length; i += 3) {
          errors += counts[i + 1] ?? 0;
          warnings += counts[i + 2] ?? 0;
        }
      }
      program.tally.add(errors, warnings, firm);
    }
  }
  const aplicatii = [...programs].map(([software, { files, tally }]): ApplicationFindings => {
    const { found: total, firms, errors: erori, warnings: avertismente } = tally;
    const medie = average(total, files);
    return { software, importuri: files, firme: firms.size, erori, avertismente, total, medie };
  });
  return { period, aplicatii: aplicatii.sort((a, b) => b.total - a.total) };
}

export async function codesOfApplication(software: string, period: FindingPeriod) {
  const types = await talliesOfTypes();
  let importuri = 0;
  for await (const files of checkedFiles(period, software)) {
    importuri += files.length;
    for (const file of files) types.add(file);
  }
  const coduri = types
    .found()
    .sort(mostFound)
    .slice(0, 40)
    .map(({ tip, categorie, aparitii, firme }): ApplicationCode => ({
      cod: tip,
      categorie,
      aparitii,
      firme,
      medie: average(aparitii, importuri),
    }));
  return { software, period, importuri, coduri };
}

/** Adds up what was found of one type. */
class Tally {
  /** How much of it each firm has; a file without a company code belongs to none. */
  readonly firms = new Map<string, number>();
  errors = 0;
  warnings = 0;

  get found(): number {
    return this.errors + this.warnings;
  }

  add(errors: number, warnings: number, firm: string): void {
    this.errors += errors;
    this.warnings += warnings;
    if (firm) this.firms.set(firm, (this.firms.get(firm) ?? 0) + errors + warnings);
  }
}

/** A tally for each type that was ever found. */
async function talliesOfTypes() {
  const types = await getDatabase().all<{ id: number; categorie: string; cod_regula: string | null }>(
    'SELECT id, categorie, cod_regula FROM finding_types',
  );
  const named = new Map<string, Tally>();
  const tallies: (Tally | undefined)[] = [];
  for (const { id, categorie, cod_regula } of types)
    tallies[id] = tallyOf(named, `${cod_regula ?? ''} ${categorie}`);
  return {
    add({ found, firm }: CheckedFile): void {
      for (const counts of found) {
        for (let i = 0; i < counts.length; i += 3) {
          tallies[counts[i] ?? 0]?.add(counts[i + 1] ?? 0, counts[i + 2] ?? 0, firm);
        }
      }
    },
    found: () =>
      [...named].flatMap(([type, tally]) => {
        const end = type.indexOf(' ');
        return tally.found > 0 ? [typeOf(tally, type.slice(end + 1), type.slice(0, end) || null)] : [];
      }),
  };
}

function tallyOf(tallies: Map<string, Tally>, key: string): Tally {
  let tally = tallies.get(key);
  if (!tally) tallies.set(key, (tally = new Tally()));
  return tally;
}

function typeOf(tally: Tally, categorie: string, cod: string | null): FindingType {
  const { firms, found, errors, warnings } = tally;
  const tip = cod ?? categorie;
  return { tip, categorie, cod, firme: firms.size, aparitii: found, erori: errors, avertismente: warnings };
}

const mostFirms = (a: FindingType, b: FindingType) => b.firme - a.firme || mostFound(a, b);

const mostFound = (a: FindingType, b: FindingType) =>
  b.aparitii - a.aparitii || (nameOf(a) < nameOf(b) ? -1 : 1);

const nameOf = ({ tip, categorie }: FindingType) => `${tip} ${categorie}`;

/** With one decimal, halves upwards. */
function average(total: number, count: number): number {
  return count > 0 ? Math.round((total * 10) / count) / 10 : 0;
}

interface CheckedFile {
  firm: string;
  software: string | null;
  /** In each: type, errors and warnings, type, errors and warnings, and so on. */
  found: number[][];
}

/** The imports checked in a period, with what was found then, in slices between which others have their turn. */
async function* checkedFiles(period: FindingPeriod, software = ''): AsyncGenerator<CheckedFile[]> {
  const since = period === 'all' ? '' : startOfPeriod(period);
  let last = 0;
  for (;;) {
    const rows = await getDatabase().all<StoredFile>(
      `SELECT checked.id, checked.found, file.cui, file.software
       FROM import_findings checked JOIN imports file ON file.id = checked.import_id
       WHERE checked.id > ? AND checked.latest >= ?${software ? ' AND file.software = ?' : ''}
       ORDER BY checked.id LIMIT ${sliceLength}`,
      [last, since || '1000-01-01 00:00:00', ...(software ? [software] : [])],
    );
    yield rows.map(({ cui, found, ...file }) => ({
      firm: cuiCanonic(cui),
      software: file.software,
      found: (JSON.parse(found) as StoredFindings).flatMap(([time, counts]) =>
        time >= since && counts.length > 0 ? [counts] : [],
      ),
    }));
    if (rows.length < sliceLength) return;
    last = rows.at(-1)?.id ?? 0;
    await turnOfEventLoop();
  }
}

interface StoredFile {
  id: number;
  found: string;
  cui: string | null;
  software: string | null;
}

const sliceLength = 1000;

function monthsAgo(count: number): string {
  const [year = 0, month = 0] = romanianDate().split('-').map(Number);
  return new Date(Date.UTC(year, month - 1 - count, 1)).toISOString().slice(0, 7);
}

/** The Romanian month of a stored time. Its hour decides, and there are few of them. */
function monthOf(stored: string): string {
  const hour = stored.slice(0, 13);
  let month = monthsOfHours.get(hour);
  if (!month) {
    month = romanianDate(new Date(isoFromDatabase(stored))).slice(0, 7);
    if (monthsOfHours.size > 10_000) monthsOfHours.clear();
    monthsOfHours.set(hour, month);
  }
  return month;
}

const monthsOfHours = new Map<string, string>();
