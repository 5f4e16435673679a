import type { YearToDate } from '../analyses.ts';

/** What the figures of one import lead to, below /api. */
export interface FigureAnalysisRoutes {
  'GET /imports/:id/ratiouri': FinancialRatios;
  'GET /imports/:id/break-even': BreakEven;
  'GET /imports/:id/predictie-anaf': AuditProbability;
  'GET /imports/:id/heatmap': DailyHeatmap;
  'GET /imports/:id/optimizare-fiscala': OptimisationIdeas;
  'GET /imports/:id/raport-narativ': NarrativeReport;
}

interface AboutImport {
  company: string | null;
  perioada: string | null;
}

export interface FinancialRatios extends AboutImport {
  /** Whole lei; revenue, expenses and profit are those of the period. */
  components: Record<RatioComponent, number>;
  ratiouri: RatioGroup[];
}

export type RatioComponent =
  | 'activeImobilizate'
  | 'stocuri'
  | 'creante'
  | 'trezorerie'
  | 'activeCurente'
  | 'totalActiv'
  | 'datoriiCurente'
  | 'datoriiTermen'
  | 'datoriiTotale'
  | 'capitalPropriu'
  | 'venituri'
  | 'cheltuieli'
  | 'profit';

export interface RatioGroup {
  categorie: 'Lichiditate' | 'Solvabilitate' | 'Profitabilitate';
  ratii: Ratio[];
}

export interface Ratio {
  nume: string;
  formula: string;
  /** None where the denominator is 0. */
  valoare: number | null;
  referinta: string;
  semafor: Semaphore;
  explicatie: string;
}

export type Semaphore = 'verde' | 'galben' | 'roșu' | 'gri';

/** The revenue from which a firm earns something, over the year up to the import's end. */
export interface BreakEven extends AboutImport {
  ytd: YearToDate | null;
  venituri_totale: number;
  costuri_fixe: number;
  costuri_variabile: number;
  costuri_totale: number;
  /** What is left of a leu of revenue after variable costs. */
  contribution_margin_ratio: number;
  /** 0, like the margin, where no revenue would cover the costs. */
  break_even_revenue: number;
  margin_of_safety: number;
  profit: number;
  peste_prag: boolean;
  /** The largest first. */
  detalii_fixe: CostLine[];
  detalii_variabile: CostLine[];
  chart_data: { revenue: number; total_cost: number; fixed_cost: number }[];
}

export interface CostLine {
  cont: string;
  denumire: string;
  valoare: number;
}

/** How likely a tax inspection is. */
export interface AuditProbability extends AboutImport {
  /** In whole percent. */
  probabilitate: number;
  nivel_risc: 'foarte ridicat' | 'ridicat' | 'moderat' | 'scăzut';
  scor_total: number;
  scor_maxim: number;
  /** The highest score first. */
  factori: AuditFactor[];
  recomandari: string[];
}

export interface AuditFactor {
  factor: string;
  valoare: string;
  scor: number;
  max: number;
  explicatie: string;
}

/** The journal's days; those without entries are missing. */
export interface DailyHeatmap extends AboutImport {
  summary: {
    total_zile: number;
    weekend_count: number;
    high_risk_days: number;
    max_day: HeatmapDay | null;
    medie_zilnica: number;
  };
  days: HeatmapDay[];
  months: { month: string; days: HeatmapDay[] }[];
}

export interface HeatmapDay {
  /** "YYYY-MM-DD". */
  date: string;
  /** What was debited. */
  total: number;
  /** Transactions. */
  count: number;
  is_weekend: boolean;
  /** From 0 to 4. */
  risk_level: number;
  /** How many standard deviations the total lies above the mean. */
  z_score: number;
}

export interface OptimisationIdeas extends AboutImport {
  profit: number;
  venituri: number;
  cheltuieli: number;
  numar_idei: number;
  /** The most pressing first. */
  idei: OptimisationIdea[];
}

export interface OptimisationIdea {
  categorie: 'Cheltuieli deductibile' | 'Cash-flow' | 'Regim fiscal';
  titlu: string;
  icon: string;
  prioritate: 'urgentă' | 'ridicată' | 'medie' | 'informativă';
  impact: string | null;
  detalii: string;
  referinta: string;
  actiune: string;
}

/** A report in sentences; a line feed in them begins a new line. */
export interface NarrativeReport extends AboutImport {
  titlu: string;
  subtitlu: string;
  data_generare: string;
  sectiuni: { titlu: string; continut: string }[];
  cui: string | null;
  generated_at: string;
  paragraphs: { titlu: string; text: string }[];
  metrics: Record<
    | 'venituri'
    | 'cheltuieli'
    | 'profit'
    | 'tvaColectat'
    | 'tvaDeductibil'
    | 'tvaDePlata'
    | 'casa'
    | 'banca'
    | 'clienti'
    | 'furnizori'
    | 'erori'
    | 'avertismente',
    number
  >;
}
