/*
 * Runs the courts' search, the lookup by number and the comparison of snapshots against a local
 * peer that stands in for both services. Each test sets the cases or the fault on the shared
 * `courts` object, calls the module, then reads the answer or the requests noted in
 * `courts.asked`. The module's own memory of searches is not emptied between tests, so a name that
 * one test has searched with success may be answered without a request in another.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { courtCases, fault, startCourts, type CourtCase } from '../../../test/peers/courts.ts';
import type { PeerFault } from '../../../test/peers/peer.ts';
import { settings } from '../../config/settings.ts';
import {
  buildQueryCandidates,
  buildQueryName,
  diffSnapshots,
  dosarSnapshot,
  getDosarByNumar,
  ICCJ_INSTITUTIE,
  parseDosare,
  searchDosare,
} from './portalJust.ts';

let courts: Awaited<ReturnType<typeof startCourts>>;

beforeAll(async () => {
  courts = await startCourts();
});
// Tests overwrite these fields and addresses freely, so all are put back here. `asked` must start
// empty, because several tests count requests.
beforeEach(() => {
  Object.assign(courts, { fault: null, nextFaults: [], asked: [], cases: courtCases });
  settings.outside.just = courts.url;
  settings.outside.iccj = courts.url;
  settings.outside.timeoutScale = 1;
});
afterAll(() => courts.close());

const numbers = async (name: string, raw = false) =>
  (await searchDosare(name, { raw })).dosare.map(({ numar, institutie }) => `${numar} ${institutie}`);
/**
 * The portal gets the name inside its XML body, the supreme court in the `parte` parameter. A body
 * without `numeParte` is therefore taken for a request to the supreme court.
 */
const namesAsked = () =>
  courts.asked.map(({ body, query }) => /<numeParte>([^<]*)/.exec(body)?.[1] ?? `ICCJ ${query.get('parte')}`);
const caseOf = (numar: string, more: Partial<CourtCase> = {}): CourtCase => ({
  numar,
  institutie: 'TribunalulCLUJ',
  parti: [['ALFA BETA SRL']],
  ...more,
});

// A candidate needs three letters, so "AB" leaves none. "S.C. " before "ALFA BETA" also passes for
// initials, which adds the sole trader's phrase made of all words after the first; with "ALFA"
// alone nothing follows, and no second candidate arises.
test.each([
  ['S.C. ALFA S.R.L.', 'ALFA', ['ALFA']],
  ['SC Ținta și Fiii, S.R.L', 'Tinta si Fiii', ['Tinta si Fiii']],
  ['Societatea Comercială ALFA - S. A.', 'ALFA', ['ALFA']],
  ['S.C. ALFA BETA S.R.L.', 'ALFA BETA', ['ALFA BETA', 'BETA PERSOANA FIZICA AUTORIZATA']],
  [
    'IONESCU A.B. ANA-MARIA PERSOANĂ FIZICĂ AUTORIZATĂ',
    'IONESCU ANA-MARIA',
    ['IONESCU ANA-MARIA', 'ANA-MARIA PERSOANA FIZICA AUTORIZATA'],
  ],
  ['Pop Ion Întreprindere  Individuală', 'Pop Ion', ['Pop Ion', 'Ion INTREPRINDERE INDIVIDUALA']],
  ['S.C.ALFA S.R.L.', 'ALFA', ['ALFA']],
  ['SC AB SRL', 'AB', []],
])('%s is looked for as %s', (denumire, name, candidates) => {
  expect(buildQueryName(denumire)).toBe(name);
  expect(buildQueryCandidates(denumire)).toEqual(candidates);
});

describe('a search', () => {
  it('brings the cases of both services, the supreme court first, then the latest', async () => {
    // "BETA & ALFA" and "ALFABETAR" would both pass the module's own filter by party, so they stay
    // out only because the portal, asked for the phrase "ALFA BETA", does not return them.
    courts.cases = [
      caseOf('1/1/2020', { dataModificare: '2024-01-01T00:00:00' }),
      caseOf('1/1/2020', { institutie: 'CurteadeApelCLUJ', data: '2025-01-01T00:00:00' }),
      caseOf('2/1/2020', {
        parti: [['BETA & ALFA SRL', 'Reclamant']],
        dataModificare: '2023-01-01T00:00:00',
      }),
      caseOf('3/1/2020', { parti: [['ALFABETAR SRL']], dataModificare: '2026-01-01T00:00:00' }),
      caseOf('9/1/2020', { institutie: ICCJ_INSTITUTIE }),
    ];
    // Cases are told apart by number and court together, so 1/1/2020 stands here twice. The one of
    // 2025 precedes the one changed in 2024.
    expect(await numbers('ALFA BETA SRL')).toEqual([
      `9/1/2020 ${ICCJ_INSTITUTIE}`,
      '1/1/2020 CurteadeApelCLUJ',
      '1/1/2020 TribunalulCLUJ',
    ]);
  });

  it('keeps what each service tells of a case', async () => {
    const { query, total, dosare } = await searchDosare('Metal Global Impex SRL');
    expect([query, total]).toEqual(['Metal Global Impex', 2]);
    // What the portal leaves out must come as null: `toEqual` would not take undefined for it.
    expect(dosare[0]).toEqual({
      numar: '18230/299/2023',
      numarVechi: null,
      data: '2023-06-05T00:00:00',
      institutie: 'JudecatoriaSECTORUL1BUCURESTI',
      departament: null,
      categorie: 'Litigii cu profesioniştii',
      stadiu: 'Fond',
      obiect: 'pretenţii',
      dataModificare: '2025-03-20T00:00:00',
      parti: [
        { nume: 'METAL GLOBAL IMPEX SRL', calitate: 'Pârât' },
        { nume: 'FERONERIE NAPOCA SRL', calitate: 'Reclamant' },
      ],
      sedinte: [
        {
          data: '2024-05-14T00:00:00',
          ora: '09:00',
          complet: 'C7',
          solutie: 'Admite cererea',
          solutieSumar: 'Obligă pârâta la plata sumei de 48.210 lei.',
          dataPronuntare: '2024-05-14T00:00:00',
        },
      ],
      caiAtac: [{ tip: 'Apel', parte: 'METAL GLOBAL IMPEX SRL', data: '2024-06-20T00:00:00' }],
    });
    const [supreme] = (await searchDosare('Rapid Construct Sud SRL')).dosare;
    // The supreme court sends a single date for a case, which serves as `dataModificare` too.
    expect(supreme).toMatchObject({
      numar: '2210/3/2021',
      stadiu: 'Recurs',
      dataModificare: '2023-01-19',
      parti: [{ nume: 'Rapid Construct Sud SRL', calitate: 'Recurent' }, { calitate: 'Intimat' }],
      sedinte: [{ solutie: 'Respins', solutieSumar: 'Respinge recursul ca nefondat.' }],
    });
  });

  it('sends a typed name without its marks, and nothing at all for two letters', async () => {
    // The case is written with a cedilla and the search with a comma below; both marks fall away,
    // so the two still match.
    courts.cases = [caseOf('5/1/2020', { parti: [['ŞERBAN TEODOR']] })];
    expect(await numbers(' Șerban ', true)).toEqual(['5/1/2020 TribunalulCLUJ']);
    // Both services are asked at the same time, so the order of arrival is not fixed and the names
    // are sorted.
    expect(namesAsked().sort()).toEqual(['ICCJ Serban', 'Serban']);
    courts.asked = [];
    expect(await searchDosare('SC AB SRL')).toMatchObject({ query: 'AB', total: 0, dosare: [] });
    expect(courts.asked).toEqual([]);
  });

  it('is remembered for six hours, but only when everybody answered', async () => {
    // Only the clock is faked; real timers must go on for the requests and their timeouts.
    vi.useFakeTimers({ toFake: ['Date'] });
    settings.outside.iccj = 'http://127.0.0.1:2';
    expect(await numbers('Spații Birouri Avram SRL')).toHaveLength(1);
    settings.outside.iccj = courts.url;
    courts.asked = [];
    // The steps add up to 0, 5 and 11 hours. The first asks again, since the search without the
    // supreme court was not kept; the second is answered from memory; the third is past six hours
    // and asks once more. That makes two requests to the portal.
    for (const after of [0, 5, 6]) {
      vi.setSystemTime(Date.now() + after * 3_600_000);
      expect(await numbers('Spații Birouri Avram SRL')).toHaveLength(1);
    }
    expect(namesAsked().filter((name) => name === 'Spatii Birouri Avram')).toHaveLength(2);
    vi.useRealTimers();
  });
});

describe('a portal that fails', () => {
  // Three is the first try and two retries. An answer that cannot be read fails in `parseDosare`,
  // outside the loop that retries.
  it.each<[PeerFault, number]>([
    ['closed', 3],
    ['half', 3],
    ['silent', 3],
    ['error page', 3],
    ['too many', 3],
    // These answer, and no second try would bring anything else.
    ['welcome page', 1],
    ['error object', 1],
  ])('as "%s" is asked %i times, and never reads as "no cases"', async (how, times) => {
    settings.outside.iccj = '';
    courts.fault = how;
    // A silent peer holds each of the three tries until its timeout.
    if (how === 'silent') settings.outside.timeoutScale = 0.02;
    await expect(searchDosare('Nova Agro Cereale SRL')).rejects.toThrow(
      times === 3
        ? `Eroare ${new URL(courts.url).host} — portalul instanțelor nu a putut fi interogat (timeout sau indisponibil). Încercați mai târziu.`
        : 'Portalul instanțelor a trimis altceva decât datele cerute.',
    );
    expect(courts.asked).toHaveLength(times);
  });

  it('leaves the cases of the supreme court, and is named', async () => {
    settings.outside.just = 'http://127.0.0.1:2';
    // One matching case of the supreme court is enough for a result; with none, the portal's
    // failure is thrown. In "Sud Ra" only "sud" is long enough to count as a word, and "sudra" is
    // not part of "Rapid Construct Sud SRL".
    expect(await searchDosare('Construct Sud')).toMatchObject({
      dosare: [{ numar: '2210/3/2021' }],
      surse_fara_raspuns: ['Portalul instanțelor'],
    });
    // Here the supreme court tells of somebody else.
    await expect(searchDosare('Sud Ra')).rejects.toThrow('portalul instanțelor');
    await expect(searchDosare('Nova Agro Cereale')).rejects.toMatchObject({ code: 'PORTAL_UNAVAILABLE' });
  });

  it('tells its own fault', async () => {
    // Elements are found whatever their namespace prefix, hence the change from `soap:` to `s:`.
    const xml = `<s:Envelope xmlns:s="x"><s:Body>${fault('Prea multe cereri').replaceAll('soap:F', 's:F')}</s:Body></s:Envelope>`;
    await expect(parseDosare(xml)).rejects.toThrow('Prea multe cereri');
  });
});

test('a case is found again by its number, at its own court alone', async () => {
  const found = async (...asked: Parameters<typeof getDosarByNumar>) =>
    (await getDosarByNumar(...asked))?.stadiu;
  expect(await found('18230/299/2023', 'TribunalulBUCURESTI', 'portal')).toBe('Apel');
  // The number is trimmed before it is compared, so it is the court that rules this case out.
  expect(await found(' 18230/299/2023', 'TribunalulCLUJ', 'portal')).toBeUndefined();
  expect(await found('18230/299/2023', null, 'portal')).toBeDefined();
  // The institution alone leads to the supreme court, even when the source given is the portal.
  expect(await found('2210/3/2021', ICCJ_INSTITUTIE, 'portal')).toBe('Recurs');
  expect(await found('1/1/1999', null, 'portal')).toBeUndefined();
  expect(await found('1', null, 'portal')).toBeUndefined();
});

test('what changed in a case is told in lines', async () => {
  const before = await getDosarByNumar('4521/3/2024', 'TribunalulBUCURESTI', 'portal');
  if (!before) throw new Error('The case is not there');
  expect(before.sedinte.map(({ data }) => data?.slice(0, 10))).toEqual([
    '2027-02-17',
    '2026-11-18',
    '2024-02-28',
  ]);
  // Hearings come latest first, so the reversed copy begins with that of 28.02.2024.
  const [first, ...rest] = before.sedinte.toReversed();
  if (!first) throw new Error('The case has no hearing');
  const after = {
    ...before,
    stadiu: 'Apel',
    sedinte: [{ ...first, solutieSumar: 'Rectifică' }, ...rest].reverse(),
    caiAtac: [{ tip: 'Apel', parte: 'Nova', data: '2026-12-01' }],
  };
  // Only the summary of that hearing differs, yet the whole entry counts as new; its line shows
  // date and solution without the summary.
  expect(diffSnapshots(dosarSnapshot(before), dosarSnapshot(after))).toEqual([
    'Stadiu procesual: „Fond" → „Apel"',
    'Termen/soluție: 28.02.2024 — Deschide procedura',
    'Cale de atac nouă: Apel (Nova)',
  ]);
  expect(diffSnapshots(dosarSnapshot(before), dosarSnapshot(before))).toEqual([]);
  // Without an earlier snapshot there is nothing to compare, so a first look reports no news.
  expect(diffSnapshots(null, dosarSnapshot(before))).toEqual([]);
});
