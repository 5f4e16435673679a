/*
 * Adds up the stored operations of uploaded declarations, for one report over one or several of
 * them and for series that follow a company through its months. A report reads all operations of
 * its declarations into memory, puts them in a fixed order and hands the same list to one builder
 * after another. The series start from the declarations of one user, company and type in order of
 * time, and let the database do the sums. Nothing is written back and no state is kept between
 * calls.
 */
import type {
  DeclarationEvolution,
  DeclarationReport,
  EvolutionMonth,
  PartnerRotationMonth,
  Sums,
} from '../../../contract/declarationReports.ts';
import { operationName, partnerKindName } from '../../../contract/d394Form.ts';
import type { DeclarationImport, DeclarationOperation } from '../../../contract/declarations.ts';
import { getDatabase } from '../../config/database.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../utils/lists.ts';
import { slices } from '../books/slices.ts';
import { COUNTRY_NAMES } from '../registries/viesApi.ts';

/** What uploaded declarations add up to. Everything is worked out anew from their operations. */

export async function getReportData(importId: number) {
  const [row] = await readDeclarations([importId]);
  if (!row) throw new Error('Import D394 negăsit');
  return { import: row, ...(await reportOf([importId])) };
}

export async function getReportDataMulti(ids: readonly number[]) {
  if (ids.length === 0) throw new Error('Niciun import selectat');
  // Repeated ids are dropped first: the query gives a declaration once for each slice of ids it
  // appears in, so a repeat in another slice would be added up twice. Ids that are not found are
  // left out silently, and only if none is found does the call fail.
  const imports = await readDeclarations([...new Set(ids)]);
  if (imports.length === 0) throw new Error('Importuri negăsite');
  return { imports, ...(await reportOf(imports.map(({ id }) => id))) };
}

/** The user's declarations of a company, month by month; null when there is none. */
export async function getEvolutieData(series: Series): Promise<DeclarationEvolution | null> {
  const declarations = await declarationsOf(series);
  const [first] = declarations;
  // A series without a company code ends here too, since declarationsOf gives an empty list for
  // it.
  if (!first) return null;
  const months: EvolutionMonth[] = [];
  for (const declaration of declarations) months.push(await monthOf(declaration));
  return { cui: series.cui ?? '', companyName: first.company_name, months };
}

/** New, recurring and lost partners from one declaration to the next; null when there are fewer than two. */
export async function getParteneriNouRecurenti(series: Series): Promise<PartnerRotationMonth[] | null> {
  const declarations = await declarationsOf(series);
  if (declarations.length < 2) return null;
  const months: PartnerRotationMonth[] = [];
  // Nobody comes before the first declaration, so all its partners count as new and none as lost.
  let before = new Set<string>();
  for (const declaration of declarations) {
    const now = new Set(await partnersOf(declaration.id));
    // The other figures follow from this one. With A, B, C before and B, C, D, E now, two recur, 4
    // - 2 = 2 are new and 3 - 2 = 1 is lost.
    const recurenti = [...now].filter((cui) => before.has(cui)).length;
    months.push({
      label: periodLabel(declaration),
      total: now.size,
      noi: now.size - recurenti,
      recurenti,
      pierduti: before.size - recurenti,
    });
    // Only the declaration directly before is compared: a partner who skips one counts as lost
    // there and as new when he returns.
    before = now;
  }
  return months;
}

/** A D394 and a D390 have no partner in common, so each type is a series of its own. */
export interface Series {
  cui: string | null;
  userId: number;
  type: DeclarationImport['tip_declaratie'];
}

/** "03/2025". */
export function periodLabel({ luna, an }: Pick<DeclarationImport, 'luna' | 'an'>): string {
  // Without a month or a year the label falls back to the year alone, or to "-" if that is missing
  // too.
  return luna && an ? `${String(luna).padStart(2, '0')}/${an}` : String(an ?? '-');
}

async function readDeclarations(ids: number[]): Promise<DeclarationImport[]> {
  const rows: DeclarationImport[] = [];
  // Slices keep the number of bound parameters in one statement limited. The order by id holds
  // within a slice, not across them.
  for (const part of slicesOf(ids, 500)) {
    const found = await getDatabase().all<DeclarationImport>(
      `SELECT * FROM d394_imports WHERE id IN (${placeholders(part)}) ORDER BY id`,
      part,
    );
    rows.push(...found);
  }
  return rows;
}

/**
 * A declaration stored without a type counts as a D394, and so does a series asked for without
 * one; both sides need the same default to meet.
 */
async function declarationsOf({ cui, userId, type }: Series): Promise<DeclarationImport[]> {
  if (!cui) return [];
  return getDatabase().all<DeclarationImport>(
    `SELECT * FROM d394_imports WHERE user_id = ? AND cui = ? AND COALESCE(tip_declaratie, 'D394') = ?
     ORDER BY an, luna, id`,
    [userId, cui, type || 'D394'],
  );
}

async function monthOf(declaration: DeclarationImport): Promise<EvolutionMonth> {
  // Missing amounts count as 0 in the query, so no group's sum is null and the additions below
  // need no check.
  const groups = await getDatabase().all<Sums & { tip: string }>(
    `SELECT tip, SUM(COALESCE(baza, 0)) AS baza, SUM(COALESCE(tva, 0)) AS tva, COUNT(*) AS count
     FROM d394_operatiuni WHERE import_id = ? GROUP BY tip ORDER BY tip`,
    [declaration.id],
  );
  const sum = (key: keyof Sums) => groups.reduce((total, group) => total + group[key], 0);
  const { luna, an, errors_count, warnings_count } = declaration;
  return {
    luna,
    an,
    label: periodLabel(declaration),
    totalBaza: sum('baza'),
    totalTva: sum('tva'),
    parteneri: (await partnersOf(declaration.id)).length,
    operatiuni: sum('count'),
    tipGroups: Object.fromEntries(groups.map(({ tip, baza, tva }) => [tip || others, { baza, tva }])),
    errors: errors_count || 0,
    warnings: warnings_count || 0,
  };
}

/**
 * Codes are told apart exactly as they are written. The comparison with '' also drops operations
 * whose code is NULL, because in SQL it is not true for them.
 */
async function partnersOf(importId: number): Promise<string[]> {
  const rows = await getDatabase().all<{ cui: string }>(
    "SELECT DISTINCT cui_partener AS cui FROM d394_operatiuni WHERE import_id = ? AND cui_partener <> ''",
    [importId],
  );
  return rows.map(({ cui }) => cui);
}

type Operation = Pick<
  DeclarationOperation,
  'tip' | 'tip_partener' | 'cota' | 'cui_partener' | 'den_partener' | 'nr_fact' | 'baza' | 'tva'
>;

async function reportOf(ids: number[]): Promise<DeclarationReport> {
  const operations: Operation[] = [];
  for (const id of ids) {
    for await (const rows of slices<Operation>(id, {
      select: 'tip, tip_partener, cota, cui_partener, den_partener, nr_fact, baza, tva',
      from: 'd394_operatiuni',
    })) {
      // Added one by one, since spreading a very long list into push can exceed the number of
      // arguments a call may have.
      for (const row of rows) operations.push(row);
    }
  }
  // The first operation of a partner gives him his name, so their order must not be the file's.
  const keys = operations.map((row) => `${row.tip}\0${row.den_partener ?? ''}`);
  // Indexes are sorted rather than rows, so each key is built once. Equal keys keep the order in
  // which they were read, and the comparison goes by code units, independent of language.
  const order = operations
    .map((_row, index) => index)
    .sort((one, other) => compare(keys[one] ?? '', keys[other] ?? '') || one - other);
  const rows = order.flatMap((index) => operations[index] ?? []);
  // A large declaration takes a while: others get their turn between its parts.
  const part = async <T>(build: (rows: Operation[]) => T): Promise<T> => {
    // The builders are awaited in turn, so the event loop is free before each one; within a
    // builder nothing gives way.
    await turnOfEventLoop();
    return build(rows);
  };
  return {
    balantaTva: await part(buildBalantaTva),
    sintezaTipuri: await part(buildSintezaTipuri),
    distributieCote: await part(buildDistributieCote),
    topParteneri: await part(buildTopParteneri),
    concentrarePareto: await part(buildConcentrarePareto),
    analizaTipPartener: await part(buildAnalizaTipPartener),
    totals: await part(buildTotals),
  };
}

function buildBalantaTva(operations: Operation[]): DeclarationReport['balantaTva'] {
  const rows = groupsOf(operations, ({ tip }) => tip || others)
    .map(([tip, group]) => ({ tip, label: operationName(tip), ...sumsOf(group) }))
    .sort(byMagnitude);
  return { rows, totalBaza: total(rows, 'baza'), totalTva: total(rows, 'tva') };
}

function buildSintezaTipuri(operations: Operation[]): DeclarationReport['sintezaTipuri'] {
  // A missing rate is grouped with rate 0, and the group's first operation supplies the type and
  // rate shown.
  return groupsOf(operations, ({ tip, cota }) => `${tip} ${cota ?? 0}`)
    .map(([, group]) => ({
      tip: group[0]?.tip ?? '',
      cota: group[0]?.cota ?? 0,
      ...sumsOf(group),
      parteneri: countPartners(group),
    }))
    .sort((one, other) => romanian.compare(one.tip, other.tip) || other.baza - one.baza);
}

function buildDistributieCote(operations: Operation[]): DeclarationReport['distributieCote'] {
  // The whole is the signed sum, so corrections can push a share beyond 100: bases of 1200 and
  // -200 come to 1000, which gives 120 % and -20 %.
  const all = total(operations, 'baza');
  return groupsOf(operations, ({ cota }) => String(cota ?? 0))
    .map(([cota, group]) => {
      const sums = sumsOf(group);
      return { cota: Number(cota), ...sums, procent: shareOf(sums.baza, all) };
    })
    .sort((one, other) => other.baza - one.baza);
}

function buildTopParteneri(operations: Operation[]): DeclarationReport['topParteneri'] {
  // Operations without a code form a single group that is ranked like a partner. The name is that
  // of the group's first operation in the order set by reportOf.
  return groupsOf(operations, partnerOf)
    .map(([cui, group]) => ({
      cui,
      den: group[0]?.den_partener || cui,
      baza: total(group, 'baza'),
      tva: total(group, 'tva'),
      nrFact: total(group, 'nr_fact'),
    }))
    .sort(byMagnitude)
    .slice(0, 20);
}

/** How few partners make up 80 % of the volume. */
function buildConcentrarePareto(operations: Operation[]): DeclarationReport['concentrarePareto'] {
  // Absolute amounts are added here, unlike in the other tables: the shares then cannot be
  // negative, and the running share rises steadily to 100.
  const partners = groupsOf(operations, partnerOf)
    .map(([cui, group]) => ({
      cui,
      den: group[0]?.den_partener || cui,
      baza: group.reduce((sum, { baza }) => sum + Math.abs(baza ?? 0), 0),
    }))
    .sort(byMagnitude);
  const all = total(partners, 'baza');
  let running = 0;
  const rows = partners.map((partner) => {
    running += partner.baza;
    return { ...partner, pct: shareOf(partner.baza, all), cumulativePct: shareOf(running, all) };
  });
  // Counts the partners up to whom the running share stays within 80. Shares of 50, 25, 15 and 10
  // run to 50, 75, 90 and 100, which gives 2. If the first partner alone exceeds 80 the count
  // would be 0, so it is raised to 1, but never above the number of partners, which may be 0.
  const within = rows.filter(({ cumulativePct }) => cumulativePct <= 80).length;
  const pareto80Count = Math.min(rows.length, Math.max(1, within));
  return {
    totalParteneri: rows.length,
    pareto80Count,
    pareto80Pct: shareOf(pareto80Count, rows.length),
    rows: rows.slice(0, 30),
  };
}

function buildAnalizaTipPartener(operations: Operation[]): DeclarationReport['analizaTipPartener'] {
  return groupsOf(operations, ({ tip_partener }) => tip_partener || unknown)
    .map(([tipPartener, group]) => ({
      tipPartener,
      label: partnerTypeLabel(tipPartener),
      ...sumsOf(group),
      parteneri: countPartners(group),
    }))
    .sort(byMagnitude);
}

function buildTotals(operations: Operation[]): DeclarationReport['totals'] {
  // Types in neither list still count in the operations, partners and invoices, but not in the
  // collected or deducted sums.
  const collected = operations.filter(({ tip }) => ['L', 'V'].includes(tip));
  const deducted = operations.filter(({ tip }) => ['A', 'AI', 'C'].includes(tip));
  return {
    totalOps: operations.length,
    totalParteneri: countPartners(operations),
    totalFacturi: total(operations, 'nr_fact'),
    tvaColectat: total(collected, 'tva'),
    tvaDedus: total(deducted, 'tva'),
    bazaColectat: total(collected, 'baza'),
    bazaDedus: total(deducted, 'baza'),
  };
}

const others = 'Altele';
const unknown = 'Necunoscut';
const partnerOf = ({ cui_partener }: Operation) => cui_partener || unknown;

/** A D390 names the partner's country in place of the type. */
function partnerTypeLabel(type: string): string {
  const country = COUNTRY_NAMES[type];
  return partnerKindName(type) ?? (country ? `Partener din ${country} (${type})` : type);
}

/**
 * Groups in an order that does not depend on the file, for those that a later sort finds equal: an object has
 * its whole numbers first, rising, then the rest as they came.
 */
function groupsOf(operations: Operation[], keyOf: (operation: Operation) => string): [string, Operation[]][] {
  // Without a prototype, a key taken from the file such as "constructor" finds no inherited
  // property and starts a group like any other.
  const groups = Object.create(null) as Record<string, Operation[]>;
  for (const operation of operations) (groups[keyOf(operation)] ??= []).push(operation);
  return Object.entries(groups);
}

function sumsOf(group: Operation[]): Sums {
  return { baza: total(group, 'baza'), tva: total(group, 'tva'), count: group.length };
}

function total<Key extends string>(rows: readonly Partial<Record<Key, number | null>>[], key: Key): number {
  return rows.reduce((sum, row) => sum + (row[key] ?? 0), 0);
}

function countPartners(operations: Operation[]): number {
  // Operations without a code are not counted, although groupsOf with partnerOf gives them a
  // group; the two numbers can therefore differ by one.
  return new Set(operations.map(({ cui_partener }) => cui_partener).filter(Boolean)).size;
}

/**
 * A whole of 0, as with no operations or with amounts that cancel out, gives 0 instead of NaN or
 * Infinity.
 */
const shareOf = (part: number, whole: number) => (whole === 0 ? 0 : (part / whole) * 100);
/**
 * Largest first whatever the sign, so a big negative base ranks beside a big positive one.
 */
const byMagnitude = (one: { baza: number }, other: { baza: number }) =>
  Math.abs(other.baza) - Math.abs(one.baza);
const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);
const romanian = new Intl.Collator('ro');
