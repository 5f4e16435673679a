import type {
  AdresaNivel,
  OnrcAdresaOptiuni,
  OnrcAdresaRow,
  OnrcFirmaRow,
  OnrcStates,
  OnrcTopAdresa,
} from '../../../../contract/tradeRegister.ts';
import { literally } from '../../../base/textSearch.ts';
import type { Value } from '../../../config/database.ts';
import { codeOf, messageOf } from '../../../utils/errors.ts';
import { keptAnswers } from '../../../utils/keptAnswers.ts';
import { placeholders } from '../../../utils/lists.ts';
import { readPersons } from './batch.ts';
import { onlyCurrent } from './current.ts';
import { adrValoareKey, stradaKey } from './keys.ts';
import { grouped, limitOf, read } from './reading.ts';
import { streetParts } from './sheet.ts';

export type OnrcAdresa = Pick<
  OnrcFirmaRow,
  | 'adr_judet'
  | 'adr_localitate'
  | 'adr_den_strada'
  | 'adr_nr_strada'
  | 'adr_bloc'
  | 'adr_scara'
  | 'adr_apartament'
  | 'adr_sector'
>;

export interface AdresaSearch {
  judet?: string | null;
  localitate?: string | null;
  strada?: string | null;
  nr_strada?: string | null;
  bloc?: string | null;
  scara?: string | null;
  apartament?: string | null;
  excludeCodInm?: string | null;
  limit?: number | null;
  /** The parts were copied from a firm's own address, whose neighbours are asked for. */
  exact?: boolean;
}

const columns = `f.id, f.cui, f.cod_inmatriculare, f.denumire, f.data_inmatriculare, f.adr_judet, f.adr_localitate,
  f.adr_den_strada, f.adr_nr_strada, f.adr_bloc, f.adr_scara, f.adr_etaj, f.adr_apartament, f.adr_sector`;

const adresaCache = keptAnswers<OnrcAdresaRow[]>({ minutes: 30, most: 200 });

/** The registered office of a registration. */
export async function getAdresaByCodInm(codInm: string): Promise<OnrcAdresa | null> {
  if (!codInm) return null;
  const [address] = await read<OnrcAdresa>(
    `SELECT adr_judet, adr_localitate, adr_den_strada, adr_nr_strada, adr_bloc, adr_scara, adr_apartament, adr_sector
     FROM onrc_firme WHERE cod_inmatriculare = ? ORDER BY id LIMIT 1`,
    [codInm],
  );
  return address ?? null;
}

/** The firms at an address; a part that is not given sets no condition. Neighbours have the same street, or none. */
export async function searchFirmeByAdresa(search: AdresaSearch): Promise<OnrcAdresaRow[]> {
  const { exact = false } = search;
  const parts = (['judet', 'localitate', 'strada', 'nr_strada', 'bloc', 'scara', 'apartament'] as const).map(
    (part) => search[part]?.trim() ?? '',
  );
  const [judet, localitate, strada, ...rest] = parts as [string, string, string, ...string[]];
  if (!judet || !localitate || (exact && !namesHouse(strada, rest))) return [];
  const limit = limitOf(search.limit, 200, 500);
  const exclude = search.excludeCodInm ?? '';
  const key = JSON.stringify([...parts.map((part) => part.toLowerCase()), exclude, limit, exact ? 'E' : 'F']);
  return adresaCache.get(key, async () => {
    void ensureAdresaIndex();
    const conditions: [condition: string, value: Value][] = exact
      ? [
          ['f.adr_judet = ?', judet],
          ['f.adr_localitate = ?', localitate],
          ['f.adr_den_strada = ?', strada],
        ]
      : [
          ['l.judet LIKE ?', `%${literally(judet)}%`],
          ['l.localitate LIKE ?', `%${literally(localitate)}%`],
        ];
    if (strada && !exact) conditions.push(['f.adr_den_strada LIKE ?', `%${literally(strada)}%`]);
    for (const [i, column] of ['adr_nr_strada', 'adr_bloc', 'adr_scara', 'adr_apartament'].entries()) {
      if (rest[i]) conditions.push([`f.${column} = ?`, rest[i]]);
    }
    if (exclude) conditions.push(['f.cod_inmatriculare <> ?', exclude]);
    const firmsIn = (source: string) =>
      read<Found>(
        `SELECT STRAIGHT_JOIN ${columns} FROM ${source}
         WHERE ${conditions.map(([condition]) => condition).join(' AND ')} ORDER BY f.denumire LIMIT ${limit}`,
        conditions.map(([, value]) => value),
      );
    return enrichFirmeAdresaRows(await (exact ? firmsIn('onrc_firme f') : inLocalities(firmsIn)));
  });
}

/** Who else is in the house of a firm that gives its village alone, or "FN" for a number, nobody knows. */
function namesHouse(street: string, parts: string[]): boolean {
  return /\bnr[. ]*[1-9]/i.test(street) || parts.some((part) => !/^(0*|f ?n)$/.test(adrValoareKey(part)));
}

type Found = Omit<OnrcAdresaRow, keyof OnrcStates | 'administratori' | 'adresa_completa'>;

/**
 * The few localities that fit lead to their firms. In the capital these are hundreds of thousands, of which an index with
 * whole addresses tells who is meant; the database would take the shorter one.
 */
async function inLocalities(firmsIn: (source: string) => Promise<Found[]>): Promise<Found[]> {
  const source = (index: string) =>
    `onrc_localitati l JOIN onrc_firme f ${index} ON f.adr_judet = l.judet AND f.adr_localitate = l.localitate`;
  try {
    return await firmsIn(source('FORCE INDEX (idx_adresa)'));
  } catch (error) {
    if (codeOf(error) !== 'ER_KEY_DOES_NOT_EXITS') throw error;
    // Earlier loads made no such index: it takes longer, until the next.
    return firmsIn(source(''));
  }
}

/** Active firms first, then by name; without those that have moved away. */
async function enrichFirmeAdresaRows(found: Found[]): Promise<OnrcAdresaRow[]> {
  const firms = await onlyCurrent(found);
  const people = await readPersons([...new Set(firms.map((firm) => firm.cod_inmatriculare))]);
  return firms
    .map((firm) => ({
      ...firm,
      administratori: people.get(firm.cod_inmatriculare) ?? [],
      adresa_completa: wholeAddress(firm),
    }))
    .sort((a, b) => Number(b.is_active) - Number(a.is_active) || a.denumire.localeCompare(b.denumire, 'ro'));
}

function wholeAddress(firm: Found): string {
  const { adr_localitate: locality, adr_judet: county } = firm;
  return [...streetParts(firm), ['', locality], ['', county === locality ? null : county]]
    .flatMap(([prefix = '', value]) => (value ? [prefix + value] : []))
    .join(', ');
}

let isIndexSeen = false;

/** Loads make this index; a register without it is slow, not wrong. */
async function ensureAdresaIndex(): Promise<void> {
  if (isIndexSeen) return;
  isIndexSeen = true;
  try {
    const found = await read(
      `SELECT 1 FROM information_schema.statistics
       WHERE table_schema = DATABASE() AND table_name = 'onrc_firme' AND index_name = 'idx_adr_loc' LIMIT 1`,
    );
    if (found.length > 0) return;
    console.log(
      '[ONRC] Creating index idx_adr_loc on onrc_firme (adr_judet, adr_localitate, adr_den_strada)…',
    );
    await read(
      'CREATE INDEX idx_adr_loc ON onrc_firme (adr_judet(40), adr_localitate(80), adr_den_strada(80))',
    );
    console.log('[ONRC] Index idx_adr_loc created.');
  } catch (error) {
    console.warn('[ONRC] ensureAdresaIndex failed (non-fatal):', messageOf(error));
    isIndexSeen = false;
  }
}

/** One value of an address part, or all of its written forms. */
type Forms = string | string[] | null | undefined;

export interface AdresaFilter {
  judet?: string;
  localitate?: string;
  strada?: Forms;
  nr?: Forms;
  bloc?: Forms;
  scara?: Forms;
  ap?: Forms;
}

const levels: [level: AdresaNivel, column: string][] = [
  ['strada', 'adr_den_strada'],
  ['nr', 'adr_nr_strada'],
  ['bloc', 'adr_bloc'],
  ['scara', 'adr_scara'],
  ['ap', 'adr_apartament'],
];

/** The conditions of a filter, and the levels that it leaves open. */
export function addressConditions(filter: AdresaFilter) {
  const conditions = ['f.adr_judet = ?'];
  const values: Value[] = [filter.judet?.trim() ?? ''];
  if (filter.localitate?.trim()) {
    conditions.push('f.adr_localitate = ?');
    values.push(filter.localitate.trim());
  }
  const open = levels.filter(([level, column]) => {
    const forms = [filter[level] ?? []].flat().filter((form) => form.trim());
    if (forms.length === 0) return true;
    conditions.push(`f.${column} IN (${placeholders(forms)})`);
    values.push(...forms);
    return false;
  });
  return { where: conditions.join(' AND '), values, open };
}

/** The next level of an address at which there is something to choose, with the active firms at each value. */
export async function getAdresaOptiuni(filter: Omit<AdresaFilter, 'ap'>): Promise<OnrcAdresaOptiuni | null> {
  if (!filter.judet?.trim() || !filter.localitate?.trim()) return null;
  const { where, values, open } = addressConditions(filter);
  const sarite: AdresaNivel[] = [];
  for (const [nivel, column] of open) {
    const order = nivel === 'strada' ? 'v' : 'CAST(v AS UNSIGNED), v';
    const found = await read<{ v: string; n: number }>(
      `SELECT f.${column} AS v, COUNT(*) AS n FROM onrc_firme f
       WHERE ${where} AND f.${column} <> '' AND f.activa
       GROUP BY f.${column} ORDER BY ${order} LIMIT 3000`,
      values,
    );
    if (found.length > 0) return { nivel, optiuni: optionsOf(found, nivel), sarite };
    sarite.push(nivel);
  }
  return { nivel: null, optiuni: [], sarite };
}

/** An option for each value, shown in its most frequent form. */
function optionsOf(found: { v: string; n: number }[], nivel: AdresaNivel): OnrcAdresaOptiuni['optiuni'] {
  const keyOf = nivel === 'strada' ? stradaKey : adrValoareKey;
  const order = new Intl.Collator('ro', { numeric: nivel !== 'strada' });
  return [...grouped(found, ({ v }) => keyOf(v))]
    .sort(([a], [b]) => order.compare(a, b))
    .map(([, forms]) => ({
      v: forms.reduce((most, one) => (one.n > most.n ? one : most)).v,
      n: forms.reduce((sum, { n }) => sum + n, 0),
      ...(forms.length > 1 ? { variante: forms.map(({ v }) => v) } : {}),
    }));
}

/** The addresses with the most firms; null until a load has gathered them. */
export async function getTopAdrese(limit?: number | null): Promise<OnrcTopAdresa[] | null> {
  try {
    return await read<OnrcTopAdresa>(
      `SELECT ${topColumns} FROM onrc_top_adrese ORDER BY nr_firme DESC, id LIMIT ${limitOf(limit, 100, 500)}`,
    );
  } catch (error) {
    if (codeOf(error) === 'ER_NO_SUCH_TABLE') return null;
    throw error;
  }
}

const topParts = [
  'adr_judet',
  'adr_localitate',
  'adr_den_strada',
  'adr_nr_strada',
  'adr_bloc',
  'adr_scara',
  'adr_apartament',
] as const;
const topColumns = `id, ${topParts.join(', ')}, nr_firme`;

/** The firms at one of them, without those struck off; the address's own count has them too. */
export async function getFirmeTopAdresa(
  id: number,
  limit?: number | null,
): Promise<{ adresa: OnrcTopAdresa; results: OnrcAdresaRow[] } | null> {
  const [adresa] = await read<OnrcTopAdresa>(`SELECT ${topColumns} FROM onrc_top_adrese WHERE id = ?`, [
    Number.isSafeInteger(id) ? id : 0,
  ]);
  if (!adresa) return null;
  // Two missing parts are equal here, as when the firms were counted.
  const firms = await read<Found>(
    `SELECT ${columns} FROM onrc_firme f WHERE ${topParts.map((part) => `f.${part} <=> ?`).join(' AND ')}
       AND NOT EXISTS
         (SELECT 1 FROM onrc_stari_firma s WHERE s.cod_inmatriculare = f.cod_inmatriculare AND s.cod = 1084)
     ORDER BY f.denumire LIMIT ${limitOf(limit, 500, 500)}`,
    topParts.map((part) => adresa[part]),
  );
  return { adresa, results: await enrichFirmeAdresaRows(firms) };
}
