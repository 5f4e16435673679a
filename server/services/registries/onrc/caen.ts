/*
 * Looks up activity codes in the register's nomenclature and finds the firms authorised for one.
 * The functions stand alone, share no state and query the database on each call. What ties them
 * together is that a code can exist in several versions of the nomenclature, and each lookup
 * settles by its row order which version wins. The list of firms ignores versions and goes by the
 * code alone.
 */
import type {
  OnrcCaenFirmRow,
  OnrcCaenNote,
  OnrcCaenRow,
  OnrcStates,
} from '../../../../contract/tradeRegister.ts';
import { literally } from '../../../base/textSearch.ts';
import { placeholders } from '../../../utils/lists.ts';
import { onlyCurrent } from './current.ts';
import { buildFulltextQuery } from './folding.ts';
import { limitOf, read } from './reading.ts';

/** Activity codes by number or name, each in its newest version. */
export async function searchCaen(search: { q?: string; limit?: number | null }): Promise<OnrcCaenRow[]> {
  const q = (search.q ?? '').trim();
  // A single character would fit far too much, so it finds nothing.
  if (q.length < 2) return [];
  const limit = limitOf(search.limit);
  const columns = 'TRIM(clasa) AS cod, denumire, versiune_caen, sectiunea, diviziunea, grupa';
  // Null when no word has three letters or more: "it" is then sought as a part of the name with
  // LIKE. Digits alone are tested first and match the beginning of a code, so "62" finds "6201".
  const query = buildFulltextQuery(q);
  const rows = /^\d+$/.test(q)
    ? await read<OnrcCaenRow>(
        `SELECT ${columns} FROM onrc_nomenclator_caen WHERE TRIM(clasa) LIKE ?
         ORDER BY versiune_caen DESC, clasa LIMIT ${limit}`,
        [`${q}%`],
      )
    : query
      ? await read<OnrcCaenRow>(
          `SELECT ${columns}, MATCH (denumire) AGAINST (? IN BOOLEAN MODE) AS score FROM onrc_nomenclator_caen
           WHERE MATCH (denumire) AGAINST (? IN BOOLEAN MODE) AND clasa <> ''
           ORDER BY versiune_caen DESC, score DESC, clasa LIMIT ${limit * 2}`,
          [query, query],
        )
      : await read<OnrcCaenRow>(
          `SELECT ${columns} FROM onrc_nomenclator_caen WHERE denumire LIKE ? AND clasa <> ''
           ORDER BY versiune_caen DESC, clasa LIMIT ${limit}`,
          [`%${literally(q)}%`],
        );
  // Rows come newest version first, so the first one seen of a code is the one to keep. The
  // full-text reading fetches twice the limit because older versions drop out here, hence the cut
  // afterwards.
  const newest = new Map<string, OnrcCaenRow>();
  for (const row of rows) if (!newest.has(row.cod)) newest.set(row.cod, row);
  return [...newest.values()].slice(0, limit);
}

/**
 * Firms authorised for an activity, active ones first. A common one has hundreds of thousands: two readings that
 * stop at the limit need not sort them.
 */
export async function getFirmePentruCaen(
  codCaen: string,
  wanted?: number | null,
): Promise<OnrcCaenFirmRow[]> {
  const limit = limitOf(wanted);
  // STRAIGHT_JOIN makes the database start from the authorisations of this code and look up their
  // firms, so that it can stop once the limit is reached.
  const firms = (active: 0 | 1, most: number) =>
    read<Omit<OnrcCaenFirmRow, keyof OnrcStates>>(
      `SELECT STRAIGHT_JOIN DISTINCT f.id, f.cui, f.cod_inmatriculare, f.denumire, f.adr_judet, f.adr_localitate
       FROM onrc_caen_autorizat c JOIN onrc_firme f ON f.cod_inmatriculare = c.cod_inmatriculare
       WHERE c.cod_caen = ? AND f.activa = ${active} LIMIT ${most}`,
      [codCaen.trim()],
    );
  const active = await firms(1, limit);
  // Inactive firms only fill what is left: with a limit of 100 and 70 active firms, at most 30
  // others are read.
  const others = active.length < limit ? await firms(0, limit - active.length) : [];
  // Registrations that a firm has left behind are dropped after the limit was applied, so the
  // result can be shorter than the limit.
  return onlyCurrent([...active, ...others]);
}

/** What an activity covers, also covers and leaves out. */
export async function getCaenNote(codCaen: string): Promise<OnrcCaenNote | null> {
  const cod = codCaen.trim();
  if (!/^\d{2,5}$/.test(cod)) return null;
  // Name and notes are read separately, each in its own newest version. These can differ, so the
  // answer gives a version for both.
  const [activity] = await read<
    Pick<OnrcCaenNote, 'denumire' | 'sectiunea' | 'diviziunea' | 'grupa'> & { versiune_caen: number }
  >(
    `SELECT denumire, versiune_caen, sectiunea, diviziunea, grupa FROM onrc_nomenclator_caen
     WHERE TRIM(clasa) = ? ORDER BY versiune_caen DESC LIMIT 1`,
    [cod],
  );
  const [note] = await read<
    Pick<OnrcCaenNote, 'include' | 'include_de_asemenea' | 'exclude'> & { versiune_caen: number }
  >(
    `SELECT versiune_caen, include, include_de_asemenea, exclude FROM onrc_caen_note
     WHERE clasa = ? ORDER BY versiune_caen DESC LIMIT 1`,
    [cod],
  );
  // One half is enough for an answer; the fields of the other are then null.
  if (!activity && !note) return null;
  return {
    cod,
    denumire: activity?.denumire ?? null,
    versiune_caen_denumire: activity?.versiune_caen ?? null,
    sectiunea: activity?.sectiunea ?? null,
    diviziunea: activity?.diviziunea ?? null,
    grupa: activity?.grupa ?? null,
    versiune_caen_note: note?.versiune_caen ?? null,
    include: note?.include ?? null,
    include_de_asemenea: note?.include_de_asemenea ?? null,
    exclude: note?.exclude ?? null,
  };
}

/** Names of activity codes as a version has them; those that it lacks, and all where none is asked for, as in the newest. */
export async function getCaenDenumiri(
  coduri: string[],
  version: number | null = null,
): Promise<Map<string, string>> {
  const codes = [...new Set(coduri.map((code) => code.trim()))].filter(Boolean);
  if (codes.length === 0) return new Map();
  // The order decides which name wins, as the Map below keeps the last row of a code. The
  // comparison gives 1 for the version asked for and puts it last: asking for 2 among 1, 2 and 3
  // gives the order 1, 3, 2. With null it is NULL for every row, so the version number alone
  // decides and the newest comes last.
  const rows = await read<{ cod: string; denumire: string }>(
    `SELECT TRIM(clasa) AS cod, denumire FROM onrc_nomenclator_caen WHERE TRIM(clasa) IN (${placeholders(codes)})
     ORDER BY versiune_caen = ?, versiune_caen`,
    [...codes, version],
  );
  // Codes that no version knows are absent from the map.
  return new Map(rows.map(({ cod, denumire }) => [cod, denumire]));
}
