/*
 * Finds the firms that a person represents and, built on that, the firms connected to a given one
 * through its representatives. getCompanyConnections() reads the representatives of a firm, leaves
 * out practitioners and those without a usable key, and calls getFirmePentruReprezentant() for
 * each remaining person in turn, with exact name and birth date. Both reach the people tables
 * through readPeople(), which hands the query builder a table and the name of its name column, so
 * no query here fixes either.
 */
import {
  isPractitioner,
  type OnrcConnectedPerson,
  type OnrcConnections,
  type OnrcRepFirmRow,
  type OnrcReprezentantLegal,
  type OnrcStates,
} from '../../../../contract/tradeRegister.ts';
import { literally } from '../../../base/textSearch.ts';
import type { Value } from '../../../config/database.ts';
import { personKey } from './batch.ts';
import { onlyCurrent } from './current.ts';
import { cuiDigits, dobDateOnly, normNameJs, normNameSql } from './folding.ts';
import { limitOf, read } from './reading.ts';
import { mostSorted, readPeople, withWordsOf } from './representatives.ts';
import { collapseRelocations } from './states.ts';

export interface RepresentativeFilter {
  /** The whole name, however it is spaced, and not a part of it. */
  exact?: boolean;
  data_nastere?: string;
  /** Written in too many ways to find anybody by. */
  localitate_nastere?: string;
  /** The county, or how it begins. */
  judet?: string;
}

/** The firms that a person represents today, a row for each capacity. */
export async function getFirmePentruReprezentant(
  nume: string,
  limit?: number | null,
  { exact = false, data_nastere, localitate_nastere, judet }: RepresentativeFilter = {},
): Promise<OnrcRepFirmRow[]> {
  const name = nume.trim();
  if (name.length < 3) return [];
  const wanted = limitOf(limit);
  // Enough to fill the list without the registrations that firms have left.
  const most = wanted * 2;
  const born = dobDateOnly(data_nastere);
  const rows = await readPeople<Found>((people) => {
    // Each condition travels with its own values, and both are flattened in the same order below,
    // so the placeholders stay matched however many conditions apply.
    const conditions: [condition: string, ...values: Value[]][] = [];
    // The index leads from the date to few people; their times of day and names are compared after.
    if (born) {
      // The prefix can use the index but also accepts longer texts that merely begin alike. The
      // second condition compares what stands before the first space, so "01.02.1970 00:00:00"
      // counts as "01.02.1970".
      conditions.push(
        ['r.data_nastere LIKE ?', `${literally(born)}%`],
        ["SUBSTRING_INDEX(r.data_nastere, ' ', 1) = ?", born],
      );
    }
    const words = born ? null : withWordsOf(name, people);
    if (words) conditions.push([words.sql, ...words.values]);
    // No word is long enough for the index of words; that of names knows how they begin.
    else if (!born) conditions.push([`r.${people.name} LIKE ?`, `${literally(name)}%`]);
    // Both sides are normalised, in SQL and in JavaScript; the two functions must agree, or an
    // exact search finds nobody.
    if (exact) conditions.push([`${normNameSql(`r.${people.name}`)} = ?`, normNameJs(name)]);
    else if (born || localitate_nastere) {
      // With a birth date or a birthplace the name must appear in one stretch. The birthplace
      // itself is not compared; it only makes this condition apply.
      conditions.push([`r.${people.name} LIKE ?`, `%${literally(name)}%`]);
    }
    if (judet?.trim()) conditions.push(['f.adr_judet LIKE ?', `${literally(judet.trim())}%`]);
    // Without a birth date a common name can match very many rows, so the select stops at
    // mostSorted before anything is sorted. A date has already narrowed the rows and needs no such
    // limit.
    return {
      sql: `SELECT f.id, f.cui, f.cod_inmatriculare, f.denumire, f.data_inmatriculare, f.adr_judet, f.adr_localitate,
         f.activa, r.${people.name} AS persoana_imputernicita, r.calitate, r.data_nastere, r.localitate_nastere,
         r.judet_nastere, r.tara_nastere
       FROM ${people.table} r JOIN onrc_firme f ON f.cod_inmatriculare = r.cod_inmatriculare
       WHERE ${conditions.map(([condition]) => condition).join(' AND ')} ${born ? '' : `LIMIT ${mostSorted}`}`,
      values: conditions.flatMap(([, ...values]) => values),
    };
  }, `ORDER BY activa DESC, denumire LIMIT ${most}`);
  // The column activa served only the ordering and is dropped here. The list is cut to the wanted
  // length after onlyCurrent(), since that may remove rows.
  const firms = await onlyCurrent(rows.map(({ activa: _first, ...row }) => row));
  return firms.slice(0, wanted);
}

/**
 * A row as the query gives it; the fields of OnrcStates are there only after onlyCurrent().
 */
type Found = Omit<OnrcRepFirmRow, keyof OnrcStates> & { activa: number };

/** The other firms of those who represent a firm. */
export async function getCompanyConnections(
  codInm: string,
  { limitPerPerson = 60 }: { limitPerPerson?: number } = {},
): Promise<OnrcConnections> {
  const [firm] = codInm
    ? await read<{ cui: string | null }>(
        'SELECT cui FROM onrc_firme WHERE cod_inmatriculare = ? ORDER BY id LIMIT 1',
        [codInm],
      )
    : [];
  // Serves to recognise the same firm under another registration number. If it is empty, only the
  // number itself tells the firm apart.
  const cui = cuiDigits(firm?.cui);
  const representatives = codInm ? await representativesOf(codInm) : [];

  const persoane: OnrcConnectedPerson[] = [];
  const others = new Set<string>();
  // Somebody with several capacities in the firm has several rows but is searched for once.
  const handled = new Set<string>();
  const skipped = { fara_dob: 0, lichidatori: 0 };
  for (const person of representatives) {
    if (isPractitioner(person.calitate)) {
      skipped.lichidatori += 1;
      continue;
    }
    const key = personKey(person);
    // Counted before the key is tested, and by row: a person without a birth date who has two
    // capacities adds 2.
    if (!dobDateOnly(person.data_nastere)) skipped.fara_dob += 1;
    if (!key || handled.has(key)) continue;
    handled.add(key);
    const name = person.persoana_imputernicita;
    // Five more than are shown, to make up for rows that the filter below takes out, such as those
    // of the firm itself.
    const found = await getFirmePentruReprezentant(name, limitPerPerson + 5, {
      exact: true,
      data_nastere: person.data_nastere ?? '',
    });
    const elsewhere = found.filter(
      (one) =>
        one.cod_inmatriculare !== codInm &&
        (!cui || cuiDigits(one.cui) !== cui) &&
        !isPractitioner(one.calitate),
    );
    // Who has two capacities in a firm is connected to one.
    const firms = collapseRelocations(elsewhere);
    if (firms.length === 0) continue;
    // Taken before the list is cut, so total_firme can exceed the firms shown. A firm that two
    // persons share counts once.
    for (const one of firms) others.add(one.cod_inmatriculare);
    persoane.push({
      nume: name,
      data_nastere: person.data_nastere || null,
      calitate: person.calitate || null,
      firme: firms.slice(0, limitPerPerson).map(connectedFirm),
    });
  }
  return {
    persoane: persoane.sort((a, b) => b.firme.length - a.firme.length),
    total_firme: others.size,
    total_persoane: persoane.length,
    skipped_fara_dob: skipped.fara_dob,
    skipped_lichidatori: skipped.lichidatori,
  };
}

function representativesOf(codInm: string) {
  // Grouping merges repeated rows, and MIN(id) keeps the people in the order in which the register
  // first lists them.
  return readPeople<Pick<OnrcReprezentantLegal, 'persoana_imputernicita' | 'data_nastere' | 'calitate'>>(
    ({ table, name }) => ({
      sql: `SELECT ${name} AS persoana_imputernicita, data_nastere, calitate FROM ${table}
      WHERE cod_inmatriculare = ? AND ${name} <> ''
      GROUP BY ${name}, data_nastere, localitate_nastere, calitate ORDER BY MIN(id) LIMIT 500`,
      values: [codInm],
    }),
  );
}

function connectedFirm(row: OnrcRepFirmRow): OnrcConnectedPerson['firme'][number] {
  const { cui, cod_inmatriculare, denumire, data_inmatriculare, is_active, is_negative } = row;
  return {
    cui,
    cod_inmatriculare,
    denumire,
    judet: row.adr_judet,
    localitate: row.adr_localitate,
    data_inmatriculare,
    stare: row.stare,
    is_active,
    is_negative,
  };
}
