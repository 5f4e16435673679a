import type { RiskLevel } from '../results.ts';

/** The periods of one company side by side, below /api. Its code is taken with "RO" or without. */
export interface PeriodRoutes {
  'GET /comparatie/firme': ComparedCompany[];
  'GET /comparatie/:cui/evolutie': { cui: string; evolutie: ComparedPeriod[] };
  /** Refused with `tooFewPeriods` where there are fewer than two. */
  'GET /comparatie/:cui/dashboard': PeriodDashboard;
  'GET /istoric-verificari/:cui': CheckHistory;
}

export const tooFewPeriods = 'Aveți nevoie de minim 2 perioade pentru dashboard.';

export interface ComparedCompany {
  /** In its canonical form, so that the firm keeps its address when a file begins to write "RO". */
  cui: string;
  /** That of the latest period; may be empty. */
  company_name: string;
}

interface Period {
  importId: number;
  perioada: string;
}

/** What its checks said. All are 0 where none was made. */
interface CheckCounts {
  erori: number;
  avertismente: number;
  ok: number;
}

/** Without closing entries. */
interface PeriodAmounts {
  venituri: number;
  cheltuieli: number;
  /** Below zero: a loss. */
  profit: number;
  tvaColectat: number;
  tvaDeductibil: number;
  /** Closing balances. */
  casa: number;
  banca: number;
  facturiEmise: number;
  facturiPrimite: number;
}

/** In the order of the months. */
export interface ComparedPeriod extends Period, PeriodAmounts, CheckCounts {
  periodStart: number;
  periodStartYear: number;
  /** How many months it covers: amounts of a month and of a quarter are compared by the month. */
  luni: number;
  /** One of both is 0. */
  tvaDePlata: number;
  tvaDeRecuperat: number;
}

export interface PeriodMetrics extends Omit<ComparedPeriod, 'tvaDeRecuperat'> {
  riskScore: number | null;
  riskLevel: RiskLevel | null;
  clienti: number;
  furnizori: number;
  /** Balances by the first digits of the accounts; what the chart lacks is missing. */
  accountDetails: Partial<Record<string, AccountBalances>>;
}

interface AccountBalances {
  debit: number;
  credit: number;
  si_debit: number;
  si_credit: number;
}

export type Metric = keyof PeriodAmounts | 'clienti' | 'furnizori';
export type TrendMetric = 'venituri' | 'cheltuieli' | 'profit' | 'tvaColectat';

export interface PeriodDashboard {
  cui: string;
  company: string;
  totalPeriods: number;
  periods: PeriodMetrics[];
  anomalies: PeriodAnomaly[];
  continuityIssues: ContinuityIssue[];
  trends: Record<TrendMetric, MetricTrend>;
}

/** An amount more than two standard deviations from the mean. */
export interface PeriodAnomaly extends Period {
  metric: Metric;
  valoare: number;
  medie: number;
  deviatieStandard: number;
  zScore: number;
  directie: 'peste_medie' | 'sub_medie';
}

/** Accounts that open with another balance than the one with which the period right before closed. */
export interface ContinuityIssue {
  cont: string;
  perioada_sf: string;
  perioada_si: string;
  sf: number;
  si: number;
  diferenta: number;
}

export interface MetricTrend {
  slope: number;
  direction: 'crescător' | 'descrescător' | 'stabil';
  /** From the first period to the last, in percent. */
  changePercent: number;
  /** A value for each period. */
  trendLine: number[];
}

export interface CheckHistory {
  cui: string;
  trend: CheckedPeriod[];
  /** Where the errors went between the last two periods that were checked. */
  trendDirection: '↓' | '↑' | '→';
}

export interface CheckedPeriod extends Period, CheckCounts {
  total: number;
  /** Whole percent; null for a period that was never checked. */
  conformRate: number | null;
  dataImport: string;
}
