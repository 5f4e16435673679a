/*
 * Answers in an older service's format with a list of one record or none. The record is built
 * wholly from the trade register or, if that has none, wholly from the tax authority; the two are
 * never mixed. Both builders fill the same fields and turn empty texts into null.
 */
import type { AnafEntry } from '../../../../contract/anaf.ts';
import type { OlderRecords } from '../../../../contract/serviceApis.ts';
import type { OnrcFirmaDetail, OnrcFirmaRecord } from '../../../../contract/tradeRegister.ts';
import { companyFacts } from '../companyFacts.ts';

/**
 * Taken from the contract's list type, so both builders are checked against whatever callers are
 * promised.
 */
type OlderRecord = OlderRecords['Lista'][number];

/** The company in the format of an older service; the trade register's word goes before the tax authority's. */
export async function olderRecords(cui: string): Promise<OlderRecords> {
  const { anaf, onrc, silent } = await companyFacts(cui, 'private/firma-compat');
  // Null when neither register has the company, which makes the list empty. The silent sources are
  // named only then, so callers can tell "not found" from "could not be asked".
  const record = onrc ? fromRegister(onrc) : anaf && fromTaxAuthority(cui, anaf);
  return {
    DataActualizarii: localTime(new Date()),
    Lista: record ? [record] : [],
    ...(!record && silent.length > 0 && { surse_fara_raspuns: silent }),
  };
}

/** With the offset from UTC: "2026-07-01T12:00:00+03:00". */
export function localTime(moment: Date): string {
  // JavaScript counts the offset from local time to UTC, so UTC+3 gives -180; the sign is turned
  // to get 180 minutes ahead.
  const ahead = -moment.getTimezoneOffset();
  const two = (number: number) => String(Math.trunc(Math.abs(number))).padStart(2, '0');
  // `toISOString` prints UTC, so the moment is shifted first: 09:00 UTC plus 180 minutes prints as
  // 12:00:00. The slice drops the milliseconds and the "Z", which would be wrong here.
  const local = new Date(moment.getTime() + ahead * 60_000).toISOString().slice(0, 19);
  // The sign is written separately because `two` drops it: -210 minutes gives "-", "03" and "30".
  return `${local}${ahead < 0 ? '-' : '+'}${two(ahead / 60)}:${two(ahead % 60)}`;
}

/**
 * A company can have several states; they are joined with commas, and a state without a name shows
 * its code. No states at all gives null.
 */
function fromRegister({ current, stari }: OnrcFirmaDetail): OlderRecord {
  return {
    _id: String(current.id),
    cui: current.cui || null,
    denumire: current.denumire || null,
    cod_inmatriculare: current.cod_inmatriculare || null,
    euid: current.euid || null,
    stare_firma: stari.map(({ cod, denumire }) => denumire || String(cod)).join(', ') || null,
    adresa_completa: buildAdresaCompleta(current) || null,
    adr_tara: current.adr_tara || null,
    adr_localitate: current.adr_localitate || null,
    adr_judet: current.adr_judet || null,
    adr_den_strada: current.adr_den_strada ? `Str. ${current.adr_den_strada}` : null,
    adr_den_nr_strada: current.adr_nr_strada || null,
    adr_bloc: current.adr_bloc || null,
    adr_scara: current.adr_scara || null,
    adr_etaj: current.adr_etaj || null,
    adr_apartament: current.adr_apartament || null,
    adr_cod_postal: current.adr_cod_postal || null,
    adr_sector: current.adr_sector || null,
    adr_completare: current.adr_completare || null,
  };
}

function fromTaxAuthority(cui: string, entry: AnafEntry): OlderRecord {
  const { date_generale: general, adresa_sediu_social: office, adresa_domiciliu_fiscal: domicile } = entry;
  // The same field is called `s…` at the registered office and `d…` at the fiscal domicile:
  // `denumire_Localitate` is looked up as `sdenumire_Localitate`, then as `ddenumire_Localitate`.
  // The choice is made for each field separately.
  const part = (
    name:
      | 'denumire_Strada'
      | 'numar_Strada'
      | 'denumire_Localitate'
      | 'denumire_Judet'
      | 'cod_Postal'
      | 'detalii_Adresa',
  ) => office?.[`s${name}`] || domicile?.[`d${name}`] || null;
  const [localitate, judet, strada] = [
    part('denumire_Localitate'),
    part('denumire_Judet'),
    part('denumire_Strada'),
  ];
  // The sector has no field of its own here, so it is read out of the names: "Sector 3" or
  // "SECTORUL 3" gives "3". Without a match the empty array lets the default null apply.
  const [, sector = null] =
    /SECTOR(?:UL)?\s*(\d)/.exec(`${localitate ?? ''} ${judet ?? ''}`.toUpperCase()) ?? [];
  // The prefix in `_id` and the extra `sursa` mark the record as the tax authority's; the other
  // builder uses the register's own id.
  return {
    _id: `anaf:${cui}`,
    cui,
    denumire: general?.denumire || null,
    cod_inmatriculare: general?.nrRegCom || null,
    euid: general?.nrRegCom ? `ROONRC.${general.nrRegCom}` : null,
    stare_firma: general?.stare_inregistrare || null,
    adresa_completa: general?.adresa || null,
    adr_tara: 'România',
    adr_localitate: localitate,
    adr_judet: judet,
    adr_den_strada: strada && `Str. ${withoutStreet(strada)}`,
    adr_den_nr_strada: part('numar_Strada'),
    adr_bloc: null,
    adr_scara: null,
    adr_etaj: null,
    adr_apartament: null,
    adr_cod_postal: part('cod_Postal') || general?.codPostal || null,
    adr_sector: sector,
    adr_completare: part('detalii_Adresa'),
    sursa: 'ANAF',
  };
}

/**
 * Takes off a leading "Str." so that the prefix is not doubled when callers add theirs. A dot or a
 * space must follow, so "STRUNGARILOR" stays whole.
 */
const withoutStreet = (street: string) => street.trim().replace(/^STR(?:\.\s*|\s+)/i, '');

/**
 * Empty parts are dropped before joining, so no stray commas appear. County Cluj, place
 * Cluj-Napoca, street "Str. Lungă" and number 2 give "CLUJ, Cluj-Napoca, STR. LUNGĂ, NR.2".
 */
export function buildAdresaCompleta(firm: OnrcFirmaRecord): string {
  const upper = (text: string | null) => (text ?? '').trim().toUpperCase();
  const [street, number] = [withoutStreet(upper(firm.adr_den_strada)), upper(firm.adr_nr_strada)];
  return [
    placeOf(firm),
    street && `STR. ${street}`,
    number && `NR.${number}`,
    ...(
      [
        ['BL.', firm.adr_bloc],
        ['SC.', firm.adr_scara],
        ['ET.', firm.adr_etaj],
        ['AP.', firm.adr_apartament],
      ] as const
    ).map(([sign, value]) => value && `${sign}${upper(value)}`),
  ]
    .filter(Boolean)
    .join(', ');
}

/**
 * With a sector the county is left out: "MUNICIPIUL BUCUREȘTI, SECTOR 3". Without a place only the
 * county remains, possibly as an empty text that the caller filters out.
 */
function placeOf({ adr_localitate, adr_judet, adr_sector }: OnrcFirmaRecord): string {
  const county = (adr_judet ?? '').trim().toUpperCase();
  const place = (adr_localitate ?? '').trim();
  if (!place) return county;
  if (adr_sector) {
    return `MUNICIPIUL ${place.toUpperCase().replace(/^BUCUREŞTI/, 'BUCUREȘTI')}, SECTOR ${adr_sector}`;
  }
  // Bucharest as a county would only repeat the place, so it is dropped, whether spelt with S, Ş
  // or Ș.
  return county && !/BUCURE[SŞȘ]TI/.test(county) ? `${county}, ${place}` : place;
}
