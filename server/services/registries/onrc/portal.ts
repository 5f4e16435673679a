/*
 * Answers lists of company codes with either the people or the authorised activities of each
 * company. Both exported functions first call registrationsOf(), which gathers the registrations
 * of the asked codes in a map by company code, then read the details by registration number, and
 * finally let answered() turn each entry into a result. People are merged from every registration
 * of a company, while activities come only from the one that latestOf() picks. The map is filled
 * and read with keys from cleanCui(), which is what makes the two sides meet.
 */
import { cleanCui, typedCui } from '../../../../contract/companyCodes.ts';
import type {
  AskedCode,
  CompanyActivities,
  CompanyPeople,
  RegisterLoad,
  RegisterState,
  Representative,
} from '../../../../contract/serviceApis.ts';
import { romanianDate } from '../../../utils/clock.ts';
import { messageOf } from '../../../utils/errors.ts';
import { addTo, groupedBy, placeholders } from '../../../utils/lists.ts';
import { withoutZeros } from './folding.ts';
import { getMeta } from './meta.ts';
import { read } from './reading.ts';

/*
 * Lists of companies for the eQuillon portal: a row for every entry, in the order in which they were asked. Each table
 * is read once for all of them.
 */

interface Registration {
  id: number;
  cui: string;
  cod_inmatriculare: string;
  denumire: string;
  data_inmatriculare: string | null;
  /**
   * 1 or 0, as MySQL gives the result of EXISTS; latestOf() subtracts these numbers.
   */
  activa: number;
  radiata: number;
}

export async function representativesOf(cifs: string[]): Promise<AskedCode<CompanyPeople>[]> {
  const companies = await registrationsOf(cifs);
  const people = await representatives([...companies.values()].flat());
  return cifs.map((cif) =>
    answered(cif, companies, (registrations, current) => {
      const all = new Map<string, Representative>();
      for (const { cod_inmatriculare } of registrations) {
        for (const person of people.get(cod_inmatriculare) ?? []) {
          // The same person often stands under several registrations of a company. Differences in
          // the case of the name are ignored and the first spelling stays; another capacity makes
          // a separate entry.
          const key = `${person.nume.toUpperCase()}|${person.calitate}`;
          if (!all.has(key)) all.set(key, person);
        }
      }
      const reprezentanti = [...all.values()];
      // The capacity is already in lower case, so a plain includes() is enough. "administrator
      // judiciar" fails the second test and appears only among reprezentanti.
      return {
        denumire: current.denumire,
        stare: stateOf(current),
        // Insolvency practitioners are called administrators as well.
        administratori: reprezentanti.filter(
          ({ calitate }) => calitate?.includes('administrator') && !/judiciar|special/.test(calitate),
        ),
        reprezentanti,
      };
    }),
  );
}

export async function activitiesOf(
  cifs: string[],
): Promise<{ data_sursa_onrc: RegisterLoad | null; rezultate: AskedCode<CompanyActivities>[] }> {
  const data_sursa_onrc = await load();
  const companies = await registrationsOf(cifs);
  // Chosen once for each company, so that activities are read for these registrations alone and
  // the results below describe the same ones.
  const chosen = new Map([...companies].map(([cui, registrations]) => [cui, latestOf(registrations)]));
  const activities = await authorised([...chosen.values()]);
  const rezultate = cifs.map((cif) =>
    answered(cif, companies, (registrations, current, cui) => {
      // The chosen map has the same keys as companies, so the fallback serves the type of
      // Map.get(). The choice can differ from current, which is the first by activity and id and
      // takes no account of dates.
      const registration = chosen.get(cui) ?? current;
      // A date that cannot be read comes back as empty text and is given as null.
      return {
        denumire: registration.denumire,
        stare: stateOf(registration),
        nr_inmatriculare: registration.cod_inmatriculare,
        data_inmatriculare: sortableDay(registration.data_inmatriculare) || null,
        inmatriculare_aleasa: registration.activa ? ('activa' as const) : ('recenta' as const),
        total_inmatriculari: registrations.length,
        caen_autorizate: activities.get(registration.cod_inmatriculare) ?? [],
        data_sursa_onrc,
      };
    }),
  );
  return { data_sursa_onrc, rezultate };
}

/**
 * Gives one of three answers: an invalid code with an error, a valid code that the register does
 * not have, or a company with whatever describe() returns. The entry is repeated as it was typed,
 * so the caller can match answers to questions.
 */
function answered<Found>(
  cif: string,
  companies: Map<string, Registration[]>,
  describe: (registrations: Registration[], current: Registration, cui: string) => Found,
): AskedCode<Found> {
  const cui = typedCui(cif);
  if (cui === null) return { cif, cui, gasit: false, eroare: 'CIF invalid' };
  const key = cleanCui(cui);
  const registrations = companies.get(key) ?? [];
  // The first registration stands for the company as a whole, which relies on the order set in
  // registrationsOf().
  const [current] = registrations;
  return current
    ? { cif, cui, gasit: true, ...describe(registrations, current, key) }
    : { cif, cui, gasit: false };
}

/** By company code, active ones first. */
async function registrationsOf(cifs: string[]): Promise<Map<string, Registration[]>> {
  // A code asked twice is queried once, and an entry that cannot be read leaves an empty text,
  // which is dropped. Such entries still get their answer in answered().
  const codes = [...new Set(cifs.flatMap((cif) => withoutZeros(typedCui(cif) ?? '')))].filter(
    (code) => code !== '',
  );
  if (codes.length === 0) return new Map();
  // EXISTS gives a flag without multiplying the registration by its states, as a join would. The
  // code is put in as text, so it must remain a constant of this function.
  const inState = (code: number) =>
    `EXISTS (SELECT 1 FROM onrc_stari_firma s WHERE s.cod_inmatriculare = f.cod_inmatriculare AND s.cod = ${code})`;
  // The order matters beyond display: the first row of a company becomes its current registration.
  const rows = await read<Registration>(
    `SELECT f.id, f.cui, f.cod_inmatriculare, f.denumire, f.data_inmatriculare,
       ${inState(1048)} AS activa, ${inState(1084)} AS radiata
     FROM onrc_firme f WHERE f.cui IN (${placeholders(codes)}) ORDER BY activa DESC, f.id`,
    codes,
  );
  return groupedBy(rows, ({ cui }) => cleanCui(cui));
}

function stateOf({ activa, radiata }: Registration): RegisterState {
  // A registration can carry both states, and then radiata prevails.
  if (radiata) return 'radiată';
  return activa ? 'funcțiune' : 'altă stare';
}

/** By registration; those of family businesses come last. */
async function representatives(registrations: Registration[]): Promise<Map<string, Representative[]>> {
  const numbers = registrations.map(({ cod_inmatriculare }) => cod_inmatriculare);
  const people = new Map<string, Representative[]>();
  if (numbers.length === 0) return people;
  // Names of tables and columns cannot be placeholders, so they come from this fixed list. The
  // tables are read one after the other, which sets the order of the people.
  for (const [table, name] of [
    ['onrc_reprezentanti_legali', 'persoana_imputernicita'],
    ['onrc_reprezentanti_if', 'nume'],
  ]) {
    const rows = await read<{ cod_inmatriculare: string; nume: string | null; calitate: string | null }>(
      `SELECT cod_inmatriculare, ${name} AS nume, calitate FROM ${table}
       WHERE cod_inmatriculare IN (${placeholders(numbers)}) ORDER BY id`,
      numbers,
    );
    for (const row of rows) {
      const nume = (row.nume ?? '').trim();
      // Lower case is what the filter for administrators relies on; a blank capacity becomes null.
      const calitate = (row.calitate ?? '').trim().toLowerCase() || null;
      if (nume) addTo(people, row.cod_inmatriculare, { nume, calitate });
    }
  }
  return people;
}

/** An active registration goes before all others, then the latest; one without a readable date comes last. */
function latestOf(registrations: Registration[]): Registration {
  // The list must not be empty. It is sorted as a copy, because the original order still decides
  // which registration is current. Dates in the form YYYY-MM-DD compare correctly as text, an
  // empty one ends up last, and equal dates are settled by the higher id.
  const [first, ...others] = registrations.toSorted(
    (a, b) =>
      b.activa - a.activa ||
      sortableDay(b.data_inmatriculare).localeCompare(sortableDay(a.data_inmatriculare)) ||
      b.id - a.id,
  );
  return first ?? (others[0] as Registration);
}

/** Day, month and year as YYYY-MM-DD; any other text gives none. */
function sortableDay(text: string | null): string {
  // Accepts a dot, slash or hyphen between the parts and ignores what follows the year: "5.3.2019
  // 00:00" gives "2019-03-05".
  const [, day, month, year] = /^\s*(\d\d?)[./-](\d\d?)[./-](\d{4})/.exec(text ?? '') ?? [];
  return day && month && year ? `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` : '';
}

type Activity = CompanyActivities['caen_autorizate'][number];

async function authorised(registrations: Registration[]): Promise<Map<string, Activity[]>> {
  const numbers = registrations.map(({ cod_inmatriculare }) => cod_inmatriculare);
  const activities = new Map<string, Activity[]>();
  if (numbers.length === 0) return activities;
  // MIN() yields a single name even if the nomenclature lists a class more than once in a version,
  // so no activity is doubled. The version is text in one table and compared as a number, hence
  // the CAST.
  const rows = await read<{
    cod_inmatriculare: string;
    cod: string | null;
    versiune: string | null;
    denumire: string | null;
  }>(
    `SELECT c.cod_inmatriculare, c.cod_caen AS cod, c.ver_caen AS versiune,
       (SELECT MIN(n.denumire) FROM onrc_nomenclator_caen n
        WHERE n.clasa = c.cod_caen AND n.versiune_caen = CAST(c.ver_caen AS UNSIGNED)) AS denumire
     FROM onrc_caen_autorizat c WHERE c.cod_inmatriculare IN (${placeholders(numbers)})
     ORDER BY c.ver_caen, c.cod_caen, c.id`,
    numbers,
  );
  for (const row of rows) {
    const cod = (row.cod ?? '').trim();
    const written = (row.versiune ?? '').trim();
    const versiune = written === '' ? null : Number(written);
    const known = activities.get(row.cod_inmatriculare) ?? [];
    // The same code under two versions stays as two activities; a repeated pair of code and
    // version is dropped.
    if (cod === '' || known.some((one) => one.cod === cod && one.versiune === versiune)) continue;
    addTo(activities, row.cod_inmatriculare, { cod, denumire: row.denumire, versiune });
  }
  return activities;
}

/**
 * The load only accompanies the answers, so a failure to read it is logged and gives null while
 * the activities are still returned. Before the first load it is null as well.
 */
async function load(): Promise<RegisterLoad | null> {
  try {
    const meta = await getMeta();
    return meta && { set_onrc: meta.data_export, importat_la: romanianDate(new Date(meta.imported_at)) };
  } catch (error) {
    console.error('[eQuillon API] meta', messageOf(error));
    return null;
  }
}
