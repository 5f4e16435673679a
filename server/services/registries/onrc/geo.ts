/*
 * Answers three questions on active firms: how many there are per county, how many per locality of
 * one county, and which ones match a county, an address and a name. The first two share geoCache
 * and take their counts from whatever localities() names, either the table of ready counts or a
 * count made on the spot. The third is not cached: it reads one page of firms, then
 * withActivities() adds activities and representatives with two more queries for the page as a
 * whole.
 */
import type {
  OnrcFirmaRow,
  OnrcGeoFirma,
  OnrcGeoFirme,
  OnrcGeoJudet,
} from '../../../../contract/tradeRegister.ts';
import { literally } from '../../../base/textSearch.ts';
import { keptAnswers } from '../../../utils/keptAnswers.ts';
import { placeholders } from '../../../utils/lists.ts';
import { addressConditions, type AdresaFilter } from './address.ts';
import { buildFulltextQuery, normNameSql, phraseOf } from './folding.ts';
import { grouped, limitOf, read } from './reading.ts';
import { caenNameSql, streetParts } from './sheet.ts';

type Judete = { judet: string; total: number }[];

/**
 * Holds both kinds of answer, hence the union type and the casts where an answer is taken out. The
 * key 'judete' cannot meet that of a county, which begins with 'judet:'. Answers are set to last
 * twelve hours, so counts that change sooner need clearGeoCache().
 */
const geoCache = keptAnswers<Judete | OnrcGeoJudet>({ minutes: 12 * 60, most: 500 });

export const clearGeoCache = () => geoCache.clear();

/** Active firms by county, the capital first. */
export async function getGeoJudete(): Promise<Judete> {
  return (await geoCache.get('judete', async () => {
    const totals = await read<Judete[number]>(
      `SELECT judet, SUM(active_count) AS total FROM ${await localities()} GROUP BY judet`,
    );
    // As a number, 1 or 0, so that the sort can subtract: București against Alba gives 0 - 1 = -1
    // and goes first. Two other counties give 0 and fall through to the Romanian alphabet.
    const isCapital = ({ judet }: Judete[number]) => Number(/bucure/i.test(judet));
    // MySQL sums integers into a DECIMAL, which a driver may hand over as text; Number() makes the
    // total fit its type.
    return totals
      .map(({ judet, total }) => ({ judet, total: Number(total) }))
      .sort((a, b) => isCapital(b) - isCapital(a) || a.judet.localeCompare(b.judet, 'ro'));
  })) as Judete;
}

/** Active firms of a county by locality, the largest first. */
export async function getGeoJudet(judet: string): Promise<OnrcGeoJudet | null> {
  const name = judet.trim();
  if (!name) return null;
  // The key is in lower case, so "Cluj" and "CLUJ" share an answer. A county without rows gives a
  // total of 0 and an empty list; null is for a blank name.
  return (await geoCache.get(`judet:${name.toLowerCase()}`, async () => {
    const localitati = await read<OnrcGeoJudet['localitati'][number]>(
      `SELECT localitate, active_count FROM ${await localities()} WHERE judet = ? ORDER BY active_count DESC, localitate`,
      [name],
    );
    return {
      judet: name,
      total_active: localitati.reduce((sum, { active_count }) => sum + active_count, 0),
      total_localitati: localitati.length,
      localitati,
    };
  })) as OnrcGeoJudet;
}

/** Loads count once; a register whose count is missing is counted here, which takes its time. */
async function localities(): Promise<string> {
  // Either result can stand after FROM: both offer judet, localitate and active_count. The name
  // "counted" is needed because MySQL demands an alias for a derived table.
  if (await hasGeoStats()) return 'onrc_geo_localitati';
  return `(SELECT f.adr_judet AS judet, f.adr_localitate AS localitate, COUNT(*) AS active_count FROM onrc_firme f
    WHERE f.adr_judet <> '' AND f.adr_localitate <> '' AND f.activa
    GROUP BY f.adr_judet, f.adr_localitate) counted`;
}

let geoStatsReady = false;

async function hasGeoStats(): Promise<boolean> {
  // Once true, it stays so and the query is not repeated; while false, each call asks again, so
  // counts loaded later are noticed without a restart. A failed query and an empty table both mean
  // that firms have to be counted.
  geoStatsReady ||= await read('SELECT 1 FROM onrc_geo_localitati LIMIT 1').then(
    (rows) => rows.length > 0,
    () => false,
  );
  return geoStatsReady;
}

export interface GeoFirmeSearch extends AdresaFilter {
  /** A part of the name. */
  q?: string;
  /**
   * Counted from 1.
   */
  page?: number | null;
  limit?: number | null;
}

/** A page of the active firms of a county, in no order: sorting a large city's takes half a minute. */
export async function getGeoFirme(search: GeoFirmeSearch): Promise<OnrcGeoFirme> {
  if (!search.judet?.trim()) return { firme: [], hasMore: false, page: 1 };
  const limit = limitOf(search.limit, 100);
  // Anything that is no usable page becomes a valid one: 2.7 gives 2, while 0, -3 and NaN give 1.
  // The number goes into the LIMIT clause as text, so it has to be whole and positive.
  const page = Math.max(1, Math.trunc(search.page ?? 1) || 1);
  const { where, values } = addressConditions(search);
  const q = search.q?.trim() ?? '';
  const query = buildFulltextQuery(q);
  // Both forms hold exactly one placeholder, so the single value added after those of the address
  // fits whichever is chosen. Without a full-text query the name is searched as a phrase anywhere
  // in the normalised name.
  const name = query
    ? 'MATCH (f.denumire) AGAINST (? IN BOOLEAN MODE)'
    : `${normNameSql('f.denumire')} LIKE ?`;
  // One row more than the page holds is read, which tells whether another page follows without a
  // separate count. With a limit of 100, page 3 reads LIMIT 200, 101.
  const rows = await read<GeoRow>(
    `SELECT f.cui, f.cod_inmatriculare, f.denumire, f.adr_localitate, f.adr_den_strada, f.adr_nr_strada, f.adr_bloc,
       f.adr_scara, f.adr_etaj, f.adr_apartament, f.adr_sector
     FROM onrc_firme f WHERE ${where} ${q ? `AND ${name}` : ''} AND f.activa
     LIMIT ${(page - 1) * limit}, ${limit + 1}`,
    q ? [...values, query ?? `%${literally(phraseOf(q))}%`] : values,
  );
  return { firme: await withActivities(rows.slice(0, limit)), hasMore: rows.length > limit, page };
}

type GeoRow = Pick<
  OnrcFirmaRow,
  | 'cui'
  | 'cod_inmatriculare'
  | 'denumire'
  | 'adr_localitate'
  | 'adr_den_strada'
  | 'adr_nr_strada'
  | 'adr_bloc'
  | 'adr_scara'
  | 'adr_etaj'
  | 'adr_apartament'
  | 'adr_sector'
>;

async function withActivities(firms: GeoRow[]): Promise<OnrcGeoFirma[]> {
  const numbers = firms.map((firm) => firm.cod_inmatriculare);
  // An empty IN () is a syntax error in MySQL, so an empty page must end here.
  if (numbers.length === 0) return [];
  // Written without a table alias, so that one query can put "c." before it and the other use it
  // bare.
  const of = `cod_inmatriculare IN (${placeholders(numbers)})`;
  const activities = await read<{ cod_inmatriculare: string; cod: string; denumire: string | null }>(
    `SELECT c.cod_inmatriculare, c.cod_caen AS cod, ${caenNameSql} AS denumire FROM onrc_caen_autorizat c
     WHERE c.${of} ORDER BY c.cod_inmatriculare, c.cod_caen, c.id`,
    numbers,
  );
  // DISTINCT, as a person may have several rows for one firm and should be named once.
  const people = await read<{ cod_inmatriculare: string; nume: string }>(
    `SELECT DISTINCT cod_inmatriculare, persoana_imputernicita AS nume FROM onrc_reprezentanti_legali
     WHERE ${of} AND persoana_imputernicita <> '' ORDER BY cod_inmatriculare, persoana_imputernicita`,
    numbers,
  );
  const activitiesOf = grouped(activities, (row) => row.cod_inmatriculare);
  const peopleOf = grouped(people, (row) => row.cod_inmatriculare);
  return firms.map((firm) => {
    const own = activitiesOf.get(firm.cod_inmatriculare) ?? [];
    // The rows are sorted by code, so this is the lowest code. A code can have several rows, so
    // the total counts distinct ones: 4711, 4711 and 6201 give 4711 with a total of 2.
    const [first] = own;
    return {
      cui: firm.cui,
      cod_inmatriculare: firm.cod_inmatriculare,
      denumire: firm.denumire,
      localitate: firm.adr_localitate,
      adresa: [...streetParts(firm), ['Sector ', firm.adr_sector]]
        .flatMap(([prefix = '', value]) => (value ? [prefix + value] : []))
        .join(', '),
      caen_obiect: first
        ? { cod: first.cod, denumire: first.denumire, total: new Set(own.map(({ cod }) => cod)).size }
        : null,
      administratori: (peopleOf.get(firm.cod_inmatriculare) ?? []).map(({ nume }) => nume).join(', '),
    };
  });
}
