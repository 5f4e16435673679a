/*
 * Builds the full sheet of a firm from the register's tables. One entry point starts from the
 * company code and picks the current registration, the other starts from a registration number and
 * stays with it. Both fetch all registrations of the code with their states, then hand the chosen
 * one and the list to `buildFirmaDetail`. That reads people, activities and branches by the chosen
 * registration's number, so they are not mixed with those of its other registrations.
 */
import {
  isNegativeState,
  isTransferCode,
  ownStates,
  type OnrcCaen,
  type OnrcFirmaDetail,
  type OnrcFirmaRecord,
  type OnrcFirmaRow,
  type OnrcReprezentantIf,
  type OnrcReprezentantLegal,
  type OnrcStates,
  type OnrcSucursala,
} from '../../../../contract/tradeRegister.ts';
import { cuiDigits, withoutZeros } from './folding.ts';
import { getMeta } from './meta.ts';
import { read } from './reading.ts';
import { attachPrimaryStates, compareFirmaRecency } from './states.ts';

const columns = `id, denumire, cui, cod_inmatriculare, data_inmatriculare, euid, forma_juridica, adr_tara, adr_judet,
  adr_localitate, adr_den_strada, adr_nr_strada, adr_bloc, adr_scara, adr_etaj, adr_apartament, adr_cod_postal,
  adr_sector, adr_completare, web, tara_firma_mama`;

/** The firm's sheet, with its current registration; null when the register doesn't know the code. */
export async function getFirmaByCui(cui: string | number): Promise<OnrcFirmaDetail | null> {
  // After sorting, the first registration is the current one and the whole list serves as the
  // history, newest next.
  const registrations = (await registrationsOf(cuiDigits(cui))).sort(compareFirmaRecency);
  return registrations[0] ? buildFirmaDetail(registrations[0], registrations) : null;
}

/** The sheet of one registration, even when it is struck off and another of the same firm goes on. */
export async function getFirmaByCodInm(codInm: string): Promise<OnrcFirmaDetail | null> {
  const [found] = await attachPrimaryStates(
    await read<OnrcFirmaRow>(
      `SELECT ${columns} FROM onrc_firme WHERE cod_inmatriculare = ? ORDER BY id LIMIT 1`,
      [codInm],
    ),
  );
  if (!found) return null;
  // A firm without a code gets an empty list here, so its history is the found row alone.
  const registrations = await registrationsOf(cuiDigits(found.cui));
  return buildFirmaDetail(found, registrations.length > 1 ? registrations : [found]);
}

async function registrationsOf(cui: string): Promise<(OnrcFirmaRow & OnrcStates)[]> {
  // Without this, an empty code could gather unrelated firms that have no code either.
  if (!cui) return [];
  return attachPrimaryStates(
    await read<OnrcFirmaRow>(`SELECT ${columns} FROM onrc_firme WHERE cui IN (?, ?)`, withoutZeros(cui)),
  );
}

async function buildFirmaDetail(
  current: OnrcFirmaRow & OnrcStates,
  registrations: (OnrcFirmaRow & OnrcStates)[],
): Promise<OnrcFirmaDetail> {
  const number = [current.cod_inmatriculare];
  // `has_negative_status` is the verdict on all states together, while `enrichRecord` judges them
  // one by one for `current` and `history`. With states 1053 and 1084 the firm is on its way to
  // another county: the first is false, `is_negative` in the history is true.
  return {
    data_export: (await getMeta())?.data_export ?? null,
    current: enrichRecord(current),
    history: registrations.map(enrichRecord),
    stari: current.stari,
    is_active: current.is_active,
    has_negative_status: current.is_negative,
    reprezentanti_legali: await read<OnrcReprezentantLegal>(
      `SELECT persoana_imputernicita, calitate, data_nastere, localitate_nastere, judet_nastere, tara_nastere,
         localitate, judet, tara
       FROM onrc_reprezentanti_legali WHERE cod_inmatriculare = ? ORDER BY persoana_imputernicita, id`,
      number,
    ),
    reprezentanti_if: await read<OnrcReprezentantIf>(
      `SELECT nume, calitate, data_nastere, localitate_nastere, judet_nastere, tara_nastere
       FROM onrc_reprezentanti_if WHERE cod_inmatriculare = ? ORDER BY id`,
      number,
    ),
    caen: await read<OnrcCaen>(
      `SELECT c.cod_caen, c.ver_caen, ${caenNameSql} AS denumire_caen
       FROM onrc_caen_autorizat c WHERE c.cod_inmatriculare = ? ORDER BY c.cod_caen, c.id`,
      number,
    ),
    sucursale: await read<OnrcSucursala>(
      `SELECT tip_unitate, denumire_sucursala, euid, cod_fiscal, tara
       FROM onrc_sucursale_alte_state WHERE cod_inmatriculare = ? ORDER BY id`,
      number,
    ),
  };
}

/** The name of an authorised activity `c` in the version in which it was authorised. */
export const caenNameSql = `(SELECT MIN(n.denumire) FROM onrc_nomenclator_caen n
  WHERE n.clasa = c.cod_caen AND n.versiune_caen = CAST(c.ver_caen AS UNSIGNED))`;

function enrichRecord(row: OnrcFirmaRow & OnrcStates): OnrcFirmaRecord {
  // The row is spread first, so that `is_negative` here replaces the one `attachPrimaryStates`
  // gave. `is_transfer` looks at the headline code alone: states 1097 and 1049 have the headline
  // 1097 and count as a transfer, though 1049 makes the record negative too.
  return {
    ...row,
    is_negative: ownStates(row.stari).some((state) => isNegativeState({ stari: [state] })),
    is_transfer: isTransferCode(row.stare_cod),
    adresa_completa: officeAddress(row),
  };
}

/**
 * Only the address columns, so rows of other queries can be written out as well.
 */
type Office = Pick<
  OnrcFirmaRow,
  | 'adr_den_strada'
  | 'adr_nr_strada'
  | 'adr_bloc'
  | 'adr_scara'
  | 'adr_etaj'
  | 'adr_apartament'
  | 'adr_sector'
  | 'adr_localitate'
  | 'adr_judet'
  | 'adr_cod_postal'
>;

/**
 * Joins the parts that have a value; an empty or null one goes together with its prefix. Street
 * "Horea", number "21" and locality "Cluj-Napoca" give "Str. Horea, nr. 21, Cluj-Napoca".
 */
export function officeAddress(row: Office): string {
  return [
    ...streetParts(row),
    ['Sector ', row.adr_sector],
    ['', row.adr_localitate],
    ['', row.adr_judet],
    ['', row.adr_cod_postal],
  ]
    .flatMap(([prefix = '', value]) => (value ? [prefix + value] : []))
    .join(', ');
}

/**
 * Pairs still hold their nulls: whoever uses them must drop those, as `officeAddress` does.
 */
export function streetParts(
  row: Omit<Office, 'adr_sector' | 'adr_localitate' | 'adr_judet' | 'adr_cod_postal'>,
): [prefix: string, value: string | null][] {
  return [
    ['Str. ', row.adr_den_strada],
    ['nr. ', row.adr_nr_strada],
    ['bl. ', row.adr_bloc],
    ['sc. ', row.adr_scara],
    ['et. ', row.adr_etaj],
    ['ap. ', row.adr_apartament],
  ];
}
