import { romanianDate } from '../../../contract/calendar.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import type {
  ApplicationCode,
  ApplicationFindings,
  FindingPeriod,
  FindingType,
  FindingTypeDetail,
} from '../../../contract/findingStatistics.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { isoFromDatabase } from '../../utils/clock.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { findRule } from '../corelatii/rules/index.ts';
import { findingTexts } from './findingTexts.ts';
import { startOfPeriod } from './periods.ts';

/*
 * What the checks find at all firms. The results themselves are far too many to count: the counts that every run
 * stores with them are added up. A firm is a company code, whoever uploads its files.
 */

/** The types found at the most firms. */
export async function findingTypes(period: FindingPeriod) {
  const imports = await allImports();
  const types = new Map<string, Tally>();
  const firms = new Set<string>();
  for await (const counts of countsSince(period)) {
    for (const count of counts) {
      const firm = imports.get(count.import_id)?.firm;
      tallyOf(types, count).add(count, firm);
      if (firm) firms.add(firm);
    }
  }
  const tipuri = [...types.values()].map(typeOf).sort(mostFirms).slice(0, 30);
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
  const imports = await allImports();
  const conditions = [code ? 'cod_regula = ?' : 'cod_regula IS NULL', ...(category ? ['categorie = ?'] : [])];
  const stored = await getDatabase().all<StoredCount>(
    `SELECT import_id, categorie, cod_regula, status, results, created_at FROM result_counts
     WHERE ${conditions.join(' AND ')} AND status IN ('eroare', 'avertisment')`,
    [code, category].filter(Boolean),
  );
  const counts = stored.filter(({ import_id }) => !software || imports.get(import_id)?.software === software);

  const whole = new Tally(counts[0] ?? { categorie: '', cod_regula: null });
  const months = new Map<string, Tally>();
  const firstMonth = monthsAgo(11);
  for (const count of counts) {
    const firm = imports.get(count.import_id)?.firm;
    whole.add(count, firm);
    const month = monthOf(count.created_at);
    if (month < firstMonth) continue;
    const tally = months.get(month) ?? new Tally(count);
    months.set(month, tally);
    tally.add(count, firm);
  }
  const categorie = counts[0]?.categorie ?? null;
  const firmOf = (importId: number) => imports.get(importId)?.firm;
  return {
    ...typeOf(whole),
    tip: code || category,
    categorie,
    cod: code || null,
    descriere: findRule(code, categorie)?.finds ?? null,
    max_pe_firma: Math.max(0, ...whole.firms.values()),
    ...(await findingTexts(code, counts, firmOf)),
    trend: [...months]
      .map(([luna, { firms, found }]) => ({ luna, firme: firms.size, aparitii: found }))
      .sort((a, b) => (a.luna < b.luna ? -1 : 1)),
  };
}

/** By the program that wrote the file: one that has far more of a code than others points at a false alarm. */
export async function findingsByApplication(period: FindingPeriod) {
  const imports = await allImports();
  const programs = new Map<string, { imports: Set<number>; tally: Tally }>();
  for await (const counts of countsSince(period, { anyStatus: true, ofAnyType: true })) {
    for (const count of counts) {
      const { software, firm } = imports.get(count.import_id) ?? {};
      if (!software) continue;
      const program = programs.get(software) ?? { imports: new Set(), tally: new Tally(count) };
      programs.set(software, program);
      program.imports.add(count.import_id);
      program.tally.add(count, firm);
    }
  }
  const aplicatii = [...programs].map(([software, { imports: files, tally }]): ApplicationFindings => {
    const { firme, aparitii: total, erori, avertismente } = typeOf(tally);
    const medie = average(total, files.size);
    return { software, importuri: files.size, firme, erori, avertismente, total, medie };
  });
  return { period, aplicatii: aplicatii.sort((a, b) => b.total - a.total) };
}

export async function codesOfApplication(software: string, period: FindingPeriod) {
  const imports = await allImports();
  const types = new Map<string, Tally>();
  const files = new Set<number>();
  for await (const counts of countsSince(period, { anyStatus: true })) {
    for (const count of counts) {
      const file = imports.get(count.import_id);
      if (file?.software !== software) continue;
      files.add(count.import_id);
      if (isFinding(count)) tallyOf(types, count).add(count, file.firm);
    }
  }
  const coduri = [...types.values()]
    .map(typeOf)
    .sort(mostFound)
    .slice(0, 40)
    .map(({ tip, categorie, aparitii, firme }): ApplicationCode => ({
      cod: tip,
      categorie,
      aparitii,
      firme,
      medie: average(aparitii, files.size),
    }));
  return { software, period, importuri: files.size, coduri };
}

export interface StoredCount {
  import_id: number;
  categorie: string;
  cod_regula: string | null;
  status: string;
  results: number;
  created_at: string;
}

const isFinding = ({ status }: Pick<StoredCount, 'status'>) =>
  status === 'eroare' || status === 'avertisment';

/** Adds up what was found of one type. */
class Tally {
  readonly categorie: string;
  readonly cod: string | null;
  /** How much of it each firm has; a file without a company code belongs to none. */
  readonly firms = new Map<string, number>();
  errors = 0;
  warnings = 0;

  constructor({ categorie, cod_regula }: Pick<StoredCount, 'categorie' | 'cod_regula'>) {
    this.categorie = categorie;
    this.cod = cod_regula;
  }

  get found(): number {
    return this.errors + this.warnings;
  }

  add({ status, results }: Pick<StoredCount, 'status' | 'results'>, firm: string | undefined): void {
    if (status === 'eroare') this.errors += results;
    else if (status === 'avertisment') this.warnings += results;
    // A firm whose files were only checked counts for a program, and for nothing that was found.
    if (firm) this.firms.set(firm, (this.firms.get(firm) ?? 0) + (isFinding({ status }) ? results : 0));
  }
}

function tallyOf(types: Map<string, Tally>, count: StoredCount): Tally {
  const key = `${count.categorie}\0${count.cod_regula ?? ''}`;
  const tally = types.get(key) ?? new Tally(count);
  types.set(key, tally);
  return tally;
}

function typeOf({ categorie, cod, firms, found, errors, warnings }: Tally): FindingType {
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

async function allImports(): Promise<Map<number, { firm: string; software: string | null }>> {
  const rows = await getDatabase().all<{ id: number; cui: string | null; software: string | null }>(
    'SELECT id, cui, software FROM imports',
  );
  return new Map(rows.map(({ id, cui, software }) => [id, { firm: cuiCanonic(cui), software }]));
}

/** The stored counts of a period, in slices, between which others have their turn. */
async function* countsSince(
  period: FindingPeriod,
  { anyStatus = false, ofAnyType = false } = {},
): AsyncGenerator<StoredCount[]> {
  const db = getDatabase();
  const since = period === 'all' ? null : startOfPeriod(period);
  const conditions = [
    ...(anyStatus ? [] : ["status IN ('eroare', 'avertisment')"]),
    ...(since ? ['created_at >= ?'] : []),
  ];
  const values: Value[] = since ? [since] : [];
  const ends = await db.get<{ first: number | null; last: number | null }>(
    `SELECT MIN(id) AS first, MAX(id) AS last FROM result_counts ${since ? 'WHERE created_at >= ?' : ''}`,
    values,
  );
  const last = ends?.last ?? 0;
  // Fewer rows to add up where the types do not matter.
  const columns = ofAnyType
    ? "import_id, '' AS categorie, NULL AS cod_regula, status, SUM(results) AS results"
    : 'import_id, categorie, cod_regula, status, results';
  for (let first = ends?.first ?? 1; first <= last; first += sliceLength) {
    yield await db.all<StoredCount>(
      `SELECT ${columns} FROM result_counts WHERE ${['id BETWEEN ? AND ?', ...conditions].join(' AND ')}
       ${ofAnyType ? 'GROUP BY import_id, status' : ''}`,
      [first, first + sliceLength - 1, ...values],
    );
    await turnOfEventLoop();
  }
}

const sliceLength = 20_000;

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
