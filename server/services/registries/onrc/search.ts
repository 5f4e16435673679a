import type { OnrcSearchRow, OnrcSearchType, OnrcStates } from '../../../../contract/tradeRegister.ts';
import { literally } from '../../../base/textSearch.ts';
import { currentOf, onlyCurrent } from './current.ts';
import {
  buildFulltextQuery,
  cuiDigits,
  nameForms,
  normNameJs,
  normNameSql,
  phraseOf,
  withoutPrefix,
  withoutZeros,
} from './folding.ts';
import { placeholders } from '../../../utils/lists.ts';
import { limitOf, read } from './reading.ts';
import { mostSorted, readPeople, withWordsOf } from './representatives.ts';
import { attachPrimaryStates, collapseRelocations, sortableDate } from './states.ts';

export interface OnrcSearch {
  q?: string;
  type?: OnrcSearchType;
  limit?: number | null;
  /** Of a search by representative: the county, or how it begins. */
  judet?: string;
}

type Found = Omit<OnrcSearchRow, keyof OnrcStates>;

const columns = `f.id, f.cui, f.cod_inmatriculare, f.denumire, f.data_inmatriculare, f.adr_judet, f.adr_localitate,
  f.activa AS is_active_flag`;

/** Each firm once, as its current registration. */
export async function searchFirme(search: OnrcSearch): Promise<OnrcSearchRow[]> {
  const q = (search.q ?? '').trim();
  if (q.length < 2) return [];
  const limit = limitOf(search.limit);
  // Enough to fill the list after firms that moved have become one.
  const most = limit * 2;
  const firms =
    search.type === 'reprezentant'
      ? await onlyCurrent(await byRepresentative(q, search.judet?.trim(), most))
      : await asTheyGoOn(await (asksForCode(search) ? byCode : byName)(q, most));
  return collapseRelocations(firms).slice(0, limit);
}

export function asksForCode({ q = '', type = 'auto' }: OnrcSearch): boolean {
  return type === 'cui' || (type === 'auto' && /^(RO)?[\d\s]+$/i.test(q.trim()));
}

/** A firm that had this name or seat before it moved to another county is shown with those of today. */
async function asTheyGoOn(found: Found[]): Promise<OnrcSearchRow[]> {
  const current = await currentOf(found);
  const firms = found.map((row): Found => {
    const firm = current(row);
    if (!firm || firm.cod_inmatriculare === row.cod_inmatriculare) return row;
    const { id, cod_inmatriculare, denumire, data_inmatriculare, adr_judet, adr_localitate } = firm;
    return {
      ...row,
      id,
      cod_inmatriculare,
      denumire,
      data_inmatriculare,
      adr_judet,
      adr_localitate,
      is_active_flag: Number(firm.is_active),
      ...(normNameJs(denumire) !== normNameJs(row.denumire) && { fosta_denumire: row.denumire }),
    };
  });
  return attachPrimaryStates(firms);
}

async function byCode(q: string, limit: number): Promise<Found[]> {
  const cui = cuiDigits(q);
  if (!cui) return [];
  const found = await read<Found>(
    `SELECT ${columns} FROM onrc_firme f WHERE f.cui IN (?, ?)`,
    withoutZeros(cui),
  );
  const dateOf = (row: Found) => sortableDate(row.data_inmatriculare);
  return found
    .sort((a, b) => b.is_active_flag - a.is_active_flag || dateOf(b).localeCompare(dateOf(a)))
    .slice(0, limit);
}

/**
 * The firm of exactly this name stands first, with its legal form or without. Then come names that hold the whole phrase
 * as typed, with the short words that the index leaves out.
 */
async function byName(q: string, limit: number): Promise<Found[]> {
  const query = buildFulltextQuery(q);
  if (!query) return byBeginning(q, limit);
  const names = nameForms(q);
  const exact = await read<Found>(
    `SELECT ${columns} FROM onrc_firme f WHERE f.denumire IN (${placeholders(names)})
     ORDER BY is_active_flag DESC, f.denumire LIMIT ${limit}`,
    names,
  );
  const others = await byWords(q, query, limit);
  const named = new Set(exact.map(({ id }) => id));
  return [...exact, ...others.filter(({ id }) => !named.has(id))].slice(0, limit);
}

/**
 * The list begins with active firms whose name holds the whole phrase. Of a common word there are hundreds of thousands:
 * where the first of them fill the list, the others are neither read nor sorted.
 */
async function byWords(q: string, query: string, limit: number): Promise<Found[]> {
  const phrase = `%${literally(phraseOf(q))}%`;
  const holdsPhrase = `${normNameSql('f.denumire')} LIKE ?`;
  const holdsWords = 'MATCH (f.denumire) AGAINST (? IN BOOLEAN MODE)';
  const first = await read<Found>(
    `SELECT * FROM (
       SELECT ${columns}, 1 AS exact_boost, ${holdsWords} AS score
       FROM onrc_firme f WHERE ${holdsWords} AND f.activa AND ${holdsPhrase} LIMIT 5000) first
     ORDER BY score DESC, denumire LIMIT ${limit}`,
    [query, query, phrase],
  );
  if (first.length === limit) return first;
  return read(
    `SELECT ${columns}, ${holdsPhrase} AS exact_boost, ${holdsWords} AS score
     FROM onrc_firme f WHERE ${holdsWords}
     ORDER BY exact_boost DESC, is_active_flag DESC, score DESC, f.denumire LIMIT ${limit}`,
    [phrase, query, query],
  );
}

/** Short names, which no full-text index holds: "AB SRL" is also "A.B. S.R.L.". */
async function byBeginning(q: string, limit: number): Promise<Found[]> {
  const phrase = phraseOf(q);
  const [first = '', second = ''] = phrase;
  // The index of names leads to these few, whose punctuation is then left out of account.
  const beginnings = second === '' ? [] : ['', '.', ' ', '-', '. '].map((gap) => first + gap + second);
  const starting = (texts: string[]) => texts.map((text) => `${literally(text)}%`);
  return read(
    `SELECT ${columns} FROM onrc_firme f WHERE f.denumire LIKE ?
       OR (${['FALSE', ...beginnings.map(() => 'f.denumire LIKE ?')].join(' OR ')})
         AND ${normNameSql('f.denumire')} LIKE ?
     ORDER BY is_active_flag DESC, f.denumire LIMIT ${limit}`,
    starting([withoutPrefix(q), ...beginnings, phrase]),
  );
}

async function byRepresentative(q: string, judet: string | undefined, limit: number): Promise<Found[]> {
  return readPeople((people) => {
    const { table, name } = people;
    const { sql, values } = withWordsOf(q, people) ?? {
      sql: `r.${name} LIKE ?`,
      values: [`${literally(q)}%`],
    };
    return {
      sql: `SELECT DISTINCT ${columns}, r.${name} AS persoana_imputernicita, r.calitate, r.data_nastere,
          r.localitate_nastere
        FROM ${table} r JOIN onrc_firme f ON f.cod_inmatriculare = r.cod_inmatriculare
        WHERE ${sql} ${judet ? 'AND f.adr_judet LIKE ?' : ''} LIMIT ${mostSorted}`,
      values: judet ? [...values, `${literally(judet)}%`] : values,
    };
  }, `ORDER BY is_active_flag DESC, denumire LIMIT ${limit}`);
}
