/*
 * Compares the periods of one company, given at least two that have figures. Balances and totals
 * of each period are first brought into one list of metrics, which then feeds the search for
 * outliers, the check that opening balances match earlier closing ones, and the trend lines.
 * Amounts that grow with time are scaled to the length of the latest period before they are
 * compared, and scaled back for display. The lists of periods and metrics are read by the same
 * index, so they must stay in step.
 */
import {
  tooFewPeriods,
  type ContinuityIssue,
  type Metric,
  type MetricTrend,
  type PeriodAnomaly,
  type PeriodDashboard,
  type PeriodMetrics,
  type TrendMetric,
} from '../../../contract/analyses/periods.ts';
import { getDatabase } from '../../config/database.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { round2 } from '../../utils/money.ts';
import { Refusal } from '../../utils/refusal.ts';
import {
  hasFigures,
  figuresOfPeriods,
  periodAfter,
  periodsOf,
  prefixCondition,
  type Balances,
  type FirmPeriod,
} from '../books/index.ts';
import { comparedPeriods, moneyAccounts, netDebit } from './periods.ts';

/** How a company's periods differ: what stands out, where balances break off, and where it all goes. */
export async function periodDashboard(userId: number, cui: string): Promise<PeriodDashboard> {
  const periods = await periodsOf(userId, cui, hasFigures);
  const last = periods.at(-1);
  // A single period has no spread, and the slope of its trend would be 0 divided by 0.
  if (!last || periods.length < 2) {
    throw new Refusal(400, tooFewPeriods);
  }
  const metrics = await metricsOf(periods);
  return {
    cui: cui.trim(),
    company: last.imports[0].company_name || cui.trim(),
    totalPeriods: periods.length,
    periods: metrics,
    anomalies: metricNames.flatMap((metric) => anomaliesOf(metric, metrics)),
    continuityIssues: periods.flatMap((period, index) => {
      // The period to compare with comes from periodAfter and not from the next index; where it
      // finds none, no break is reported. Looking it up by indexOf needs the very same object that
      // is in the list.
      const following = periodAfter(periods, period);
      const next = following && metrics[periods.indexOf(following)];
      const own = metrics[index];
      return own && next ? breaksBetween(own, next) : [];
    }),
    trends: {
      venituri: trendOf('venituri', metrics),
      cheltuieli: trendOf('cheltuieli', metrics),
      profit: trendOf('profit', metrics),
      tvaColectat: trendOf('tvaColectat', metrics),
    },
  };
}

/**
 * One list serves the balances, the chart lookup and the continuity check, so an account added
 * here is followed in all three.
 */
const followedAccounts = ['411', '401', '4427', '4426', ...moneyAccounts] as const;

/**
 * Joins the compared figures with balances, account details and risk. Among the imports of a
 * period the highest score wins, and one without a score ranks below a score of 0.
 */
async function metricsOf(periods: FirmPeriod[]): Promise<PeriodMetrics[]> {
  const figures = await figuresOfPeriods(periods, { balances: followedAccounts });
  const isListed = await listedAccounts(periods);
  return comparedPeriods(periods, figures).flatMap((compared, index) => {
    const [period, balances] = [periods[index], figures[index]?.balances];
    if (!period || !balances) return [];
    // A period in segments is as risky as its worst one.
    const [riskiest] = period.imports.toSorted((a, b) => (b.risk_score ?? -1) - (a.risk_score ?? -1));
    // Details exist only for accounts in the chart. Without this, a missing account would look
    // like a balance of 0 and be reported as a break.
    const details = followedAccounts.flatMap((prefix) =>
      isListed(period, prefix) ? [[prefix, detailsOf(balances[prefix])] as const] : [],
    );
    return {
      ...compared,
      riskScore: riskiest?.risk_score ?? null,
      riskLevel: riskiest?.risk_level ?? null,
      clienti: netDebit(balances['411']),
      furnizori: 0 - netDebit(balances['401']),
      accountDetails: Object.fromEntries(details),
    };
  });
}

const detailsOf = ({ sid, sic, sfd, sfc }: Balances) => ({
  debit: sfd,
  credit: sfc,
  si_debit: sid,
  si_credit: sic,
});

/** Whether a period's chart has accounts that begin so: what it lacks has no balance to compare. */
async function listedAccounts(
  periods: FirmPeriod[],
): Promise<(period: FirmPeriod, prefix: string) => boolean> {
  // Holds pairs of import and prefix as text, such as "12 411".
  const listed = new Set<string>();
  const ids = periods.flatMap(({ imports }) => imports.map(({ id }) => id));
  // The ids go in slices, so that one query does not get an unlimited number of parameters.
  for await (const these of slicesInTurns(ids)) {
    // Four characters are enough to tell the prefixes apart and keep the rows few; a followed
    // prefix longer than that would never match below.
    const rows = await getDatabase().all<{ import_id: number; start: string }>(
      `SELECT DISTINCT import_id, SUBSTR(account_id, 1, 4) AS start FROM conturi
       WHERE import_id IN (${placeholders(these)}) AND ${prefixCondition('account_id', followedAccounts)}`,
      these,
    );
    for (const { import_id, start } of rows) {
      for (const prefix of followedAccounts)
        if (start.startsWith(prefix)) listed.add(`${import_id} ${prefix}`);
    }
  }
  // One import of the period with such an account is enough.
  return ({ imports }, prefix) => imports.some(({ id }) => listed.has(`${id} ${prefix}`));
}

const metricNames = [
  'venituri',
  'cheltuieli',
  'profit',
  'tvaColectat',
  'tvaDeductibil',
  'casa',
  'banca',
  'clienti',
  'furnizori',
  'facturiEmise',
  'facturiPrimite',
] as const satisfies Metric[];

/** A quarter brings in more than a month; balances are those of a day. */
const balanceMetrics = new Set<Metric>(['casa', 'banca', 'clienti', 'furnizori']);

/** How many times the latest period's length a period has, as far as that matters. */
function sharesOf(metric: Metric, periods: PeriodMetrics[]): number[] {
  // If the latest period is one month, a quarter has a share of 3; if the latest is a quarter, a
  // month has a third. Balances always count as 1.
  const usual = periods.at(-1)?.luni ?? 1;
  return periods.map(({ luni }) => (balanceMetrics.has(metric) ? 1 : luni / usual));
}

function anomaliesOf(metric: Metric, periods: PeriodMetrics[]): PeriodAnomaly[] {
  const shares = sharesOf(metric, periods);
  // Puts the periods on an equal footing: a quarter with 300 beside single months counts as 100.
  const values = periods.map((period, index) => period[metric] / (shares[index] ?? 1));
  const mean = meanOf(values);
  // The spread over all periods, divided by their number and not by one less.
  const deviation = Math.sqrt(meanOf(values.map((value) => (value - mean) ** 2)));
  // Equal amounts of bani differ by what a division leaves.
  if (deviation < 1e-6) return [];
  return periods.flatMap(({ importId, perioada, [metric]: valoare }, index) => {
    const [value = 0, share = 1] = [values[index], shares[index]];
    const distance = Math.abs(value - mean) / deviation;
    // Five periods can reach a distance of 2 at most: amounts 0, 0, 0, 0 and 10 have mean 2 and
    // deviation 4, so the last lies exactly 2 away. The small margin keeps rounding from reporting
    // that, and an outlier therefore takes at least six periods.
    if (distance <= 2 + 1e-9) return [];
    // Mean and deviation are scaled back to the length of this period, to stand beside its
    // unscaled amount.
    return {
      perioada,
      importId,
      metric,
      valoare,
      medie: mean * share,
      deviatieStandard: deviation * share,
      zScore: round2(distance),
      directie: value > mean ? ('peste_medie' as const) : ('sub_medie' as const),
    };
  });
}

function breaksBetween(closed: PeriodMetrics, opened: PeriodMetrics): ContinuityIssue[] {
  return followedAccounts.flatMap((cont) => {
    const [closing, opening] = [closed.accountDetails[cont], opened.accountDetails[cont]];
    // An account that either period lacks cannot be compared and is passed over.
    if (!closing || !opening) return [];
    const sf = round2(closing.debit - closing.credit);
    const si = round2(opening.si_debit - opening.si_credit);
    // A closing balance of 1,200 against an opening one of 1,150 differs by 50. Netting debit and
    // credit first means that only the balance counts, not how it is spread over the two sides.
    const diferenta = Math.abs(round2(sf - si));
    if (diferenta <= 0.01) return [];
    return { cont, perioada_sf: closed.perioada, perioada_si: opened.perioada, sf, si, diferenta };
  });
}

/** The line that lies closest to all periods. */
function trendOf(metric: TrendMetric, periods: PeriodMetrics[]): MetricTrend {
  const shares = sharesOf(metric, periods);
  const values = periods.map((period, index) => period[metric] / (shares[index] ?? 1));
  const [middle, mean] = [(values.length - 1) / 2, meanOf(values)];
  const sum = (of: (value: number, place: number) => number) =>
    values.reduce((total, value, place) => total + of(value, place), 0);
  // Least squares over positions 0, 1, 2 and so on, not over dates: the values 10, 20 and 40 give
  // 30 / 2, a slope of 15.
  const slope =
    sum((value, place) => (place - middle) * (value - mean)) / sum((_, place) => (place - middle) ** 2);
  const first = round2(values[0] ?? 0);
  // Direction and percentage compare only the last value with the first, so they may differ from
  // the sign of the slope.
  const change = round2((values.at(-1) ?? 0) - first);
  // Dividing by the absolute first value keeps the sign right after a loss: from -50 to 50 is
  // +200%. A first value of 0 gives 0 percent, though the direction still shows the change.
  return {
    slope: round2(slope),
    direction: change === 0 ? 'stabil' : change > 0 ? 'crescător' : 'descrescător',
    changePercent: first === 0 ? 0 : round2((change / Math.abs(first)) * 100),
    trendLine: shares.map((share, place) => round2((mean + slope * (place - middle)) * share)),
  };
}

function meanOf(values: number[]): number {
  // The list must not be empty, or the result is NaN.
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}
