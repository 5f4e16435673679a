/*
 * Adds up the operations of uploaded declarations into a report, a month-by-month series or a
 * count of partners gained and lost. Operations are read in slices and fed to Groups, which keep
 * running sums and one sample operation under each key, so the rows themselves need not stay in
 * memory. The build functions turn finished groups into report rows and run only after the last
 * slice. Ties between groups are broken by what their operations hold, not by the order in which
 * they were read.
 */
import type {
  DeclarationEvolution,
  DeclarationReport,
  EvolutionMonth,
  PartnerRotationMonth,
  Sums,
} from '../../../../contract/declarationReports.ts';
import { operationName, partnerKindName } from '../../../../contract/d394Form.ts';
import type { DeclarationImport, DeclarationOperation } from '../../../../contract/declarations.ts';
import { getDatabase } from '../../../config/database.ts';
import { placeholders } from '../../../utils/lists.ts';
import { compareTexts, inTurns, slicesInTurns } from '../../../utils/longLists.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { compareOperations, madeOfDeclarations } from '../../books/views/declaredRows.ts';
import { slices } from '../../books/slices.ts';
import { COUNTRY_NAMES } from '../../registries/viesApi.ts';
import { declarationColumns } from './uploadedDeclarations.ts';

/** What uploaded declarations add up to. Everything is worked out anew from their operations. */

export async function getReportData(importId: number) {
  const [row] = await readDeclarations([importId]);
  if (!row) throw new Error('Import D394 negăsit');
  return { import: row, ...(await reportOf([importId])) };
}

export async function getReportDataMulti(ids: readonly number[]) {
  if (ids.length === 0) throw new Error('Niciun import selectat');
  madeOfDeclarations(ids);
  // A repeated id could fall into two slices and bring its row twice, and its operations would
  // then be counted twice.
  const imports = await readDeclarations([...new Set(ids)]);
  if (imports.length === 0) throw new Error('Importuri negăsite');
  // The report covers the declarations that were found, not those asked for: with ids 5, 5 and 9,
  // where 9 does not exist, it is the report of 5 alone.
  return { imports, ...(await reportOf(imports.map(({ id }) => id))) };
}

/** The user's declarations of a company, month by month; null when there is none. */
export async function getEvolutieData(series: Series): Promise<DeclarationEvolution | null> {
  const declarations = await declarationsOf(series);
  const [first] = declarations;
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
  let before = new Set<string>();
  for (const declaration of declarations) {
    const now = await partnersOf(declaration.id);
    // Each declaration is compared with the one just before it. If that had partners A, B and C
    // and this one has B, C and D, two recur, one is new and one is lost. The first meets an empty
    // set, so all its partners are new; one who returns after a gap is new again.
    const recurenti = [...now].filter((cui) => before.has(cui)).length;
    months.push({
      label: periodLabel(declaration),
      total: now.size,
      noi: now.size - recurenti,
      recurenti,
      pierduti: before.size - recurenti,
    });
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
  return luna && an ? `${String(luna).padStart(2, '0')}/${an}` : String(an ?? '-');
}

async function readDeclarations(ids: number[]): Promise<DeclarationImport[]> {
  const rows: DeclarationImport[] = [];
  for await (const part of slicesInTurns(ids)) {
    // The order by id holds within one slice only; the rows of a later slice simply follow.
    const found = await getDatabase().all<DeclarationImport>(
      `SELECT ${declarationColumns} FROM d394_imports WHERE id IN (${placeholders(part)}) ORDER BY id`,
      part,
    );
    rows.push(...found);
  }
  return rows;
}

async function declarationsOf({ cui, userId, type }: Series): Promise<DeclarationImport[]> {
  if (!cui) return [];
  // A row without a type counts as a D394, and so does a request without one, so both sides of the
  // comparison use the same default.
  return getDatabase().all<DeclarationImport>(
    `SELECT * FROM d394_imports WHERE user_id = ? AND cui = ? AND COALESCE(tip_declaratie, 'D394') = ?
     ORDER BY an, luna, id`,
    [userId, cui, type || 'D394'],
  );
}

async function monthOf(declaration: DeclarationImport): Promise<EvolutionMonth> {
  const types = new Groups();
  const partners = new Set<string>();
  for await (const rows of operationsOf([declaration.id])) {
    for (const row of rows) {
      types.add(row.tip, row);
      if (row.cui_partener) partners.add(row.cui_partener);
    }
    // The check comes after each slice, so a report that grows too large is refused before the
    // rest is read.
    refuseTooMany(types);
  }
  const groups = types.inOrder().sort((one, other) => compareTexts(one.key, other.key));
  const { luna, an, errors_count, warnings_count } = declaration;
  return {
    luna,
    an,
    label: periodLabel(declaration),
    totalBaza: total(groups, 'baza'),
    totalTva: total(groups, 'tva'),
    parteneri: partners.size,
    operatiuni: total(groups, 'count'),
    tipGroups: Object.fromEntries(groups.map(({ key, baza, tva }) => [key || others, { baza, tva }])),
    errors: errors_count || 0,
    warnings: warnings_count || 0,
  };
}

async function partnersOf(importId: number): Promise<Set<string>> {
  const partners = new Set<string>();
  for await (const rows of operationsOf([importId])) {
    for (const { cui_partener } of rows) if (cui_partener) partners.add(cui_partener);
  }
  return partners;
}

type Operation = Pick<
  DeclarationOperation,
  'tip' | 'tip_partener' | 'cota' | 'cui_partener' | 'den_partener' | 'nr_fact' | 'baza' | 'tva'
>;

/** A large declaration takes a while: others get their turn between its slices. */
async function* operationsOf(ids: number[]): AsyncGenerator<Operation[]> {
  madeOfDeclarations(ids);
  for (const id of ids) {
    yield* slices<Operation>(id, {
      select: 'tip, tip_partener, cota, cui_partener, den_partener, nr_fact, baza, tva',
      from: 'd394_operatiuni',
      length: 5000,
    });
  }
}

async function reportOf(ids: number[]): Promise<DeclarationReport> {
  // Each grouping needs an instance of its own, hence the map; all five are filled in a single
  // pass over the operations.
  const [types, ratesOfTypes, rates, partners, kinds] = [1, 2, 3, 4, 5].map(() => new Groups()) as [
    Groups,
    Groups,
    Groups,
    Groups,
    Groups,
  ];
  for await (const rows of operationsOf(ids)) {
    for (const row of rows) {
      // The partner's group comes first because the groupings below store it as a member to count
      // partners. Operations without a code gather under unknown: their sums count, but named
      // stays undefined, so they add no partner there.
      const partner = partners.add(row.cui_partener || unknown, row);
      const named = row.cui_partener ? partner : undefined;
      types.add(row.tip || others, row);
      ratesOfTypes.add(`${row.tip} ${row.cota ?? 0}`, row, named);
      rates.add(String(row.cota ?? 0), row);
      kinds.add(row.tip_partener || unknown, row, named);
    }
    // Types and rates need no check of their own: each type and each rate appears in at least one
    // key of ratesOfTypes, so neither can outnumber it. Partners are not limited.
    refuseTooMany(ratesOfTypes, kinds);
  }
  return {
    balantaTva: buildBalantaTva(types.inOrder()),
    sintezaTipuri: buildSintezaTipuri(ratesOfTypes.inOrder()),
    distributieCote: buildDistributieCote(rates.inOrder()),
    topParteneri: (await partners.largest(20, 'baza')).map(({ key, first, baza, tva, nrFact }) => ({
      cui: key,
      den: first.den_partener || key,
      baza,
      tva,
      nrFact,
    })),
    concentrarePareto: await buildConcentrarePareto(partners),
    analizaTipPartener: buildAnalizaTipPartener(kinds.inOrder()),
    totals: buildTotals(types.inOrder(), partners),
  };
}

function buildBalantaTva(types: Group[]): DeclarationReport['balantaTva'] {
  const rows = types
    .map((group) => ({ tip: group.key, label: operationName(group.key), ...sumsOf(group) }))
    .sort(byMagnitude);
  return { rows, totalBaza: total(rows, 'baza'), totalTva: total(rows, 'tva') };
}

function buildSintezaTipuri(ratesOfTypes: Group[]): DeclarationReport['sintezaTipuri'] {
  // Type and rate are taken from the group's first operation, since all operations of a group
  // share them and the joined key would have to be split again.
  return ratesOfTypes
    .map((group) => ({
      tip: group.first.tip,
      cota: group.first.cota ?? 0,
      ...sumsOf(group),
      parteneri: group.partners.size,
    }))
    .sort((one, other) => romanian.compare(one.tip, other.tip) || other.baza - one.baza);
}

function buildDistributieCote(rates: Group[]): DeclarationReport['distributieCote'] {
  // The whole is the net base, so with bases of 100 and -20 the shares are 125 and -25 and still
  // add up to 100.
  const all = total(rates, 'baza');
  return rates
    .map((group) => ({ cota: Number(group.key), ...sumsOf(group), procent: shareOf(group.baza, all) }))
    .sort((one, other) => other.baza - one.baza);
}

/** How few partners make up 80 % of the volume. */
async function buildConcentrarePareto(partners: Groups): Promise<DeclarationReport['concentrarePareto']> {
  const volumes = partners.volumes();
  const all = volumes.reduce((sum, volume) => sum + volume, 0);
  let running = 0;
  // Volumes come largest first and are never negative, so the running share does not fall and the
  // filter takes a leading run. Volumes of 50, 30, 15 and 5 run to 50, 80, 95 and 100 per cent,
  // which makes two partners.
  const within = volumes.filter((volume) => shareOf((running += volume), all) <= 80).length;
  // A first partner above 80 % would give zero, so at least one is counted, unless there are no
  // partners at all.
  const pareto80Count = Math.min(volumes.length, Math.max(1, within));
  running = 0;
  return {
    totalParteneri: volumes.length,
    pareto80Count,
    pareto80Pct: shareOf(pareto80Count, volumes.length),
    rows: (await partners.largest(30, 'volume')).map(({ key, first, volume }) => ({
      cui: key,
      den: first.den_partener || key,
      baza: volume,
      pct: shareOf(volume, all),
      cumulativePct: shareOf((running += volume), all),
    })),
  };
}

function buildAnalizaTipPartener(kinds: Group[]): DeclarationReport['analizaTipPartener'] {
  return kinds
    .map((group) => ({
      tipPartener: group.key,
      label: partnerTypeLabel(group.key),
      ...sumsOf(group),
      parteneri: group.partners.size,
    }))
    .sort(byMagnitude);
}

function buildTotals(types: Group[], partners: Groups): DeclarationReport['totals'] {
  // Types outside these two lists count among the operations and invoices but on neither side of
  // the VAT.
  const collected = types.filter(({ key }) => ['L', 'V'].includes(key));
  const deducted = types.filter(({ key }) => ['A', 'AI', 'C'].includes(key));
  return {
    totalOps: total(types, 'count'),
    totalParteneri: partners.named,
    totalFacturi: total(types, 'nrFact'),
    tvaColectat: total(collected, 'tva'),
    tvaDedus: total(deducted, 'tva'),
    bazaColectat: total(collected, 'baza'),
    bazaDedus: total(deducted, 'baza'),
  };
}

const others = 'Altele';
/**
 * Groups.named looks for this very key, so whatever has no partner code must be added under it.
 */
const unknown = 'Necunoscut';

/** A D390 names the partner's country in place of the type. */
function partnerTypeLabel(type: string): string {
  const country = COUNTRY_NAMES[type];
  return partnerKindName(type) ?? (country ? `Partener din ${country} (${type})` : type);
}

interface Group extends Sums {
  key: string;
  /** By type and name, so that it does not depend on the file: its first operation gives a partner his name. */
  first: Operation;
  nrFact: number;
  /** Its amounts without their signs. */
  volume: number;
  partners: Set<Group>;
}

/** Operations under what they have in common, added up while they are read. */
class Groups {
  private readonly groups = new Map<string, Group>();

  add(key: string, row: Operation, partner?: Group): Group {
    let group = this.groups.get(key);
    if (!group) {
      group = { key, first: row, baza: 0, tva: 0, count: 0, nrFact: 0, volume: 0, partners: nobody };
      this.groups.set(key, group);
    }
    if (compareOperations(row, group.first) < 0) group.first = row;
    group.baza += row.baza ?? 0;
    group.tva += row.tva ?? 0;
    group.nrFact += row.nr_fact ?? 0;
    // Bases of 100 and -40 give a baza of 60 but a volume of 140.
    group.volume += Math.abs(row.baza ?? 0);
    group.count += 1;
    if (partner) {
      // nobody is shared by all groups without partners, so it must be replaced before the first
      // add; otherwise every such group would count the same partners.
      if (group.partners === nobody) group.partners = new Set();
      group.partners.add(partner);
    }
    return group;
  }

  get size(): number {
    return this.groups.size;
  }

  /** How many there are but for those without a code. */
  get named(): number {
    return this.groups.size - (this.groups.has(unknown) ? 1 : 0);
  }

  /** The largest first. */
  volumes(): Float64Array {
    // A Float64Array sorts by number, where a plain array would sort its values as text.
    return Float64Array.from(this.groups.values(), ({ volume }) => volume)
      .sort()
      .reverse();
  }

  inOrder(): Group[] {
    return [...this.groups.values()].sort(compareGroups);
  }

  /** The first of them by size, without sorting them all. */
  async largest(count: number, size: 'baza' | 'volume'): Promise<Group[]> {
    const found: Group[] = [];
    const compare = (one: Group, other: Group) =>
      Math.abs(other[size]) - Math.abs(one[size]) || compareGroups(one, other);
    await inTurns(this.groups.values(), (group) => {
      // last exists only once the list is full; from then on a group that ranks behind it is
      // skipped. Any other is put in and the list sorted again, and splice cuts off what exceeds
      // count.
      const last = found[count - 1];
      if (last && compare(last, group) < 0) return;
      found.push(group);
      found.sort(compare).splice(count);
    });
    return found;
  }
}

/** The form knows some ten types and rates, and the Union has 27 states: a report has a row for each. */
function refuseTooMany(...some: Groups[]): void {
  if (some.every(({ size }) => size <= 1000)) return;
  throw new Refusal(
    413,
    'Raportul ar avea mai mult de 1.000 de tipuri de operațiuni, de parteneri sau cote de TVA.',
  );
}

const nobody = new Set<Group>();

/** For those that a later sort finds equal: whole numbers first, rising, then the rest by its first operation. */
function compareGroups(one: Group, other: Group): number {
  // Keys such as "9" and "19" compare as numbers, while "019" or "A" become Infinity and follow
  // them. Two of those count as equal and go to compareOperations, since subtracting them would
  // give NaN.
  const [a, b] = [one, other].map(({ key }) => (/^(0|[1-9]\d{0,9})$/.test(key) ? Number(key) : Infinity)) as [
    number,
    number,
  ];
  return a === b ? compareOperations(one.first, other.first) : a - b;
}

const sumsOf = ({ baza, tva, count }: Group): Sums => ({ baza, tva, count });

function total<Key extends string>(rows: readonly Record<Key, number>[], key: Key): number {
  return rows.reduce((sum, row) => sum + row[key], 0);
}

/**
 * A whole of zero gives 0 and not NaN or Infinity.
 */
const shareOf = (part: number, whole: number) => (whole === 0 ? 0 : (part / whole) * 100);
const byMagnitude = (one: { baza: number }, other: { baza: number }) =>
  Math.abs(other.baza) - Math.abs(one.baza);
const romanian = new Intl.Collator('ro');
