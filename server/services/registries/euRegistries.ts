/*
 * Looks companies up by name in the registers of other European countries and brings the answers
 * to one shape. `searchCompanies` checks the country and the term, then runs one of three
 * searches, picked by the provider that `COUNTRIES` gives. Each search gets its records through
 * `listOf` and maps them, with absent values turned into null, '—' or an empty list. Bad input and
 * a missing British key end as a `Refusal`, a reply without the expected list as an
 * `OutsideError`. Only the request for British officers may fail without failing the search.
 */
import type {
  EuCompany,
  EuOfficer,
  EuRegistryAnswer,
  EuRegistryCountry,
} from '../../../contract/euRegistries.ts';
import { acceptedJson, OutsideError } from '../../base/outside/httpClient.ts';
import {
  noteFailure,
  outsideService,
  type OutsideService,
  type ServiceRequest,
} from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { recordOf, textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';

/** Greece is GR here, as the world's register writes it. Romania has its own trade register. */
export const COUNTRIES: EuRegistryCountry[] = [
  { code: 'FR', name: 'Franța', provider: 'FR' },
  { code: 'GB', name: 'Marea Britanie (UK)', provider: 'GB' },
  { code: 'AT', name: 'Austria', provider: 'GLEIF' },
  { code: 'BE', name: 'Belgia', provider: 'GLEIF' },
  { code: 'BG', name: 'Bulgaria', provider: 'GLEIF' },
  { code: 'HR', name: 'Croația', provider: 'GLEIF' },
  { code: 'CY', name: 'Cipru', provider: 'GLEIF' },
  { code: 'CZ', name: 'Cehia', provider: 'GLEIF' },
  { code: 'DK', name: 'Danemarca', provider: 'GLEIF' },
  { code: 'EE', name: 'Estonia', provider: 'GLEIF' },
  { code: 'FI', name: 'Finlanda', provider: 'GLEIF' },
  { code: 'DE', name: 'Germania', provider: 'GLEIF' },
  { code: 'GR', name: 'Grecia', provider: 'GLEIF' },
  { code: 'HU', name: 'Ungaria', provider: 'GLEIF' },
  { code: 'IE', name: 'Irlanda', provider: 'GLEIF' },
  { code: 'IT', name: 'Italia', provider: 'GLEIF' },
  { code: 'LV', name: 'Letonia', provider: 'GLEIF' },
  { code: 'LT', name: 'Lituania', provider: 'GLEIF' },
  { code: 'LU', name: 'Luxemburg', provider: 'GLEIF' },
  { code: 'MT', name: 'Malta', provider: 'GLEIF' },
  { code: 'NL', name: 'Olanda', provider: 'GLEIF' },
  { code: 'PL', name: 'Polonia', provider: 'GLEIF' },
  { code: 'PT', name: 'Portugalia', provider: 'GLEIF' },
  { code: 'SK', name: 'Slovacia', provider: 'GLEIF' },
  { code: 'SI', name: 'Slovenia', provider: 'GLEIF' },
  { code: 'ES', name: 'Spania', provider: 'GLEIF' },
  { code: 'SE', name: 'Suedia', provider: 'GLEIF' },
];

/**
 * Sent to each register as the page size and applied again with `slice`, so a longer reply still
 * yields at most ten companies.
 */
const most = 10;
/** British companies whose officers are read too; each costs a request. */
const mostWithOfficers = 5;

const timeout = 15_000;
/**
 * `address` is a function here and below, so the setting is read when that function runs, not when
 * this module loads.
 */
const france = outsideService({
  name: 'Registrul Franței',
  address: () => settings.outside.frRegistry,
  timeout,
});
const britain = outsideService({
  name: 'Companies House',
  address: () => settings.outside.companiesHouse,
  timeout,
});
const world = outsideService({ name: 'GLEIF', address: () => settings.outside.gleif, timeout });

/** Where people look a company up. */
const publicPages = {
  france: 'https://annuaire-entreprises.data.gouv.fr/entreprise/',
  britain: 'https://find-and-update.company-information.service.gov.uk/company/',
  britishKeys: 'https://developer.company-information.service.gov.uk',
  world: 'https://search.gleif.org/#/record/',
};

/** Companies of another country by name. Whatever the caller did wrong is a Refusal. */
export async function searchCompanies(search: { country: string; q: string }): Promise<EuRegistryAnswer> {
  // Only case is forgiven: 'fr' finds FR, while ' fr' with a blank is refused.
  const country = COUNTRIES.find(({ code }) => code === search.country.toUpperCase());
  if (!country) throw new Refusal(400, 'Țară neacceptată.');
  // Trimmed before it is measured: ' a ' counts as one character and is refused.
  const q = search.q.trim();
  if (q.length < 2) throw new Refusal(400, 'Termenul de căutare trebuie să aibă minim 2 caractere.');

  const { code, provider } = country;
  // A provider added to `COUNTRIES` needs its search in this table too. The French and British
  // searches ignore `code`, as each serves one country.
  const results = await { FR: searchFrance, GB: searchBritain, GLEIF: searchWorld }[provider](q, code);
  // Tells an empty officer list that means "none found" from a register that is not asked for
  // officers at all.
  return { provider, country: code, hasOfficers: provider !== 'GLEIF', results };
}

async function searchFrance(q: string): Promise<EuCompany[]> {
  const query = new URLSearchParams({ q, page: '1', per_page: String(most) });
  const found = await listOf(france, `/search?${query.toString()}`, 'results');
  return found.slice(0, most).map((one) => {
    const seat = recordOf(one.siege);
    // Null rather than empty text, and `sourceUrl` follows it: without a number there is no link.
    const siren = textOf(one.siren) || null;
    // 'A' and 'C' get a Romanian label, another value is shown as received ('X' stays 'X'), and an
    // empty one becomes null.
    const state = textOf(one.etat_administratif);
    return {
      name: textOf(one.nom_complet) || textOf(one.nom_raison_sociale) || '—',
      regId: siren,
      lei: null,
      country: 'FR',
      status: { A: 'Activă', C: 'Închisă' }[state] ?? (state || null),
      legalForm: recordOf(one.complements).collectivite_territoriale
        ? 'Colectivitate'
        : textOf(one.nature_juridique) || null,
      activity: textOf(one.activite_principale) || null,
      address: joined(
        ['numero_voie', 'type_voie', 'libelle_voie', 'code_postal', 'libelle_commune'].map(
          (part) => seat[part],
        ),
      ),
      officers: recordsOf(one.dirigeants)
        .map(frenchOfficer)
        .filter(({ name }) => name !== ''),
      sourceUrl: siren && publicPages.france + siren,
    };
  });
}

/** The surname of a person never leaves the server in full. */
function frenchOfficer(officer: Record<string, unknown>): EuOfficer {
  const role = textOf(officer.qualite) || null;
  const surname = textOf(officer.nom).trim();
  // A company holding an office is named in full. If both its names are empty the result is '',
  // which `searchFrance` filters out, whereas a person without a name becomes '—' and stays.
  if (officer.type_dirigeant === 'personne morale') {
    return { name: textOf(officer.denomination) || surname, role };
  }
  // Spreading splits by code points, so a character made of two code units is not cut in half.
  // 'Marie' with the surname 'Durand' becomes 'Marie D.'; an empty surname stays empty and is
  // dropped by the filter.
  const initial = surname && `${[...surname][0]?.toUpperCase() ?? ''}.`;
  return {
    name: [textOf(officer.prenoms).trim(), initial].filter(Boolean).join(' ') || '—',
    role,
    birthYear: yearOf(officer.annee_de_naissance),
    masked: true,
  };
}

async function searchBritain(q: string): Promise<EuCompany[]> {
  const key = settings.companiesHouseKey;
  if (!key) {
    const told =
      'Pentru Marea Britanie e nevoie de o cheie API gratuită Companies House. ' +
      `Setați COMPANIES_HOUSE_API_KEY în server/.env (înregistrare gratuită la ${publicPages.britishKeys}).`;
    // The code sets this refusal apart from the other 400s here, which carry none.
    throw new Refusal(400, told, { code: 'MISSING_KEY' });
  }
  // Basic authentication with the key as user name and an empty password, hence the colon after
  // it. The officer requests reuse these headers.
  const headers = {
    Authorization: `Basic ${Buffer.from(`${key}:`).toString('base64')}`,
    Accept: 'application/json',
  };
  const query = new URLSearchParams({ q, items_per_page: String(most) });
  const items = await listOf(britain, `/search/companies?${query.toString()}`, 'items', { headers });
  // Officers are asked for side by side, and `Promise.all` keeps the order of the register. It
  // would reject on the first failure, but `britishOfficers` catches its own. Ten companies found
  // cost six calls: the search and five for officers.
  return Promise.all(
    items.slice(0, most).map(async (item, place) => {
      const number = textOf(item.company_number) || null;
      return {
        name: textOf(item.title) || '—',
        regId: number,
        lei: null,
        country: 'GB',
        status: textOf(item.company_status) || null,
        legalForm: textOf(item.company_type) || null,
        activity: null,
        address: textOf(item.address_snippet) || null,
        officers: number && place < mostWithOfficers ? await britishOfficers(number, headers) : [],
        sourceUrl: number && publicPages.britain + encodeURIComponent(number),
      };
    }),
  );
}

/** Best effort: a company is worth showing without them. */
async function britishOfficers(number: string, headers: Record<string, string>): Promise<EuOfficer[]> {
  try {
    // The limit of twenty applies before the filter below, so resigned officers take up places and
    // fewer may be left.
    const path = `/company/${encodeURIComponent(number)}/officers?items_per_page=20`;
    return (await listOf(britain, path, 'items', { headers }))
      .filter((officer) => !officer.resigned_on && textOf(officer.name) !== '')
      .map((officer) => {
        // Of the date of birth only the year is passed on. It is made text because `yearOf` may
        // return a number, and null is kept apart so that it does not become 'null'.
        const year = yearOf(recordOf(officer.date_of_birth).year);
        return {
          name: textOf(officer.name),
          role: textOf(officer.officer_role) || null,
          birthYear: year === null ? null : String(year),
        };
      });
  } catch (error) {
    // The empty list keeps the company in the results, shown as one without officers.
    noteFailure(`[EU registries] ${number}:`, error);
    return [];
  }
}

/**
 * Serves all the countries without a search of their own here, so the country must be part of the
 * query.
 */
async function searchWorld(q: string, country: string): Promise<EuCompany[]> {
  const query = new URLSearchParams({
    'filter[entity.legalName]': q,
    'filter[entity.legalAddress.country]': country,
    'page[size]': String(most),
  });
  const headers = { Accept: 'application/vnd.api+json' };
  const data = await listOf(world, `/api/v1/lei-records?${query.toString()}`, 'data', { headers });
  return data.slice(0, most).map(({ attributes }) => {
    const { lei, entity } = recordOf(attributes);
    const company = recordOf(entity);
    const address = recordOf(company.legalAddress);
    // Spread into `joined` below, so it must be an array: undefined would throw there, and text
    // would fall apart into characters.
    const lines = Array.isArray(address.addressLines) ? address.addressLines : [];
    return {
      name: textOf(recordOf(company.legalName).name) || '—',
      regId: textOf(company.registeredAs) || null,
      lei: textOf(lei) || null,
      country: textOf(address.country) || country,
      status: textOf(company.status) || null,
      legalForm: textOf(recordOf(company.legalForm).id) || null,
      activity: null,
      address: joined([...lines, address.postalCode, address.city, address.country]),
      officers: [],
      sourceUrl: textOf(lei) ? publicPages.world + textOf(lei) : null,
    };
  });
}

/**
 * The way every request here takes. An empty list is a valid answer, meaning nothing was found; a
 * field that is absent or no array throws.
 */
async function listOf(
  service: OutsideService,
  path: string,
  field: string,
  request?: ServiceRequest,
): Promise<Record<string, unknown>[]> {
  const reply = await service.call(path, request);
  const list = recordOf(acceptedJson(reply, service.name))[field];
  if (Array.isArray(list)) return recordsOf(list);
  // Whatever else came must not read as "no such company".
  throw new OutsideError(`${service.name} a trimis altceva decât datele cerute.`, { failure: 'unusable' });
}

/**
 * For nested lists such as `dirigeants`, whose absence is no error and gives an empty list, unlike
 * in `listOf`.
 */
function recordsOf(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.map(recordOf) : [];
}

/**
 * Numbers become text first, so a house number sent as 12 is kept: [12, 'RUE', '', '75001'] gives
 * '12 RUE 75001'. Null when nothing is left.
 */
function joined(parts: unknown[]): string | null {
  return (
    parts
      .map((part) => (typeof part === 'number' ? String(part) : textOf(part)))
      .filter(Boolean)
      .join(' ') || null
  );
}

/**
 * Keeps the year as it came, number or text; empty text and other types become null.
 */
function yearOf(value: unknown): string | number | null {
  return typeof value === 'number' || (typeof value === 'string' && value !== '') ? value : null;
}
