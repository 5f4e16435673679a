import type {
  OnrcConnectedPerson,
  OnrcConnections,
  OnrcHeadline,
  OnrcRepFirmRow,
  OnrcReprezentantLegal,
} from '../../../../contract/tradeRegister.ts';
import { literally } from '../../../base/textSearch.ts';
import type { Value } from '../../../config/database.ts';
import { personKey } from './batch.ts';
import { buildFulltextQuery, cuiDigits, dobDateOnly, normNameJs, normNameSql } from './folding.ts';
import { limitOf, read } from './reading.ts';
import { attachPrimaryStates, isActiveCode, isNegativeCode } from './states.ts';

export interface RepresentativeFilter {
  /** The whole name, however it is spaced, and not a part of it. */
  exact?: boolean;
  data_nastere?: string;
  /** Written in too many ways to find anybody by. */
  localitate_nastere?: string;
  /** The county, or how it begins. */
  judet?: string;
}

/** The firms that a person represents, a row for each capacity. */
export async function getFirmePentruReprezentant(
  nume: string,
  limit?: number | null,
  { exact = false, data_nastere, localitate_nastere, judet }: RepresentativeFilter = {},
): Promise<OnrcRepFirmRow[]> {
  const name = nume.trim();
  if (name.length < 3) return [];
  const conditions: [condition: string, value: Value][] = [];

  const born = dobDateOnly(data_nastere);
  // The index leads from the date to few people; their times of day and names are compared after.
  if (born) {
    conditions.push(
      ['r.data_nastere LIKE ?', `${literally(born)}%`],
      ["SUBSTRING_INDEX(r.data_nastere, ' ', 1) = ?", born],
    );
  }
  const query = buildFulltextQuery(name);
  if (query && !born)
    conditions.push(['MATCH (r.persoana_imputernicita) AGAINST (? IN BOOLEAN MODE)', query]);

  if (exact) conditions.push([`${normNameSql('r.persoana_imputernicita')} = ?`, normNameJs(name)]);
  else if (!query || born || localitate_nastere) {
    conditions.push(['r.persoana_imputernicita LIKE ?', `%${literally(name)}%`]);
  }
  if (judet?.trim()) conditions.push(['f.adr_judet LIKE ?', `${literally(judet.trim())}%`]);

  const rows = await read<Omit<OnrcRepFirmRow, 'is_active' | 'is_negative' | keyof OnrcHeadline>>(
    `SELECT f.id, f.cui, f.cod_inmatriculare, f.denumire, f.data_inmatriculare, f.adr_judet, f.adr_localitate,
       r.persoana_imputernicita, r.calitate, r.data_nastere, r.localitate_nastere, r.judet_nastere, r.tara_nastere
     FROM onrc_reprezentanti_legali r JOIN onrc_firme f ON f.cod_inmatriculare = r.cod_inmatriculare
     WHERE ${conditions.map(([condition]) => condition).join(' AND ')}
     ORDER BY f.activa DESC, f.denumire, r.id LIMIT ${limitOf(limit)}`,
    conditions.map(([, value]) => value),
  );
  return withHeadline(rows);
}

/** Rows of firms with the state shown for each. */
export async function withHeadline<T extends { cod_inmatriculare: string }>(rows: T[]) {
  return (await attachPrimaryStates(rows)).map(({ stari: _all, ...row }) => ({
    ...row,
    is_active: isActiveCode(row.stare_cod),
    is_negative: isNegativeCode(row.stare_cod),
  }));
}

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
  const cui = cuiDigits(firm?.cui);
  const representatives = codInm ? await representativesOf(codInm) : [];

  const persoane: OnrcConnectedPerson[] = [];
  const others = new Set<string>();
  const handled = new Set<string>();
  let skipped = 0;
  for (const person of representatives) {
    const key = personKey(person);
    if (!dobDateOnly(person.data_nastere)) skipped += 1;
    if (!key || handled.has(key)) continue;
    handled.add(key);
    const name = person.persoana_imputernicita;
    const found = await getFirmePentruReprezentant(name, limitPerPerson + 5, {
      exact: true,
      data_nastere: person.data_nastere ?? '',
    });
    const elsewhere = found.filter(
      (one) => one.cod_inmatriculare !== codInm && (!cui || cuiDigits(one.cui) !== cui),
    );
    // Who has two capacities in a firm is still connected to one.
    const firms = [...new Map(elsewhere.map((one) => [one.cod_inmatriculare, one])).values()];
    if (firms.length === 0) continue;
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
    skipped_fara_dob: skipped,
  };
}

function representativesOf(codInm: string) {
  return read<Pick<OnrcReprezentantLegal, 'persoana_imputernicita' | 'data_nastere' | 'calitate'>>(
    `SELECT persoana_imputernicita, data_nastere, localitate_nastere, calitate FROM onrc_reprezentanti_legali
     WHERE cod_inmatriculare = ? AND persoana_imputernicita <> ''
     GROUP BY persoana_imputernicita, data_nastere, localitate_nastere, calitate ORDER BY MIN(id)`,
    [codInm],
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
    stare: row.stare_denumire || (row.stare_cod === null ? null : `cod ${row.stare_cod}`),
    is_active,
    is_negative,
  };
}
