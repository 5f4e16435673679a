import type { Download } from './replies.ts';

/** The statements of a stored import, below /api. */
export interface StatementRoutes {
  'GET /imports/:id/bilant': BilantStatement;
  'GET /imports/:id/cash-flow': CashFlowStatement;
  /** The official form of the balance sheet, blank. */
  'GET /bilant/template': Download;
  /** The same filled in: its data alone, these with the blank form, and the form itself. */
  'GET /imports/:id/bilant/xdp': Download;
  'GET /imports/:id/bilant/zip': Download;
  'GET /imports/:id/bilant/pdf-completat': Download;
}

/** The balance sheet (F10) and the profit-and-loss account (F20); amounts are whole lei. */
export interface BilantStatement {
  company: {
    name: string | null;
    cui: string | null;
    periodLabel: string;
    hasFullYear: boolean;
    /** The months of the year that the company's imports cover; see `resultMonths` for those of the statements. */
    coveredMonths: number[];
    year: number | null;
    importId: number;
  };
  /** The months that the profit-and-loss account covers, as "2025-03": all since New Year, or the import's own. */
  resultMonths: string[];
  /** These are all months of the year until the import's end; else some are missing. */
  isYearToDate: boolean;
  /** Loans and leasing: the file tells no instalments, so they stand whole among the debts of a year. */
  loans: number;
  entityType: EntityType;
  entityTypeLabel: string;
  f10: StatementForm<BalanceRow> & { sections: (StatementSection<BalanceRow> & { totalRow?: BalanceRow })[] };
  f20: StatementForm<ResultRow> & { sections: StatementSection<ResultRow>[] };
  summary: BilantSummary;
  /** Whether the server has the tax authority's form; a stand-in shows no figures and cannot be filed. */
  hasOfficialForm: boolean;
}

export type EntityType = 'micro' | 'entitati_mici' | 'entitati_mari';

export interface StatementForm<Row> {
  title: string;
  dateLabel: string;
  columnHeaders: { c1: string; c2: string };
  rows: Row[];
}

export interface StatementSection<Row> {
  title: string;
  rows?: Row[];
  subsections?: { title: string; rows: Row[] }[];
}

interface StatementLine {
  /** By which totals name their rows. */
  rd: number;
  /** The number of the official form, as shown; "" where it has no such row. */
  official: string;
  label: string;
  isTotal: boolean;
  /** Numbers of the rows that a total adds, and of those that it takes off. */
  totalRefs: number[] | null;
  subtractRefs: number[] | null;
  /** A total that shows a profit, or a loss, and is never below 0. */
  profitOnly: boolean;
  lossOnly: boolean;
}

export type BalanceRow = StatementLine & BalanceAmounts & { accounts: RowAccount<BalanceAmounts>[] };

export type ResultRow = StatementLine &
  ResultAmounts & { isProfit: boolean; isLoss: boolean; accounts: RowAccount<ResultAmounts>[] };

interface BalanceAmounts {
  opening: number;
  closing: number;
}

interface ResultAmounts {
  previous: number;
  current: number;
}

/** An account that counts in a row. */
export type RowAccount<Amounts> = Amounts & {
  account_id: string;
  description: string;
  /** It lowers the row. */
  subtract: boolean;
};

export interface BilantSummary {
  totalActive: number;
  cifraAfaceri: number;
  profitBrut: number;
  pierdereBruta: number;
  profitNet: number;
  pierdereNeta: number;
  capitaluriTotal: number;
  activeImobilizate: number;
  activeCirculante: number;
  datoriiSubUnAn: number;
  datoriiPesteUnAn: number;
}

/** Where the money came from and where it went. */
export interface CashFlowStatement {
  company: {
    name: string | null;
    cui: string | null;
    perioada: string | null;
    periodStart: number | null;
    periodEnd: number | null;
    currency: string;
  };
  summary: {
    soldInitial: number;
    soldFinal: number;
    /** What the three activities come to. */
    variatieNumerarCalculata: number;
    /** What the balances of the treasury accounts say. */
    variatieNumerarEfectiva: number;
    /** How far the two lie apart. */
    diferenta: number;
  };
  operating: CashFlowSection;
  investing: CashFlowSection;
  financing: CashFlowSection;
  treasury: {
    detail: TreasuryAccount[];
    banca: number;
    casa: number;
    alte: number;
    total: number;
  };
  totals: { totalIncasari: number; totalPlati: number; fluxNet: number };
}

export interface CashFlowSection {
  /** The largest first. */
  incasari: CashFlowGroup[];
  plati: CashFlowGroup[];
  totalIncasari: number;
  totalPlati: number;
  flux: number;
}

export interface CashFlowGroup {
  /** The first four signs of the counterpart's account. */
  key: string;
  label: string;
  /** Above 0, also of payments. */
  amount: number;
  count: number;
}

export interface TreasuryAccount {
  account_id: string;
  description: string | null;
  sold_initial: number;
  sold_final: number;
  variatie: number;
}
