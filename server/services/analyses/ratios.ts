/*
 * Turns an import's balance sheet, ledger balances and period figures into one record of named
 * amounts, and that record into grouped ratios with a colour verdict. Each rule in the table at
 * the bottom picks a numerator and a denominator from the record, so a new ratio over the same
 * amounts needs just a new entry there. Profit is scaled to a year where a rule asks for it, and
 * the rounded quotient goes through semaphore. A zero denominator gives no value and grey, while
 * negative equity forces red on the rules marked for it.
 */
import type {
  FinancialRatios,
  Ratio,
  RatioComponent,
  Semaphore,
} from '../../../contract/analyses/figures.ts';
import { round2 } from '../../utils/money.ts';
import { figuresOfPeriod, openBooks, periodOfImport } from '../books/index.ts';
import { wholeImport } from '../books/record.ts';
import { figure } from '../corelatii/texts.ts';
import { summaryOf } from '../statements/bilantGenerator.ts';
import { statementsOf, stocksIn } from '../statements/statementData.ts';

/** Nine ratios of an import's balances and of what its period would bring in a year, each with its verdict. */
export async function financialRatios(importId: number): Promise<FinancialRatios> {
  const file = await wholeImport(importId, { needs: 'ledger' });
  const forms = await statementsOf(openBooks(importId));
  const sheet = summaryOf(forms);
  const { revenue, expenses, result, balances, perYear } = await figuresOfPeriod(await periodOfImport(file), {
    balances: ['16', '5', '519'],
  });
  // Positive when sfd is the larger, negative when sfc is; the lines below rely on that sign.
  const held = (account: keyof typeof balances) => round2(balances[account].sfd - balances[account].sfc);

  // Assets, debts and equity are those of the balance sheet: a debt that no ratio knew would flatter all of them.
  const stocuri = stocksIn(forms.f10);
  // A negative 519 balance is added back by the subtraction: with 600 held on 5 and -400 on 519,
  // trezorerie is 1000.
  const trezorerie = round2(held('5') - held('519'));
  const datoriiTotale = sheet.datoriiSubUnAn + sheet.datoriiPesteUnAn;
  // Subtracting from 0 turns a balance of -300 into a debt of 300, and keeps an empty one at 0
  // where a bare minus would give -0.
  const datoriiTermen = 0 - held('16');
  const capitalPropriu = sheet.capitaluriTotal;
  // creante and datoriiCurente are remainders, so the parts add up to activeCurente and
  // datoriiTotale: current assets of 1000 with stocks of 300 and treasury of 200 leave creante at
  // 500. The ratios divide these amounts as they are; the returned copy is rounded to whole
  // numbers, where adding 0 turns a -0 from Math.round into 0.
  const components: Record<RatioComponent, number> = {
    activeImobilizate: sheet.activeImobilizate,
    stocuri,
    creante: sheet.activeCirculante - stocuri - trezorerie,
    trezorerie,
    activeCurente: sheet.activeCirculante,
    totalActiv: sheet.totalActive,
    datoriiCurente: datoriiTotale - datoriiTermen,
    datoriiTermen,
    datoriiTotale,
    capitalPropriu,
    venituri: revenue,
    cheltuieli: expenses,
    profit: result,
  };

  // Put in place of the word Profit when the factor is not 1, so that the printed formula matches
  // the value.
  const yearlyProfit = `Profit × ${figure(perYear)}`;
  return {
    company: file.company_name,
    perioada: file.perioada,
    components: Object.fromEntries(
      Object.entries(components).map(([name, amount]) => [name, Math.round(amount) + 0]),
    ) as FinancialRatios['components'],
    ratiouri: groups.map(({ categorie, ratii }) => ({
      categorie,
      ratii: ratii.map(({ parts, bands, ofYear, onEquity, ...about }): Ratio => {
        const [part, whole] = parts(components);
        // With profit 10, assets 200 and perYear 4, a yearly ratio is 40 / 200 = 0.2. The verdict
        // is taken on the rounded value, so a quotient that rounds onto a limit counts as having
        // reached it.
        const valoare = whole === 0 ? null : round2((part * (ofYear ? perYear : 1)) / whole);
        // Without this, a loss of 50 on equity of -100 would give a return of 0.5 and turn green,
        // and debts of 500 would give -5, far under the red limit of 2. Equity of exactly 0 is
        // left to the null case.
        const isOverdrawn = onEquity === true && capitalPropriu < 0;
        // The spread comes first so that the formula below it wins. The functions, bands and flags
        // were taken out above and do not reach the result.
        return {
          ...about,
          formula: ofYear && perYear !== 1 ? about.formula.replace('Profit', yearlyProfit) : about.formula,
          valoare,
          semafor: isOverdrawn ? 'roșu' : semaphore(valoare, bands),
        };
      }),
    })),
  };
}

/** Where red and yellow begin: at or below `min`, or at or above `max`. */
type SemaphoreBands =
  { red: { min: number }; yellow: { min: number } } | { red: { max: number }; yellow: { max: number } };

/**
 * A limit belongs to the worse colour: with red 0.8 and yellow 1.2 as minimums, 0.8 is red, 1.2 is
 * yellow and 1.21 is green.
 */
export function semaphore(value: number | null, { red, yellow }: SemaphoreBands): Semaphore {
  if (value === null) return 'gri';
  const isWithin = (band: { min: number } | { max: number }) =>
    'min' in band ? value <= band.min : value >= band.max;
  // Red is asked first because a red value also lies in the yellow band: 0.5 is at or below both
  // 0.8 and 1.2.
  return isWithin(red) ? 'roșu' : isWithin(yellow) ? 'galben' : 'verde';
}

/**
 * For ratios where low is bad. Red must be the smaller number, or yellow is never reached.
 */
const below = (red: number, yellow: number): SemaphoreBands => ({
  red: { min: red },
  yellow: { min: yellow },
});
/**
 * For ratios where high is bad, so red is the larger number: above(2, 1) is yellow from 1 and red
 * from 2.
 */
const above = (red: number, yellow: number): SemaphoreBands => ({
  red: { max: red },
  yellow: { max: yellow },
});

interface RatioRule extends Omit<Ratio, 'valoare' | 'semafor'> {
  /**
   * Numerator first, denominator second; the caller divides them and handles a zero denominator.
   */
  parts: (amounts: Record<RatioComponent, number>) => [part: number, whole: number];
  /**
   * These decide the colour. referinta is text for the reader and is compared with nothing, so
   * changing one does not move the other.
   */
  bands: SemaphoreBands;
  /** Its bands are those of a year's profit. */
  ofYear?: true;
  /** Its sign says nothing where the owners' equity is used up. */
  onEquity?: true;
}

const groups: { categorie: FinancialRatios['ratiouri'][number]['categorie']; ratii: RatioRule[] }[] = [
  {
    categorie: 'Lichiditate',
    ratii: [
      {
        nume: 'Lichiditate curentă',
        formula: 'Active circulante / Datorii curente',
        parts: ({ activeCurente, datoriiCurente }) => [activeCurente, datoriiCurente],
        referinta: '1,5 – 2,5',
        bands: below(0.8, 1.2),
        explicatie: 'Capacitatea firmei de a-și acoperi datoriile pe termen scurt din active circulante.',
      },
      {
        nume: 'Lichiditate rapidă (acid test)',
        formula: '(Active circulante - Stocuri) / Datorii curente',
        parts: ({ activeCurente, stocuri, datoriiCurente }) => [activeCurente - stocuri, datoriiCurente],
        referinta: '0,8 – 1,5',
        bands: below(0.5, 0.8),
        explicatie: 'Capacitatea de plată fără a depinde de vânzarea stocurilor.',
      },
      {
        nume: 'Lichiditate imediată',
        formula: 'Trezorerie / Datorii curente',
        parts: ({ trezorerie, datoriiCurente }) => [trezorerie, datoriiCurente],
        referinta: '0,2 – 0,5',
        bands: below(0.05, 0.15),
        explicatie: 'Capacitatea de a plăti imediat din cash disponibil.',
      },
    ],
  },
  {
    categorie: 'Solvabilitate',
    ratii: [
      {
        nume: 'Solvabilitate generală',
        formula: 'Total activ / Datorii totale',
        parts: ({ totalActiv, datoriiTotale }) => [totalActiv, datoriiTotale],
        referinta: '> 1,5',
        bands: below(1, 1.3),
        explicatie: 'Capacitatea de acoperire a tuturor datoriilor din active.',
      },
      {
        nume: 'Grad de îndatorare',
        formula: 'Datorii totale / Capital propriu',
        parts: ({ datoriiTotale, capitalPropriu }) => [datoriiTotale, capitalPropriu],
        referinta: '< 1,0',
        bands: above(2, 1),
        onEquity: true,
        explicatie: 'Raportul între finanțarea externă și cea proprie. Sub 1 = firmă puțin îndatorată.',
      },
      {
        nume: 'Autonomie financiară',
        formula: 'Capital propriu / Total activ',
        // Needs no onEquity: negative equity over positive assets is already below the red limit
        // of 0.15.
        parts: ({ capitalPropriu, totalActiv }) => [capitalPropriu, totalActiv],
        referinta: '> 0,3',
        bands: below(0.15, 0.3),
        explicatie: 'Ponderea capitalului propriu în total active. Peste 0,5 = foarte bine.',
      },
    ],
  },
  {
    categorie: 'Profitabilitate',
    ratii: [
      {
        nume: 'Rata profitului (marjă netă)',
        formula: 'Profit / Venituri',
        // Not scaled to a year: profit and revenue cover the same period, so the factor would
        // cancel out.
        parts: ({ profit, venituri }) => [profit, venituri],
        referinta: '> 0,05',
        bands: below(0, 0.03),
        explicatie: 'Câți lei de profit rămân din fiecare leu de venit.',
      },
      {
        nume: 'ROA (Return on Assets)',
        formula: 'Profit / Total activ',
        // Profit builds up over the period while assets are a balance at one moment, so a short
        // period would look weak without ofYear.
        parts: ({ profit, totalActiv }) => [profit, totalActiv],
        ofYear: true,
        referinta: '> 0,05',
        bands: below(0, 0.03),
        explicatie: 'Eficiența utilizării activelor pentru generarea de profit.',
      },
      {
        nume: 'ROE (Return on Equity)',
        formula: 'Profit / Capital propriu',
        parts: ({ profit, capitalPropriu }) => [profit, capitalPropriu],
        ofYear: true,
        onEquity: true,
        referinta: '> 0,10',
        bands: below(0, 0.05),
        explicatie: 'Randamentul capitalului investit de acționari.',
      },
    ],
  },
];
