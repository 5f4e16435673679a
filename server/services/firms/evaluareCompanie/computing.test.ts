/*
 * Pins down the valuation of a company with worked numbers. Each case starts from one healthy
 * sample, overrides a few of its fields and checks the result of computeEvaluare, or the reason it
 * gives for having none. The last test covers the tables of multiples and discounts on their own.
 */
import { expect, test } from 'vitest';
import { discountMarime, multipliPentruCaen } from '../../../data/evaluareMultipli.ts';
import { computeEvaluare } from './computing.ts';
import type { EvaluareData } from './gathering.ts';

/**
 * Assets of 1,300,000 less debts of 400,000 leave the 900,000 of equity that the sample states; a
 * change to one figure should keep the others in step.
 */
const statement = { nr_salariati: 9, datorii: 400_000, active_total: 1_300_000 };

/** A software company that does rather well. */
const sound: EvaluareData = {
  imp: {} as EvaluareData['imp'],
  luniSaft: 3,
  capitaluriSaft: 950_000,
  datoriiFin: 100_000,
  lichiditati: 400_000,
  datoriiNete: -300_000,
  cipPerioada: 6000,
  cipAnualizat: 24_000,
  concentrareMax: 0,
  areAfiliati: false,
  parteneriRadiati: 0,
  riskScore: 20,
  istoric: [
    {
      an: 2024,
      caen: 6201,
      cifra_afaceri: 3_000_000,
      profit_net: 300_000,
      capitaluri: 900_000,
      ...statement,
    },
  ],
  bilanturiNecitite: null,
  baza: { an: 2024, caen: 6201, ca: 3_000_000, profit: 300_000 },
  cagr: 12,
  sector: {
    nivel: 'CAEN 6201',
    nrFirme: 100,
    an: 2024,
    medianaCA: 1_000_000,
    pctCA: 70,
    pctMarja: 60,
    marjaFirma: 10,
  },
};

/**
 * Changes replace whole top-level fields, so a test that alters the history must pass the complete
 * list. An impossible valuation throws its reason, and after that check the type holds only
 * successful results.
 */
const valued = (changes: Partial<EvaluareData> = {}) => {
  const result = computeEvaluare({ ...sound, ...changes });
  if (!result.posibil) throw new Error(result.motiv);
  return result;
};

test('three methods meet in one range', () => {
  const { pe, evs, ...result } = valued();
  expect(result).toMatchObject({
    nota: [],
    anc: 900_000,
    ancSursa: 'bilanțul 2024',
    profitNormalizat: 324_000,
    central: 2_586_432,
    minim: 900_000,
    maxim: 5_287_500,
  });
  // Net debt is negative, so it adds to the value: 3,000,000 of turnover x 1.33 + 300,000 =
  // 4,290,000. The high end of this method is also the maximum of the whole range, while equity
  // gives the minimum.
  expect(evs).toEqual({ multiplu: expect.closeTo(1.33), val: 4_290_000, low: 2_295_000, high: 5_287_500 });
  // The multiple applies to the normalised profit, not the reported one: 324,000 x 6.2067 is about
  // 2,010,960.
  expect(pe).toEqual({
    multiplu: expect.closeTo(6.2067, 4),
    val: 2_010_960,
    low: 1_292_760,
    high: 2_370_060,
  });
});

test('a company without profit, equity or a sector is valued by what is left, and says so', () => {
  const [last] = sound.istoric;
  const { nota, ...result } = valued({
    baza: { an: 2024, caen: 6201, ca: 100_000, profit: -50_000 },
    istoric: last ? [{ ...last, capitaluri: -700_000 }] : [],
    datoriiNete: 900_000,
    sector: null,
    cagr: null,
  });
  // Negative equity and debts above the company's worth stop at 0 instead of giving a negative
  // price.
  expect(result).toMatchObject({ pozitie: 0.5, pe: null, central: 0, minim: 0, maxim: 0 });
  // The method based on profit drops out, and the weights of the remaining two still add up to 1.
  expect(result.metode.map(({ pondere }) => pondere)).toEqual([0.6, 0.4]);
  expect(nota.map((note) => note.slice(0, 28))).toEqual([
    'Fără date de sector — s-a fo',
    'Capitalurile proprii din sol',
    'Profitul normalizat nu este ',
    'Capitalurile proprii sunt ne',
  ]);
});

// An unknown risk score changes nothing. A client share takes a tenth off from 60 percent on, not
// at 59.9, and the two effects multiply: 0.6 x 0.9 = 0.54.
test.each([
  [null, 0, 1],
  [1, 0, 1.045],
  [95, 0, 0.6],
  [95, 60, 0.54],
  [null, 59.9, 1],
  [null, 60, 0.9],
])(
  'a risk score of %s and a client of %s percent leave %s of a multiple',
  (riskScore, concentrareMax, rest) => {
    expect(valued({ riskScore, concentrareMax }).riscFactor).toBeCloseTo(rest, 10);
  },
);

test('without statements the balances speak, and a silent registry is no lack of them', () => {
  const [last] = sound.istoric;
  // Equity of 0 in the statement counts as not stated, so the 950,000 from the balances is used.
  const { anc, ancSursa } = valued({ istoric: last ? [{ ...last, capitaluri: 0 }] : [] });
  expect([anc, ancSursa]).toEqual([950_000, 'soldurile SAF-T la finalul perioadei']);
  expect(computeEvaluare({ ...sound, baza: null })).toMatchObject({
    motiv: expect.stringMatching(/^Nu există/),
  });
  const silent = 'Serviciul nu a răspuns.';
  // When the statements could not be read, that message replaces the claim that none exist.
  expect(computeEvaluare({ ...sound, baza: null, bilanturiNecitite: silent })).toEqual({
    posibil: false,
    motiv: silent,
  });
});

test('multiples go by the division of an activity, discounts by turnover', () => {
  // As a number the code 0111 loses its leading zero; it must still fall in division 01, not 11.
  expect(multipliPentruCaen(111)).toMatchObject({ div: '01', eticheta: 'Agricultură', implicit: false });
  expect(multipliPentruCaen('4711')).toMatchObject({ div: '47', evs: [0.15, 0.5], pe: [3.5, 7] });
  expect(multipliPentruCaen(6420)).toMatchObject({
    div: '64',
    eticheta: 'Activități generale',
    implicit: true,
  });
  expect(multipliPentruCaen(null)).toMatchObject({ div: '00', implicit: true });
  // The steps include their lower bound: 999,999 gets 40 percent, 1,000,000 gets 30. An unknown
  // turnover is treated like the smallest.
  const discounts = [null, 999_999, 1_000_000, 5_000_000, 20_000_000].map((turnover) =>
    discountMarime(turnover),
  );
  expect(discounts.map(({ procent }) => procent)).toEqual([40, 40, 30, 20, 10]);
});
