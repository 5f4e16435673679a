/*
 * Scores an import on nine factors, adds the points up and expresses the sum as a percentage of
 * the most that can be reached. The factors rest on two sources: the counted results of the
 * checks, and the figures of the period from the books. Most values become points through a short
 * table of thresholds, while the error rate, the profit margin and the specific indicators have
 * their own arithmetic. The factors are sorted before the advice is written, so the advice follows
 * the same order.
 */
import type { AuditFactor, AuditProbability } from '../../../contract/analyses/figures.ts';
import { counted } from '../../../contract/counts.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { fmtWhole } from '../../utils/money.ts';
import { figuresOfPeriod, periodOfImport } from '../books/index.ts';
import { wholeImport } from '../books/record.ts';
import { PRAG_ACTIVITATE } from '../corelatii/checks/risk/completeness.ts';
import { countedKinds, resultsAmong, type CountedKind } from '../corelatii/resultCounts.ts';
import { earningsOf } from './earnings.ts';
import { firstFindings } from './findings.ts';
import { countsOf } from './riskScore.ts';
import { purposeOf } from '../corelatii/purpose.ts';

/**
 * The sum of max over the factors below: three of 15, four of 10 and two of 5. It has to change
 * together with them, or the percentage could pass 100 or never reach it.
 */
const mostPoints = 95;

/** How likely a tax inspection is, by nine things that draw one. */
export async function auditProbability(importId: number): Promise<AuditProbability> {
  const file = await wholeImport(importId, { checked: true, needs: 'ledger' });
  // The sort is stable: factors with equal scores keep the order in which factorsOf lists them.
  const factori = (await factorsOf(file)).sort((a, b) => b.scor - a.scor);
  const scor_total = factori.reduce((sum, { scor }) => sum + scor, 0);
  // With 48 points, 48 / 95 is 50.5%, rounded to 51, which levelOf calls 'ridicat'. The level and
  // the general advice both use the rounded number.
  const probabilitate = Math.round((scor_total / mostPoints) * 100);
  return {
    company: file.company_name,
    perioada: file.perioada,
    probabilitate,
    nivel_risc: levelOf(probabilitate),
    scor_total,
    scor_maxim: mostPoints,
    factori,
    recomandari: generateAnafRecommendations(factori, probabilitate),
  };
}

/**
 * Each bound belongs to the higher level: 70 is already 'foarte ridicat', 69 still 'ridicat'. The
 * tests must go from the top down.
 */
function levelOf(probability: number): AuditProbability['nivel_risc'] {
  if (probability >= 70) return 'foarte ridicat';
  if (probability >= 50) return 'ridicat';
  return probability >= 30 ? 'moderat' : 'scăzut';
}

/** Nobody mends that he sells much. */
const size = 'Dimensiunea firmei';

/** The factors come with the highest score first. */
export function generateAnafRecommendations(factors: AuditFactor[], probability: number): string[] {
  // Only factors above half of their max are named, and from 80% on they are urgent. Of 15 points,
  // 8 is important and 12 urgent; of 10 points, 5 is left out, 7 is important and 8 urgent.
  const lines = factors
    .filter(({ factor, scor, max }) => factor !== size && scor > max / 2)
    .map(({ factor, scor, max }) =>
      scor >= max * 0.8 ? `🔴 ${factor} — prioritate urgentă` : `🟠 ${factor} — prioritate importantă`,
    );
  // Below 50 there is no general advice, so the list may be empty.
  if (probability < 50) return lines;
  return [
    ...lines,
    '🔴 Recomandare generală — prioritate urgentă: efectuați o verificare internă completă înainte de un posibil control ANAF.',
  ];
}

async function factorsOf(file: ImportRow): Promise<AuditFactor[]> {
  const kinds = await countedKinds(file.id);
  const { total, erori } = countsOf(kinds);
  // What is only said for information draws nobody.
  const problems = (isMeant: (category: string) => boolean) =>
    resultsAmong(
      kinds,
      ({ status, categorie }) => (status === 'eroare' || status === 'avertisment') && isMeant(categorie),
    );
  const reversals = await reversalsOf(file.id, kinds);
  // Matches the category name exactly, while the alerts below match any category whose name
  // contains one of two words, in that letter case.
  const vatProblems = problems((category) => category === 'TVA');
  const alerts = problems((category) => /antifrauda|Alerte/.test(category));
  // What may have gone to a cash and carry market is only mentioned.
  const paysTooMuchCash =
    resultsAmong(
      kinds,
      ({ status, categorie }) => status === 'eroare' && categorie.includes('cash peste limită'),
    ) > 0;
  const paysForOwners = problems((category) => category.includes('interes personal')) > 0;

  const period = await periodOfImport(file);
  const { expenses, vat, balances } = await figuresOfPeriod(period, { balances: ['5311', '101'] });
  const { revenue, result, perYear, inWhich, isBeforeTax } = await earningsOf(file, period);
  const purpose = purposeOf(file.company_name, balances['101']);
  // Brings the revenue of the period to a full year, so that the cash share and the size of the
  // firm are measured on the same scale whatever the period covers.
  const yearly = revenue * perYear;
  // Without any counted check the rate is 0 rather than a division by zero.
  const errorRate = total > 0 ? erori / total : 0;
  const margin = revenue > 0 ? result / revenue : 0;
  const hasLoss = result < 0;
  // A new firm, or one that rests, has its bookkeeper to pay and nothing to earn a margin on.
  const isActive = revenue > 0 || expenses >= PRAG_ACTIVITATE;
  // Deductible VAT with none collected gives Infinity, which passes every threshold and earns the
  // full 15 points; the displayed value is then a text, not a percentage. With neither, the share
  // is 0 and earns nothing.
  const vatShare = vat.collected > 0 ? vat.deductible / vat.collected : vat.deductible > 0 ? Infinity : 0;
  // A credit side larger than the debit side makes this negative, which lies above no threshold
  // and scores 0.
  const cash = balances['5311'].sfd - balances['5311'].sfc;
  const cashShare = yearly > 0 ? cash / yearly : 0;

  // No score may exceed its max, since the percentage relies on it. The error rate earns a point
  // for each percent, up to 15: 12 errors in 200 checks are 6 points. For the margin, purpose and
  // activity are tested first, then a loss, then the steps: an active firm run for profit with a
  // margin of 3% gets 8, one with a loss 15.
  return [
    {
      factor: 'Rata de erori în verificări',
      max: 15,
      scor: Math.min(Math.round(errorRate * 100), 15),
      valoare: `${erori}/${total} (${percent(errorRate)})`,
      explicatie: `${counted(erori, 'eroare', 'erori')} din ${counted(total, 'verificare', 'verificări')}. O rată ridicată atrage atenția inspectorilor.`,
    },
    {
      factor: 'Marja de profit',
      max: 15,
      scor:
        purpose !== 'profit' || !isActive
          ? 0
          : hasLoss
            ? 15
            : margin < 0.02
              ? 12
              : margin < 0.05
                ? 8
                : margin < 0.1
                  ? 4
                  : 0,
      valoare: revenue > 0 ? percent(margin) + (isBeforeTax ? ' înainte de impozit' : '') : 'fără venituri',
      explicatie:
        withoutProfit[purpose] ??
        (!isActive
          ? 'Firmă fără venituri și cu cheltuieli mici în perioadă — marja nu este un indiciu de control.'
          : hasLoss
            ? `Firmă pe pierdere${inWhich} — risc foarte mare de control.`
            : margin < 0.05
              ? 'Marja sub 5% — atrage atenția fiscală.'
              : 'Marja acceptabilă.'),
    },
    {
      factor: 'Raport TVA deductibil / colectat',
      max: 15,
      scor: points(vatShare, [1.2, 15], [1, 10], [0.9, 5]),
      valoare: vat.collected > 0 ? percent(vatShare, 0) : 'fără TVA colectată',
      explicatie: aboutVat(vat.due),
    },
    {
      factor: 'Pondere tranzacții cash',
      max: 10,
      scor: points(cashShare, [0.5, 10], [0.3, 7], [0.15, 3]),
      valoare: `${percent(cashShare)} din venituri`,
      explicatie:
        cashShare > 0.3
          ? 'Ponderea ridicată a tranzacțiilor cash atrage controlul.'
          : 'Nivel normal de cash.',
    },
    {
      factor: 'Frecvența stornărilor',
      max: 10,
      scor: points(reversals, [10, 10], [5, 7], [2, 3]),
      valoare:
        reversals > 0
          ? `${counted(reversals, 'stornare', 'stornări')} la vânzare`
          : 'fără stornări frecvente',
      explicatie:
        reversals > 5
          ? 'Stornările frecvente sugerează corecții post-factum — semnal de alarmă.'
          : 'Nivel acceptabil.',
    },
    {
      factor: 'Probleme TVA',
      max: 10,
      scor: points(vatProblems, [5, 10], [2, 6], [0, 3]),
      valoare: counted(vatProblems, 'neconformitate TVA', 'neconformități TVA'),
      explicatie: 'TVA este domeniul #1 verificat de ANAF.',
    },
    {
      factor: 'Alerte antifrauda',
      max: 10,
      scor: points(alerts, [3, 10], [1, 6], [0, 3]),
      valoare: counted(alerts, 'alertă', 'alerte'),
      explicatie: 'Alertele de tip antifrauda cresc semnificativ riscul de control.',
    },
    {
      factor: size,
      max: 5,
      scor: points(yearly, [5_000_000, 5], [1_000_000, 3], [500_000, 1]),
      valoare: `Venituri: ${fmtWhole(yearly)} RON${perYear === 1 ? '' : ' pe an, la nivelul perioadei'}`,
      explicatie: 'Firmele mai mari sunt verificate mai frecvent statistic.',
    },
    {
      factor: 'Indicatori specifici (cash, cheltuieli personale)',
      max: 5,
      scor: (paysTooMuchCash ? 3 : 0) + (paysForOwners ? 2 : 0),
      valoare:
        [paysTooMuchCash && 'Cash peste limită ✓', paysForOwners && 'Cheltuieli personale ✓']
          .filter(Boolean)
          .join(' ') || 'Niciun indicator',
      explicatie: 'Tranzacțiile cash ilegale și cheltuielile personale sunt red flags.',
    },
  ];
}

/** Why a loss draws nobody's attention. */
const withoutProfit: Partial<Record<ReturnType<typeof purposeOf>, string>> = {
  'non-profit': 'Entitate fără scop lucrativ — rezultatul ei nu este un indiciu de control.',
  'winding up': 'Firmă în lichidare — o pierdere este firească și nu atrage controlul.',
};

/** Those of the first step that the value lies above. */
function points(value: number, ...steps: [above: number, points: number][]): number {
  // Steps must be given from the highest threshold down, because the first match wins. The
  // comparison is strict: with [1.2, 15], [1, 10], [0.9, 5] a value of 1.3 gives 15, exactly 1.2
  // gives 10 and 0.9 gives 0. A step at 0 therefore rewards a single problem.
  return steps.find(([above]) => value > above)?.[1] ?? 0;
}

/**
 * Takes a fraction and writes it with a decimal comma: 0.125 becomes "12,5%".
 */
const percent = (share: number, decimals = 1) => `${(share * 100 + 0).toFixed(decimals).replace('.', ',')}%`;

/**
 * The sign of the balance picks this text, whereas the factor's points come from the ratio of
 * deductible to collected VAT.
 */
function aboutVat(due: number): string {
  if (due < 0) return 'TVA de recuperat — declanșator clasic de verificare ANAF.';
  return due > 0 ? 'TVA de plată — risc redus.' : 'Fără TVA de plată sau de recuperat.';
}

/** Sales invoices taken back, where the checks found that they are many. */
async function reversalsOf(importId: number, kinds: CountedKind[]): Promise<number> {
  const kind = kinds.find(({ cod_regula, status }) => cod_regula === 'STR-001' && status !== 'ok');
  if (!kind) return 0;
  // The count is not worked out again: it is read from valoare_gasita of the rule's first finding,
  // and a missing finding or value counts as 0.
  const [finding] = await firstFindings(importId, { ...kind, most: 1 });
  return finding?.valoare_gasita ?? 0;
}
