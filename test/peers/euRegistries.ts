/*
 * Serves three company registers from one table of companies, which the search routes filter by
 * country and part of the name. An entry function per register then turns the matches into that
 * register's own field names and words. The British routes also pass through a wrapper that
 * demands a sign-in and puts the result under `items`. Nothing changes between requests, so they
 * can come in any order.
 */
import { startPeer, type Answer, type Asked } from './peer.ts';

/** A company abroad. `led` are [name, role, year of birth] of its officers; the French write the surname last. */
export interface ForeignCompany {
  country: string;
  name: string;
  /** Its national number. */
  id: string;
  /**
   * Only the world register's entries carry it; when it is missing, JSON leaves the field out.
   */
  lei?: string;
  city: string;
  street: string;
  /**
   * Each register has its own word for this: "C", "dissolved" or "INACTIVE". A company without it
   * counts as active.
   */
  closed?: boolean;
  /**
   * In the French entries the year of birth decides the kind of officer: with one it is a person,
   * without one a legal entity.
   */
  led?: [name: string, role: string, born?: number][];
}

/**
 * Some names share a word, so one search brings several results: "trois" finds an open and a
 * closed French company, "harbour" two British ones.
 */
export const foreignCompanies: ForeignCompany[] = [
  {
    country: 'FR',
    name: 'BOULANGERIE DES TROIS PONTS',
    id: '812345676',
    city: 'LYON',
    street: 'RUE DES FORGES',
    led: [
      ['Jeanne Marchand', 'Gérant', 1978],
      ['FINANCIERE DU RHONE', 'Associé'],
    ],
  },
  {
    country: 'FR',
    name: 'TROIS VALLEES BOIS',
    id: '398765432',
    city: 'GRENOBLE',
    street: 'RUE HAUTE',
    closed: true,
  },
  {
    country: 'GB',
    name: 'HARBOUR TEA TRADING LTD',
    id: '07654321',
    city: 'Bristol',
    street: '4 Quay Street',
    led: [['WHITCOMBE, Alan', 'director', 1969]],
  },
  { country: 'GB', name: 'HARBOUR LIGHT MEDIA LTD', id: '09876543', city: 'Leeds', street: '12 Mill Lane' },
  {
    country: 'DE',
    name: 'Rheintal Maschinenbau GmbH',
    id: 'HRB 45678',
    lei: '529900EXAMPLE0000101',
    city: 'Köln',
    street: 'Hafenstraße 7',
  },
  {
    country: 'GR',
    name: 'AEGEAN OLIVE TRADING S.A.',
    id: '123456701000',
    lei: '213800EXAMPLE0000202',
    city: 'Chania',
    street: 'Akti 12',
  },
];

/** The registers of France, of the United Kingdom and of the world: their paths differ, so one server is all three. */
export function startEuRegistries(companies = foreignCompanies, port?: number) {
  // Ignores case and matches anywhere in the name. A missing search text counts as empty and so
  // matches every company of the country, while an empty country matches none in the list above.
  const found = (country: string, part: string | null) =>
    companies.filter(
      (one) => one.country === country && one.name.toLowerCase().includes((part ?? '').toLowerCase()),
    );
  // Officers are looked up by number alone, whatever the country. Every such list ends with a
  // secretary who has resigned, even for an unknown number, so a client that wants current
  // officers has to look at `resigned_on`.
  return startPeer(
    {
      'GET /search': ({ query }) => ({ json: { results: found('FR', query.get('q')).map(frenchEntry) } }),
      'GET /search/companies': british(({ query }) => found('GB', query.get('q')).map(britishEntry)),
      'GET /company/:id/officers': british(({ params }) => [
        ...(companies.find(({ id }) => id === params.id)?.led ?? []).map(([name, officer_role, year]) => ({
          name,
          officer_role,
          date_of_birth: { year, month: 5 },
        })),
        { name: 'GONE, Peter', officer_role: 'secretary', resigned_on: '2019-04-01' },
      ]),
      'GET /api/v1/lei-records': ({ query }) => ({
        json: {
          data: found(
            query.get('filter[entity.legalAddress.country]') ?? '',
            query.get('filter[entity.legalName]'),
          ).map(worldEntry),
        },
      }),
    },
    port,
  );
}

/**
 * Any header that starts with "Basic " will do, as the key in it is not compared. `items` runs
 * only after that check.
 */
function british(items: (asked: Asked) => object[]) {
  return (asked: Asked): Answer =>
    asked.headers.authorization?.startsWith('Basic ')
      ? { json: { items: items(asked) } }
      : { status: 401, json: { error: 'Invalid Authorization' } };
}

/**
 * The last word of a person's name becomes the surname and the rest the first names: "Jeanne
 * Marchand" gives `prenoms` "Jeanne" and `nom` "Marchand". A legal entity keeps its name whole in
 * `denomination`.
 */
function frenchEntry({ name, id, city, street, closed, led = [] }: ForeignCompany) {
  return {
    siren: id,
    nom_complet: name,
    etat_administratif: closed ? 'C' : 'A',
    nature_juridique: '5499',
    activite_principale: '10.71C',
    siege: { numero_voie: '12', libelle_voie: street, code_postal: '69003', libelle_commune: city },
    dirigeants: led.map(([officer, qualite, born]) =>
      born
        ? {
            type_dirigeant: 'personne physique',
            prenoms: officer.split(' ').slice(0, -1).join(' '),
            nom: officer.split(' ').at(-1),
            annee_de_naissance: String(born),
            qualite,
          }
        : { type_dirigeant: 'personne morale', denomination: officer, qualite },
    ),
    complements: { collectivite_territoriale: null },
  };
}

function britishEntry({ name, id, city, street, closed }: ForeignCompany) {
  return {
    title: name,
    company_number: id,
    company_status: closed ? 'dissolved' : 'active',
    company_type: 'ltd',
    address_snippet: `${street}, ${city}`,
  };
}

function worldEntry({ name, id, lei, city, street, country, closed }: ForeignCompany) {
  return {
    attributes: {
      lei,
      entity: {
        legalName: { name },
        registeredAs: id,
        status: closed ? 'INACTIVE' : 'ACTIVE',
        legalForm: { id: '2HBR' },
        legalAddress: { addressLines: [street], city, country, postalCode: null },
      },
    },
  };
}
