import type { BulkCheckRow } from '../../../../../contract/bulkCheck.ts';
import { holdsText } from '../../../../../contract/searchText.ts';

export interface BulkFilters {
  search: string;
  status: BulkStatus | '';
  county: string;
  turnover: number | null;
  result: 'profit' | 'pierdere' | '';
  zone: 'pericol' | 'gri' | 'sigura' | '';
}

export const noFilters: Readonly<BulkFilters> = {
  search: '',
  status: '',
  county: '',
  turnover: null,
  result: '',
  zone: '',
};

/** What a filter by status is called, and which companies it keeps; a code that is none has a filter of its own. */
export const statusFilters = {
  tva: ['Plătitor TVA', (row) => row.scpTVA],
  'no-tva': ['Neplătitor TVA', (row) => !row.scpTVA],
  inactiv: ['Inactiv fiscal', (row) => row.inactiv_fiscal],
  'tva-inactiv': ['Plătitor TVA dar inactiv ⚠️', (row) => row.scpTVA && row.inactiv_fiscal],
  'tva-incasare': ['TVA la încasare', (row) => row.tva_la_incasare],
  efactura: ['RO e-Factura', (row) => row.ro_efactura === true],
  'onrc-negativ': ['Stare ONRC negativă', (row) => row.onrc_has_negative === true],
  'fara-onrc': ['Fără date ONRC', (row) => !row.onrc_stare],
  'domiciliu-diferit': ['Domiciliu fiscal ≠ Sediu social', hasOtherOffice],
  invalid: ['CIF invalid / inexistent', () => false],
} satisfies Record<string, [string, (row: BulkCheckRow) => boolean]>;

type BulkStatus = keyof typeof statusFilters;

export function filterBulkResults(rows: BulkCheckRow[], filters: BulkFilters): BulkCheckRow[] {
  const { search, status, county, turnover, result, zone } = filters;
  return rows.filter(
    (row) =>
      (!status || (status === 'invalid' ? row._invalid : !row._invalid && statusFilters[status][1](row))) &&
      (!county || row.onrc_judet === county) &&
      (turnover === null || (row.cifra_afaceri ?? 0) >= turnover) &&
      (!result || Math.sign(row.profit_pierdere ?? 0) === (result === 'profit' ? 1 : -1)) &&
      (!zone || (isKnown(row.scor_z_altman) && zoneKey(row.scor_z_zona) === zone)) &&
      holdsText(search, [row.cui, row.denumire]),
  );
}

export const isKnown = (figure: number | null | undefined): figure is number =>
  figure !== undefined && figure !== null;

export function zoneKey(zone = ''): BulkFilters['zone'] {
  if (zone.includes('PERICOL')) return 'pericol';
  return zone.includes('SIGUR') ? 'sigura' : zone && 'gri';
}

function hasOtherOffice({ adresa, onrc_sediu: office }: BulkCheckRow): boolean {
  return Boolean(adresa && office) && !isSameAddress(adresa, office ?? '');
}

/**
 * The tax authority begins with the county, the trade register with the street, and each leaves out what the other
 * writes: two addresses are one when all that the shorter says stands in the longer.
 */
export function isSameAddress(one: string, other: string): boolean {
  const [shorter, longer] = [wordsOf(one), wordsOf(other)].sort((a, b) => a.size - b.size) as [
    Set<string>,
    Set<string>,
  ];
  return [...shorter].every((word) => longer.has(word));
}

function wordsOf(address: string): Set<string> {
  const words =
    address
      .normalize('NFD')
      .replace(/\p{M}/gu, '')
      .toUpperCase()
      .match(/\d+|[A-Z]+/g) ?? [];
  return new Set(words.filter((word) => !addressWords.has(word) && !/^\d{6}$/.test(word)));
}

/** They say what follows, and stand in one register or the other; so does a postal code. */
const addressWords = new Set(
  (
    'MUNICIPIUL MUN ORASUL ORAS ORS JUDETUL JUD STRADA STR NR BLOC BL SCARA SC ETAJ ET APARTAMENT AP SAT COMUNA COM ' +
    'SECTORUL SECTOR SECT BULEVARDUL BULEVARD BLD BD B DUL COD POSTAL'
  ).split(' '),
);
