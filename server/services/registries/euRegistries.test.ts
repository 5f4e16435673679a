import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  type ForeignCompany,
  foreignCompanies,
  startEuRegistries,
} from '../../../test/peers/euRegistries.ts';
import type { PeerFault } from '../../../test/peers/peer.ts';
import { settings } from '../../config/settings.ts';
import { searchCompanies } from './euRegistries.ts';

let registries: Awaited<ReturnType<typeof startEuRegistries>>;
const harbours = Array.from({ length: 12 }, (_, i): ForeignCompany => {
  const id = `0000000${i}`;
  return {
    country: 'GB',
    name: `OLD HARBOUR ${i}`,
    id,
    city: 'Hull',
    street: '1',
    led: [['COX, Ann', 'director']],
  };
});

beforeAll(async () => {
  registries = await startEuRegistries([...foreignCompanies, ...harbours]);
  const { url } = registries;
  Object.assign(settings.outside, { frRegistry: url, companiesHouse: url, gleif: url, timeoutScale: 0.1 });
});
beforeEach(() => {
  Object.assign(registries, { fault: null, nextFaults: [], asked: [] });
  settings.companiesHouseKey = 'a key';
});
afterAll(() => registries.close());

test('France tells who leads a company, persons without their surname', async () => {
  const { results, ...answer } = await searchCompanies({ country: 'fr', q: ' trois ' });
  expect(answer).toEqual({ provider: 'FR', country: 'FR', hasOfficers: true });
  expect(results[0]).toEqual({
    name: 'BOULANGERIE DES TROIS PONTS',
    regId: '812345676',
    lei: null,
    country: 'FR',
    status: 'Activă',
    legalForm: '5499',
    activity: '10.71C',
    address: '12 RUE DES FORGES 69003 LYON',
    officers: [
      { name: 'Jeanne M.', role: 'Gérant', birthYear: '1978', masked: true },
      { name: 'FINANCIERE DU RHONE', role: 'Associé' },
    ],
    sourceUrl: 'https://annuaire-entreprises.data.gouv.fr/entreprise/812345676',
  });
  expect(results[1]).toMatchObject({ status: 'Închisă', officers: [] });
});

test('the United Kingdom tells the officers of the first five; what cannot be read of one is left out', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  registries.nextFaults = [null, 'error page'];
  const { results } = await searchCompanies({ country: 'GB', q: 'old harbour' });
  expect(results).toHaveLength(10);
  const led = results.map(({ officers }) => officers.length);
  expect(led.slice(0, 5).sort()).toEqual([0, 1, 1, 1, 1]);
  expect(led.slice(5)).toEqual([0, 0, 0, 0, 0]);

  const [tea] = (await searchCompanies({ country: 'GB', q: 'tea' })).results;
  expect(tea).toMatchObject({
    status: 'active',
    officers: [{ name: 'WHITCOMBE, Alan', role: 'director', birthYear: '1969' }],
  });
});

test('every other country is looked up in the register of the world', async () => {
  const { results, ...answer } = await searchCompanies({ country: 'GR', q: 'olive' });
  expect(answer).toEqual({ provider: 'GLEIF', country: 'GR', hasOfficers: false });
  expect(results).toMatchObject([
    { name: 'AEGEAN OLIVE TRADING S.A.', regId: '123456701000', address: 'Akti 12 Chania GR', officers: [] },
  ]);
});

test.each([
  ['RO', 'Alfa', 'Țară neacceptată.', {}],
  ['FR', ' a ', 'Termenul de căutare trebuie să aibă minim 2 caractere.', {}],
  ['GB', 'Alfa', /cheie API gratuită Companies House/, { code: 'MISSING_KEY' }],
])('a search in %s for "%s" is refused before anybody is asked', async (country, q, told, details) => {
  settings.companiesHouseKey = null;
  const message: unknown = typeof told === 'string' ? told : expect.stringMatching(told);
  await expect(searchCompanies({ country, q })).rejects.toMatchObject({ status: 400, message, details });
  expect(registries.asked).toEqual([]);
});

test.each<[PeerFault]>([['silent'], ['too many'], ['error page'], ['error object'], ['half']])(
  'a register that is %s fails the search: it has not said that there is no such company',
  async (fault) => {
    registries.fault = fault;
    const searches = ['FR', 'GB', 'DE'].map((country) => searchCompanies({ country, q: 'Alfa' }));
    const failures = (await Promise.allSettled(searches)).map((one) => 'reason' in one && String(one.reason));
    expect(failures).toEqual(Array(3).fill(expect.stringMatching(/^OutsideError/)));
  },
);
