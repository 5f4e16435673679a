/*
 * Runs the client of the tax authority's service against a local peer that answers for two
 * invented firms, records each request and can be told to fail. One peer serves the whole run: its
 * address goes into the shared settings before the first test, and its faults and its record of
 * requests are emptied between tests. Tests set `nextFaults`, call the client, then read
 * `anaf.asked` to see how many requests went out, with which codes and in which order. Many begin
 * with a throwaway lookup, so that those after it must queue. The plain tables of codes and texts
 * need no peer.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { extractCui, isValidRoCui } from '../../../contract/companyCodes.ts';
import type { OnrcFirmaDetail } from '../../../contract/tradeRegister.ts';
import { firmNamed } from '../../../test/fixtures/firms.ts';
import { type AnafFirm, startAnaf } from '../../../test/peers/anaf.ts';
import type { PeerFault } from '../../../test/peers/peer.ts';
import { whileWanted } from '../../base/outside/outsideService.ts';
import { asCaller } from '../../base/work/caller.ts';
import { settings } from '../../config/settings.ts';
import { romanianDate } from '../../utils/clock.ts';
import { Refusal } from '../../utils/refusal.ts';
import { registrationsOn } from '../declarations/booked/registeredPartners.ts';
import { taxAuthorityOn } from '../firms/firmRegistries.ts';
import {
  anafStareActiva,
  buildAnafBlock,
  checkSuppliers,
  effectiveInactiveDate,
  formatInactivStatus,
  formatTvaIncasareStatus,
  formatTvaStatus,
  queryAnaf,
} from './anafApi.ts';
import { enrichWithAnaf } from './firmSheets.ts';

/**
 * Filled in `beforeAll`, since the peer has an address only once it listens; nothing may read it
 * while the tests are being collected.
 */
let anaf: Awaited<ReturnType<typeof startAnaf>>;
/**
 * Alfa is registered for VAT without an end; Beta has been struck off and is inactive. 13540, used
 * below, has a right check digit but is deliberately absent here, so it stands for a well-formed
 * code that nobody has.
 */
const firms: AnafFirm[] = [
  { name: 'Alfa SRL', code: '123453', vat: { from: '2015-07-01' }, at: firmNamed('Prăjitoria Turda SRL').at },
  {
    name: 'Beta SRL',
    code: '10080',
    vat: { from: '2012-01-01', to: '2024-03-01' },
    inactiveFrom: '2024-03-01',
    inactivePublished: '2024-03-08',
  },
];

beforeAll(async () => {
  anaf = await startAnaf(firms);
  settings.outside.anaf = anaf.url;
  settings.outside.timeoutScale = 0.1;
});
beforeEach(() => {
  vi.restoreAllMocks();
  // Changes the peer in place, because the running server is this same object. `answer` is not
  // among what is reset: a test that sets it must clear it itself.
  Object.assign(anaf, { fault: null, nextFaults: [], asked: [] });
});
afterAll(() => anaf.close());

test.each<[string | null, string | null]>([
  ['RO 123453', '123453'],
  ['ro123453', '123453'],
  ['01DE123456789', null],
  ['00RO123453', '123453'],
  ['00 123453', '123453'],
  ['ATU33182073', null],
  ['02RO123453', '123453'],
  ['7', null],
  ['12345678901', null],
  [null, null],
])('the code in %s is %s', (raw, code) => {
  expect(extractCui(raw)).toBe(code);
});

// The digits before the last are weighed 7, 5, 3, 2, 1, 7, 5, 3, 2, aligned to the right. For
// 123453: 1·1 + 2·7 + 3·5 + 4·3 + 5·2 = 52, and 520 mod 11 is 3, the last digit. For 10080: 7 +
// 2·8 = 23, and 230 mod 11 is 10, which is written as 0.
test.each([
  ['123453', true],
  ['123454', false],
  ['10080', true],
  ['000000', false],
  ['5', false],
])('the check digit of %s is right: %s', (code, valid) => {
  expect(isValidRoCui(code)).toBe(valid);
});

describe('a list of partners', () => {
  it('is asked about by code, once each; legal persons are marked with "00"', async () => {
    // `row` tells apart partners whose codes come to the same number. Of these seven, the second
    // lacks the "00", the fifth has a wrong check digit and the sixth has no code, so three codes
    // remain for a single request.
    const partners = ['00123453', '123453', '0010080', '000123453', '00123454', null, '0013540'].map(
      (supplier_id, row) => ({ supplier_id, row }),
    );
    const check = await checkSuppliers(partners, '2024-06-30');
    expect(anaf.asked.map(({ body }) => JSON.parse(body) as unknown)).toEqual([
      [123453, 10080, 13540].map((cui) => ({ cui, data: '2024-06-30' })),
    ]);
    expect(check).toEqual({
      found: [
        expect.objectContaining({
          cui: '123453',
          denumire: 'ALFA SRL',
          scpTVA: true,
          statusInactiv: false,
          // The second has a zero more, which the service does not answer.
          suppliers: [partners[0], partners[3]],
        }),
        expect.objectContaining({
          cui: '10080',
          scpTVA: false,
          dataSfarsitTVA: '2024-03-01',
          statusInactiv: true,
          dataPublicare: '2024-03-08',
        }),
      ],
      notFound: [{ cui: '13540', suppliers: [partners[6]] }],
      errors: [],
    });
    // The bare code is passed over by default and appears in none of the found; `skipSaftPrefix`
    // makes the same code count.
    expect((await checkSuppliers([{ supplier_id: '123453' }], '2024-06-30')).found).toEqual([]);
    const plain = await checkSuppliers([{ supplier_id: '123453' }], '2024-06-30', undefined, {
      skipSaftPrefix: true,
    });
    expect(plain.found).toHaveLength(1);
  });

  it('goes in slices at the pace that the service bears; one that fails is named and the others count', async () => {
    // Each four-digit beginning from 1000 to 1299 has exactly one right check digit, so 300 of the
    // 3000 candidates are valid: enough for 250, which make slices of 100, 100 and 50.
    const codes = Array.from({ length: 3000 }, (_, i) => String(10_000 + i))
      .filter(isValidRoCui)
      .slice(0, 250);
    const steps: [number, number][] = [];
    // One entry is used up by each request, in order: only the second slice fails.
    anaf.nextFaults = [null, 'error page', null];
    const started = performance.now();
    const check = await checkSuppliers(
      codes.map((code) => ({ supplier_id: `00${code}` })),
      '2024-06-30',
      (...step) => steps.push(step),
    );
    // Progress counts codes dealt with, not codes answered, so the failed slice moves it on from
    // 100 to 200 as well.
    expect(steps).toEqual([
      [100, 250],
      [200, 250],
      [250, 250],
    ]);
    expect(check.errors).toEqual([
      {
        batch: codes.slice(100, 200),
        error: 'ANAF nu răspunde (HTTP 500). Încercați din nou în câteva minute.',
      },
    ]);
    // 250 less the failed 100: those codes must be in neither list, or a failure would pass for
    // "not found".
    expect(check.found.length + check.notFound.length).toBe(150);
    // Two pauses of 110 ms; a request can be read late, but never early.
    expect((anaf.asked[2]?.at ?? 0) - started).toBeGreaterThan(2 * 110 - 5);
  });

  it('waits for what pages show at every view, where one call tells it', async () => {
    // The next one has to wait a little.
    await queryAnaf(['13540'], '2024-06-30');
    // The lists are started before the pages, so plain order of arrival would send them first. The
    // order expected below shows that the pages overtake them, and that the two lists stay
    // separate calls.
    const lists = ['123453', '10080'].map((supplier_id) =>
      checkSuppliers([{ supplier_id }], '2024-06-30', undefined, { skipSaftPrefix: true }),
    );
    const pages = [taxAuthorityOn(['13540', '10080']), registrationsOn('2024-03-31', ['13540', '123453'])];
    await Promise.all([...lists, ...pages]);
    const codes = anaf.asked.map(({ body }) => (JSON.parse(body) as { cui: number }[]).map(({ cui }) => cui));
    expect(codes.slice(1)).toEqual([[13540, 10080], [13540, 123453], [123453], [10080]]);
  });

  it('holds nobody up over a long list, even when every slice is refused at once', async () => {
    settings.outside.anaf = '';
    let turns = 0;
    // Counts turns of the event loop. Work that goes on in promise callbacks alone would never let
    // an immediate run, and `turns` would stay at 0. The handle is renewed at each turn so that
    // the last one can be cleared.
    let counting = setImmediate(function count() {
      turns += 1;
      counting = setImmediate(count);
    });
    const partners = Array.from({ length: 50_000 }, (_, i) => ({ supplier_id: `00${10_000 + i}` }));
    const { errors } = await checkSuppliers(partners, '2024-06-30');
    clearImmediate(counting);
    // Put back before the expectations, so that one that fails does not leave the later tests
    // without the peer.
    settings.outside.anaf = anaf.url;
    // One number in ten is valid: 5000 codes, or 50 slices of 100.
    expect(errors.length).toBeGreaterThan(40);
    expect(turns).toBeGreaterThan(errors.length);
  });
});

test.each<[PeerFault, string]>([
  ['silent', 'ANAF nu a răspuns în timp util. Încercați din nou în câteva minute.'],
  ['closed', 'ANAF nu răspunde. Încercați din nou în câteva minute.'],
  ['too many', 'ANAF primește prea multe cereri (HTTP 429). Încercați din nou în câteva minute.'],
  ['welcome page', 'ANAF a trimis altceva decât datele cerute.'],
  ['error object', 'ANAF a trimis altceva decât datele cerute.'],
  ['half', 'ANAF a întrerupt răspunsul. Încercați din nou în câteva minute.'],
])('an answer that is %s is a failed call, never "not found": %s', async (fault, told) => {
  // The fault holds for one request only, so a silent second try would succeed and this test would
  // fail.
  anaf.nextFaults = [fault];
  await expect(queryAnaf([123453], '2024-06-30')).rejects.toThrow(told);
});

it('lookups that wait for their turn share a call, and each gets its own answer', async () => {
  // Goes out at once and makes the four lookups below wait together; without it the first of them
  // would leave alone.
  await queryAnaf([13540], '2024-06-30');
  anaf.nextFaults = [null, 'closed'];
  const asked = ['123453', '10080', '13540', '123453'].map((code) => queryAnaf([code], '2024-06-30'));
  const names = (await Promise.all(asked)).map(({ found }) =>
    found.map((one) => one.date_generale?.denumire),
  );
  expect(names).toEqual([['ALFA SRL'], ['BETA SRL'], [], ['ALFA SRL']]);
  expect(anaf.asked).toHaveLength(2);
  // A failure is everybody's, and the next one asks again.
  const failed = await Promise.allSettled(['123453', '10080'].map((code) => queryAnaf([code], '2024-06-30')));
  expect(failed.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect((await queryAnaf(['10080'], '2024-06-30')).found).toHaveLength(1);
});

it('a call leaves the queue when all who wait for it have gone, and serves those who stay', async () => {
  await queryAnaf([13540], '2024-06-30');
  const [one, other] = [new AbortController(), new AbortController()];
  const ask = (code: string, caller: AbortController) =>
    whileWanted(caller.signal, () => queryAnaf([code], '2024-06-30'));
  const first = [ask('123453', one), ask('10080', other)];
  one.abort();
  // `Promise.all` would fail if the abandoned lookup were rejected, so this also shows that it is
  // not, as long as somebody else keeps its call alive.
  expect((await Promise.all(first))[1]?.found).toHaveLength(1);
  expect(anaf.asked).toHaveLength(2);

  const gone = new AbortController();
  // Both lookups hang on one signal, so nobody is left to want the call. It is never sent: the
  // count below rises only by the lookup of 13540.
  const invented = Promise.allSettled([ask('123453', gone), ask('10080', gone)]);
  gone.abort();
  // No failure of the service, which the log would tell.
  const refused = { status: 'rejected', reason: expect.any(Refusal) as Refusal };
  expect(await invented).toEqual([refused, refused]);
  expect((await queryAnaf(['13540'], '2024-06-30')).notFound).toEqual([13540]);
  expect(anaf.asked).toHaveLength(3);
});

it('who looks up a firm on many days waits with them himself: others ask about today', async () => {
  // Eight different days cannot share a call, so they make eight requests of one caller, all
  // queued before the lookup for today.
  const days = Array.from({ length: 8 }, (_, day) =>
    asCaller('auditor', () => queryAnaf(['123453'], `2024-06-0${day + 1}`)),
  );
  await queryAnaf(['123453'], romanianDate());
  expect(anaf.asked.length).toBeLessThan(4);
  // Waits for the rest, which would otherwise be counted among the requests of the next test.
  await Promise.all(days);
});

it('a silent service is one line of the log, a visitor who has left none', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const sheet = () => enrichWithAnaf({ current: { cui: '123453' } } as OnrcFirmaDetail);
  const visitor = new AbortController();
  anaf.nextFaults = ['silent', 'closed'];
  const left = whileWanted(visitor.signal, sheet);
  // The visitor must leave while the request is under way, not while it still queues, so the test
  // waits until the peer has seen it.
  await expect.poll(() => anaf.asked.length).toBe(1);
  visitor.abort();
  await left;
  expect(logged).not.toHaveBeenCalled();
  await sheet();
  const told = 'ANAF nu răspunde. Încercați din nou în câteva minute.';
  expect(logged.mock.calls).toEqual([[`[ONRC firma ANAF enrich failed] ${told}`]]);
});

it.each<[string, object]>([
  ['holds no records', { found: [null], notFound: [] }],
  ['speaks of nobody', { found: [], notFound: [] }],
])('an answer that %s is a failed call', async (_what, json) => {
  anaf.answer = json;
  await expect(queryAnaf([123453], '2024-06-30')).rejects.toThrow('ANAF');
  anaf.answer = null;
});

describe('texts', () => {
  const periods = (...dates: [string, string?][]) =>
    dates.map(([from, to = '']) => ({ data_inceput_ScpTVA: from, data_sfarsit_ScpTVA: to }));

  test.each<[string, string, Parameters<typeof formatTvaStatus>]>([
    ['registered', 'DA — din 2015-07-01', [{ scpTVA: true, perioade_TVA: periods(['2015-07-01']) }]],
    ['registered, nobody knows since when', 'DA', [{ scpTVA: true, perioade_TVA: periods(['']) }]],
    [
      'struck off before the date asked, registered again after it',
      'NU — radiat din 2015-06-30',
      [{ scpTVA: false, perioade_TVA: periods(['2020-01-01'], ['2010-01-01', '2015-06-30']) }, '2018-12-31'],
    ],
    ['never registered', 'NU — Niciodată', [{ scpTVA: false, perioade_TVA: [] }]],
    ['no answer about it', 'NU — Niciodată', [undefined]],
  ])('of VAT registration: %s', (_case, text, values) => {
    // The expected status is read off the text, which begins with "DA" exactly when the firm is
    // registered.
    expect(formatTvaStatus(...values)).toEqual({ status: text.startsWith('DA'), text });
  });

  test.each([
    ['DA — din 2020-01-01', { statusTvaIncasare: true, dataInceputTvaInc: '2020-01-01' }],
    ['NU — până la 2021-01-01', { dataInceputTvaInc: '2020-01-01', dataAnulareTvaInc: '2021-01-01' }],
    ['NU', { statusTvaIncasare: false, dataInceputTvaInc: '2020-01-01' }],
    ['NU — Niciodată', {}],
  ])('of VAT on collection: %s', (text, values) => {
    expect(formatTvaIncasareStatus(values)).toEqual({ status: text.startsWith('DA'), text });
  });

  it('of inactivity, which counts from its publication', () => {
    const inactive = {
      statusInactivi: true,
      dataInactivare: '2023-05-10',
      dataPublicare: '2023-05-17 00:00',
    };
    expect(effectiveInactiveDate(inactive)).toBe('2023-05-17');
    expect(formatInactivStatus(inactive)).toEqual({ status: true, text: 'DA — din 2023-05-17' });
    expect(formatInactivStatus({ statusInactivi: false, dataInactivare: '2020-01-01' }).text).toBe('NU');
  });

  // Suspended counts as 0 just as struck off does; `flagsOf` tells the two apart by the word
  // itself. A blank state gives null and not 0, which lets the stored activity of a watched
  // partner stay.
  test.each([
    ['INREGISTRAT din data 12.03.2010', 1],
    ['RELUARE ACTIVITATE din data 01.02.2021', 1],
    ['Radiere din data 05.06.2019', 0],
    ['SUSPENDARE ACTIVITATE', 0],
    [' ', null],
  ])('the state "%s" counts as %s', (state, active) => {
    expect(anafStareActiva(state)).toBe(active);
  });

  it('the block of a firm says null where nothing is known', async () => {
    const [alfa] = (await queryAnaf([123453], '2024-06-30')).found;
    expect(buildAnafBlock(alfa ?? {})).toMatchObject({
      cui: 123453,
      denumire: 'ALFA SRL',
      telefon: null,
      platitor_tva: true,
      tva: 'DA — din 2015-07-01',
      ro_e_factura: false,
      sediu_social: { sdenumire_Judet: 'CLUJ' },
    });
    const empty = buildAnafBlock({});
    // `Object.values` keeps the order in which the block's fields are written, so moving a field
    // there changes this list.
    expect(Object.values(empty).filter((value) => value !== null)).toEqual([
      false,
      'NU — Niciodată',
      'NU — Niciodată',
      false,
      false,
      'NU',
    ]);
  });
});
