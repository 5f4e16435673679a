import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import type { BilantIndicators } from '../../../contract/bilant.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { settings } from '../../config/settings.ts';
import {
  calculateAltmanZScore,
  evaluateFinancialRisk,
  extractIndicators,
  getBilantMultiYear,
  getLastFiled,
  lookUpBilant,
} from './bilantApi.ts';

/**
 * Assigned in beforeAll, because the peer has an address only once it is listening.
 */
let anaf: Awaited<ReturnType<typeof startAnaf>>;
/** The usual form: assets 300, debts 100, equity 200, income 1000, profit 100, 4 people. */
const sound = [100, 200, 20, 80, 100, 0, 100, 0, 0, 200, 50, 0, 900, 1000, 900, 100, 0, 84, 0, 4];

beforeAll(async () => {
  // The gaps matter: Alfa lacks 2021 and 2023, Beta has filed nothing, and Gama has three years in
  // a row.
  anaf = await startAnaf([
    { code: '123453', name: 'Alfa SRL', filed: { 2022: sound, 2024: sound } },
    { code: '10080', name: 'Beta SRL', filed: {} },
    { code: '13540', name: 'Gama SRL', filed: { 2022: sound, 2023: sound, 2024: sound } },
  ]);
  // The service takes its address from a function over the settings, so a url that is known only
  // now still takes effect.
  settings.outside.anaf = anaf.url;
  settings.outside.timeoutScale = 0.1;
});
beforeEach(() => {
  // Without this reset a fault left over from one test would hit the first request of the next,
  // and the counts of requests would add up.
  Object.assign(anaf, { fault: null, nextFaults: [], asked: [] });
  vi.spyOn(console, 'error').mockReturnValue();
});
afterAll(() => anaf.close());

describe('the years of a company', () => {
  it('are asked one after the other; one that nobody answered is named', async () => {
    // The faults fall on 2022 and 2024, the two years that Alfa did file. 2021 and 2023 are
    // answered without figures, so they appear in neither list.
    anaf.nextFaults = [null, 'silent', null, 'error page'];
    const { years, aniFaraRaspuns } = await getBilantMultiYear('123453', 2021, 2024);
    expect(anaf.asked.map(({ query }) => query.toString())).toEqual(
      [2021, 2022, 2023, 2024].map((an) => `an=${an}&cui=123453`),
    );
    expect([years, aniFaraRaspuns]).toEqual([[], [2022, 2024]]);
    // Failures are logged in groups by message, so the error page of 2024 gets a line apart from
    // the silence of 2022.
    expect(console.error).toHaveBeenCalledWith(
      '[Bilant] Error for CUI 123453, year 2024: Serviciul de bilanțuri ANAF nu răspunde (HTTP 500). Încercați din nou în câteva minute.',
    );
  });

  it('are given up after two silent ones in a row, and all are named', async () => {
    // 2019 is silent, 2020 answers and sets the count back to 0, then 2021 and 2022 make two in a
    // row. 2023 and 2024 are named without being asked, which leaves four requests.
    anaf.nextFaults = ['silent', null, 'silent', 'closed'];
    expect(await getBilantMultiYear('123453', 2019, 2024)).toEqual({
      years: [],
      aniFaraRaspuns: [2019, 2021, 2022, 2023, 2024],
    });
    expect(anaf.asked).toHaveLength(4);
  });

  it('hold the last ones that were filed, also before those of last year are', async () => {
    // Three years are asked from the first one on. From 2023 two filed years are found at once;
    // from 2024 only one is, so 2023 is fetched in addition.
    const yearsFrom = async (first: number) =>
      (await getLastFiled('13540', first, first + 2)).years.map(({ an }) => an);
    expect(await yearsFrom(2023)).toEqual([2023, 2024]);
    expect(anaf.asked).toHaveLength(3);
    expect(await yearsFrom(2024)).toEqual([2023, 2024]);
    // Who asks for three is judged by three.
    expect((await getLastFiled('13540', 2023, 2026, 3)).years).toHaveLength(3);
    // One filed year is too few, but 2025 is unknown. The lookup then returns what it has and does
    // not step back to 2023, which would pass off an older year as one of the last two.
    anaf.nextFaults = [null, 'silent'];
    expect(await getLastFiled('13540', 2024, 2026)).toMatchObject({
      years: [{ an: 2024 }],
      aniFaraRaspuns: [2025],
    });
  });

  it('come with their evaluation', async () => {
    // The third request is the one for 2023, so both filed years still arrive and the reply names
    // 2023 as unanswered.
    anaf.nextFaults = [null, null, 'too many'];
    expect(await lookUpBilant('123453', 2021, 2024)).toMatchObject({
      cui: '123453',
      indicators: [{ an: 2022 }, { an: 2024, denumire: 'ALFA SRL', cifraAfaceri: 900, nrMediuSalariati: 4 }],
      risk: { score: 0, level: 'MINIM' },
      altman: [{ an: 2022 }, { an: 2024, zona: 'SIGURĂ' }],
      ani_fara_raspuns: [2023],
    });
  });

  it('are never said to be without statements when the service was silent', async () => {
    // Both years are answered and empty, so no year is unknown and an empty result is the truth.
    expect(await lookUpBilant('10080', 2023, 2024)).toMatchObject({
      indicators: [],
      risk: { score: null, level: 'necunoscut' },
      altman: null,
    });
    // Now 2023 is empty and 2024 unknown. With no filed year to show, the lookup throws instead of
    // replying with an empty list.
    anaf.nextFaults = [null, 'error object'];
    await expect(lookUpBilant('10080', 2023, 2024)).rejects.toThrow('nu a răspuns pentru 2024');
  });
});

test('the form that was filed decides where a figure stands', () => {
  // Turns a short map of codes into a reply of the service, so that a case lists just the codes
  // that decide it.
  const year = (caen: number, codes: Record<string, number>) =>
    extractIndicators({
      an: 2024,
      cui: 1,
      deni: 'X',
      caen,
      den_caen: '',
      i: Object.entries(codes).map(([indicator, val_indicator]) => ({ indicator, val_indicator })),
    });
  // I38, I40 or I46 is enough for this form. Turnover then comes from I30 and not from I13, and
  // the employees are the sum of I45 and I46: 4 + 5 = 9.
  expect(year(9499, { I13: 1, I14: 2, I30: 30, I38: 38, I40: 40, I45: 4, I46: 5 })).toMatchObject({
    schema: 'ong',
    cifraAfaceri: 30,
    venituriTotale: 38,
    nrMediuSalariati: 9,
  });
  // The activity code alone does not make a broker: I26 must be there too. Turnover is null
  // because this form has no place for it, while stocks without a place count as 0.
  expect(year(6622, { I5: 5, I13: 13, I20: 20, I26: 3 })).toMatchObject({
    schema: 'broker',
    activeCirculante: 5,
    cifraAfaceri: null,
    stocuri: 0,
    nrMediuSalariati: 3,
  });
  // The same activity code without I26 falls back to the usual form, where I13 is the turnover.
  expect(year(6622, { I13: 13, I20: 20 })).toMatchObject({ schema: 'srl', cifraAfaceri: 13 });
});

/**
 * The position in the list gives the code: the first value becomes I1, the twentieth I20.
 */
const base = extractIndicators({
  an: 2024,
  cui: 1,
  deni: 'ALFA SRL',
  caen: 4711,
  den_caen: '',
  i: sound.map((value, index) => ({ indicator: `I${index + 1}`, val_indicator: value })),
});
/**
 * Sets the numbers to 0, the company and activity codes among them, but keeps the year and the
 * texts.
 */
const nothing = Object.fromEntries(
  Object.entries(base).map(([name, value]) => [name, typeof value === 'number' && name !== 'an' ? 0 : value]),
) as unknown as BilantIndicators;
const loss = { profitBrut: 0, pierdereBruta: 100 };

// Each row lists changes to the sound year, oldest year first. Earlier years need their own year
// number, since the base is 2024. Income of 850 after 1000 is a fall of 15%, 750 one of 25%.
test.each<[string, Partial<BilantIndicators>[], number, string]>([
  ['sound', [{}], 0, 'MINIM'],
  ['nothing but a year without activity', [nothing], 45, 'MEDIU'],
  ['a loss', [{ ...loss }], 40, 'MEDIU'],
  ['a second loss', [{ ...loss, an: 2023 }, loss], 55, 'RIDICAT'],
  ['income down by 15%', [{ an: 2023 }, { venituriTotale: 850 }], 3, 'MINIM'],
  ['income down by 25%', [{ an: 2023 }, { venituriTotale: 750 }], 10, 'SCĂZUT'],
  [
    'everything at once',
    [
      { ...loss, an: 2023 },
      {
        ...loss,
        venituriTotale: 1,
        activeCirculante: 0,
        capitaluri: 0,
        casaSiConturi: 0,
        nrMediuSalariati: 0,
      },
    ],
    100,
    'RIDICAT',
  ],
])('the risk of %s', (_case, years, score, level) => {
  expect(evaluateFinancialRisk(years.map((year) => ({ ...base, ...year })))).toMatchObject({ score, level });
});

test('each line of the risk tells its figure', () => {
  // The figures give round results: 200 / 160 = 1.25 for liquidity, 160 / 140 = 114% for debts,
  // 1000 to 850 is 15% less income, and 6 to 4 people is 2 fewer.
  const years = [
    { ...base, an: 2023, nrMediuSalariati: 6 },
    { ...base, venituriTotale: 850, profitBrut: 1_234_567, datorii: 160, capitaluri: 140 },
  ];
  expect(evaluateFinancialRisk(years).details.map(({ type, text }) => `${type}: ${text}`)).toEqual([
    'success: Profit brut de 1.234.567 lei în 2024',
    'success: Marjă profit: 145243,2%',
    'warning: Lichiditate curentă acceptabilă: 1,25',
    'warning: Grad de îndatorare moderat: 114% din capitaluri',
    'warning: Scădere venituri de 15,0% față de 2023',
    'warning: Reducere de 2 salariați față de 2023',
  ]);
});

test('the Altman score judges by zones whose borders are grey', () => {
  // Without debts X4 is 10, which is 4.2 points; the rest comes from turnover alone.
  const only = { ...nothing, activeImobilizate: 998 };
  // With assets of 998 and a weight of 0.998, turnover adds a thousandth of itself to the score. A
  // score of 2.9 thus needs (2.9 - 4.2) * 1000 = -1300; the negative turnover serves the sum
  // alone.
  const zoneAt = (score: number) =>
    calculateAltmanZScore([{ ...only, cifraAfaceri: (score - 4.2) * 1000 }])?.[0]?.zona;
  expect([2.91, 2.9, 1.23, 1.22].map(zoneAt)).toEqual(['SIGURĂ', 'GRI', 'GRI', 'PERICOL']);
  // A year with no assets cannot be divided by them, so it keeps its place in the list with a null
  // score.
  expect(calculateAltmanZScore([base, nothing])).toEqual([
    // (200-100)/300, (200-50)/300, 100/300, 200/100, 900/300
    { an: 2024, zScore: 5.53, zona: 'SIGURĂ', color: 'success', x1: 0.333, x2: 0.5, x3: 0.333, x4: 2, x5: 3 },
    { an: 2024, zScore: null, zona: 'N/A', color: 'gray', x1: 0, x2: 0, x3: 0, x4: 0, x5: 0 },
  ]);
  expect(calculateAltmanZScore([])).toBeNull();
});
