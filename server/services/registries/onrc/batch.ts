/*
 * Answers two questions about lists of company codes: what the register holds on each firm, and
 * which partners share a representative with a given company. Both reduce codes to digits and go
 * through currentRegistrations first, since activities and people hang on registration numbers and
 * not on company codes. The rows read by those numbers are then grouped by them and joined back to
 * the firms. The batch lists people by name alone, while the search for shared people needs a
 * birth date as well and so uses its own stricter reading.
 */
import {
  isPractitioner,
  type OnrcAdminMatch,
  type OnrcBatchEntry,
  type OnrcPersoana,
} from '../../../../contract/tradeRegister.ts';
import { messageOf } from '../../../utils/errors.ts';
import { placeholders } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { currentRegistrations } from './current.ts';
import { cuiDigits, dobDateOnly, normPersonName, withoutZeros } from './folding.ts';
import { grouped, read } from './reading.ts';
import { readPeople } from './representatives.ts';
import { caenNameSql, officeAddress } from './sheet.ts';

/** The register's state of many firms, an entry for each code of 2 to 10 digits. */
export async function verifyCuiBatch(cuiList: (string | number)[]): Promise<OnrcBatchEntry[]> {
  // Different spellings of a code fall together here, so "RO123" and 123 give one entry, and codes
  // of the wrong length give none. Callers must match answers by cui, not by position in their
  // list.
  const codes = [...new Set(cuiList.map(cuiDigits))].filter((code) => /^\d{2,10}$/.test(code));
  if (codes.length === 0) return [];
  // Each code is looked up as written and without padding zeros, because the register may hold
  // either form.
  const current = await currentRegistrations([...new Set(codes.flatMap(withoutZeros))]);
  const numbers = [...current.values()].map((firm) => firm.cod_inmatriculare);
  // Activities are essential: if reading them fails, the whole batch fails. Representatives come
  // back empty instead.
  const [activities, people] = await Promise.all([readActivities(numbers), readRepresentatives(numbers)]);

  return codes.map((cui) => {
    // The form as written wins over the one without zeros. The entry still carries the code that
    // was asked for, whichever of them matched.
    const firm = withoutZeros(cui)
      .map((code) => current.get(code))
      .find(Boolean);
    if (!firm) return missing(cui);
    const { stari, stare_cod, stare, is_active, is_negative } = firm;
    return {
      cui,
      found: true,
      denumire: firm.denumire,
      cod_inmatriculare: firm.cod_inmatriculare,
      data_inmatriculare: firm.data_inmatriculare,
      sediu: officeAddress(firm),
      judet: firm.adr_judet || null,
      localitate: firm.adr_localitate || null,
      stare_onrc: stare,
      stare_cod,
      stari,
      is_active,
      has_negative_status: is_negative,
      caen: (activities.get(firm.cod_inmatriculare) ?? []).map(({ cod, denumire }) => ({ cod, denumire })),
      reprezentanti: people.get(firm.cod_inmatriculare) ?? [],
    };
  });
}

/**
 * Has no reprezentanti at all, whereas a firm that was found has at least an empty list.
 */
function missing(cui: string): OnrcBatchEntry {
  return {
    cui,
    found: false,
    denumire: null,
    sediu: null,
    stare_onrc: null,
    stare_cod: null,
    stari: [],
    is_active: false,
    has_negative_status: false,
    cod_inmatriculare: null,
    caen: [],
  };
}

async function readActivities(numbers: string[]) {
  // An IN with an empty list is not valid SQL, so no numbers must mean no query.
  if (numbers.length === 0) return new Map<string, { cod: string; denumire: string | null }[]>();
  const rows = await read<{ cod_inmatriculare: string; cod: string; denumire: string | null }>(
    `SELECT c.cod_inmatriculare, TRIM(c.cod_caen) AS cod, ${caenNameSql} AS denumire FROM onrc_caen_autorizat c
     WHERE c.cod_inmatriculare IN (${placeholders(numbers)}) ORDER BY c.cod_inmatriculare, c.cod_caen, c.id`,
    numbers,
  );
  return grouped(rows, (row) => row.cod_inmatriculare);
}

/** A batch says whether firms are in good order even when nobody can say who leads them. */
async function readRepresentatives(numbers: string[]): Promise<Map<string, OnrcPersoana[]>> {
  try {
    // The await matters: a bare return would hand the rejected promise to the caller, past the
    // catch below.
    return await readPersons(numbers);
  } catch (error) {
    console.warn('[verifyCuiBatch reprezentanti]', messageOf(error));
    return new Map();
  }
}

/** Legal representatives by name, then those of sole traders; each name once. */
export async function readPersons(numbers: string[]): Promise<Map<string, OnrcPersoana[]>> {
  if (numbers.length === 0) return new Map();
  // The birth date is read only to mark people who lack one; the date itself is not passed on.
  type Person = OnrcPersoana & { cod_inmatriculare: string; data_nastere: string | null };
  const of = `WHERE cod_inmatriculare IN (${placeholders(numbers)})`;
  const lists = await Promise.all([
    read<Person>(
      `SELECT cod_inmatriculare, persoana_imputernicita AS nume, calitate, data_nastere FROM onrc_reprezentanti_legali ${of}
       ORDER BY persoana_imputernicita, id`,
      numbers,
    ),
    read<Person>(
      `SELECT cod_inmatriculare, nume, calitate, data_nastere FROM onrc_reprezentanti_if ${of} ORDER BY nume, id`,
      numbers,
    ),
  ]);
  const people = new Map<string, OnrcPersoana[]>();
  // Flattening keeps the legal representatives ahead of those from the second table. Firms without
  // rows get no key, so callers need a default.
  for (const [number, own] of grouped(lists.flat(), (row) => row.cod_inmatriculare)) {
    const byName = new Map<string, OnrcPersoana>();
    for (const { nume, calitate, data_nastere: born } of own) {
      const person = { nume, calitate: calitate || null };
      // The first row of a name decides its function and its mark for a missing birth date; later
      // rows of that name are dropped, even with another function. Rows without a name are
      // skipped.
      if (nume && !byName.has(nume))
        byName.set(nume, born ? person : { ...person, fara_data_nasterii: true });
    }
    people.set(number, [...byName.values()]);
  }
  return people;
}

interface Representative {
  persoana_imputernicita: string;
  data_nastere: string;
  localitate_nastere: string | null;
  calitate: string | null;
}

/**
 * The partners that share a legal representative with a company, or are his own sole trade. A person is a name and a birth date; birth places
 * are written in too many ways to tell anything.
 */
export async function getPartnersSharingAdministrator(
  selfCui: string | number,
  partnerCuis: (string | number)[],
): Promise<OnrcAdminMatch[]> {
  const self = cuiDigits(selfCui);
  // The company itself is taken out of its partners, or it would match all of its own people.
  const partners = [...new Set(partnerCuis.map(cuiDigits))].filter((code) => code && code !== self);
  if (!self || partners.length === 0) return [];
  const own = new Map<string, Representative>();
  for (const person of await representativesOf([self])) {
    const key = personKey(person);
    // People without a key are left out, as two unknown birth dates would otherwise look like the
    // same person.
    if (key && !own.has(key)) own.set(key, person);
  }
  if (own.size === 0) return [];

  // Kept outside the loop so that a pair already found in one slice is not added again from a
  // later one.
  const matches = new Map<string, OnrcAdminMatch>();
  for await (const slice of slicesInTurns(partners)) {
    for (const partner of await representativesOf(slice)) {
      const key = personKey(partner);
      const person = key && own.get(key);
      // Partner and person together make a match. Someone with two functions at one partner
      // appears once, with the function read first, but appears again for each other partner.
      const match = `${partner.cui} ${key}`;
      if (!person || matches.has(match)) continue;
      // Name, birth date and birth place are as the company's own record has them; the partner's
      // spelling may differ in case, marks or punctuation.
      matches.set(match, {
        cui_partener: partner.cui,
        denumire_partener: partner.denumire,
        cod_inmatriculare_partener: partner.cod_inmatriculare,
        admin_nume: person.persoana_imputernicita,
        admin_data_nastere: person.data_nastere,
        admin_localitate_nastere: person.localitate_nastere,
        calitate_self: person.calitate,
        calitate_partner: partner.calitate,
      });
    }
  }
  return [...matches.values()];
}

/** Empty when the person can't be told from namesakes. */
export function personKey(person: { persoana_imputernicita: string; data_nastere: string | null }): string {
  // "Ană-Maria P." born "1980-05-01 00:00:00" becomes "ANA MARIA P|1980-05-01", the same as "ANA
  // MARIA P" born "1980-05-01".
  const [name, born] = [normPersonName(person.persoana_imputernicita), dobDateOnly(person.data_nastere)];
  return name && born ? `${name}|${born}` : '';
}

/** Who leads the firms today: who led one before it moved to another county shares nothing with it. */
async function representativesOf(codes: string[]) {
  const firms = [...(await currentRegistrations(codes)).values()];
  if (firms.length === 0) return [];
  const numbers = firms.map(({ cod_inmatriculare }) => cod_inmatriculare);
  // Comparing with <> '' also drops NULL in SQL, which is why Representative can declare name and
  // birth date as plain strings.
  const people = await readPeople<Representative & { cod_inmatriculare: string }>(({ table, name }) => ({
    sql: `SELECT cod_inmatriculare, ${name} AS persoana_imputernicita, data_nastere, localitate_nastere, calitate
      FROM ${table}
      WHERE cod_inmatriculare IN (${placeholders(numbers)}) AND ${name} <> '' AND data_nastere <> ''`,
    values: numbers,
  }));
  // Functions that isPractitioner accepts count neither for the company nor for its partners,
  // since both sides are read here.
  const led = grouped(
    people.filter(({ calitate }) => !isPractitioner(calitate)),
    (person) => person.cod_inmatriculare,
  );
  // People's rows know only the registration number, so the company code and name are put back
  // from the firm. Firms with nobody left add nothing.
  return firms.flatMap(({ cui, denumire, cod_inmatriculare }) =>
    (led.get(cod_inmatriculare) ?? []).map((person) => ({ ...person, cui: cui ?? '', denumire })),
  );
}
