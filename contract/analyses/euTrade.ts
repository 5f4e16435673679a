import type { Download } from '../replies.ts';
import type { Sides } from './products.ts';

/** A firm's trade within the Union in a quarter: `cui`, `trim` (1 to 4) and `an`, the last one unless they say. */
export interface EuTradeRoutes {
  'GET /statistica-ue': EuStatistics;
  'GET /statistica-ue/pdf': Download;
}

/** In lei, without VAT. */
export interface EuStatistics {
  cui: string;
  company_name: string;
  trimestru: number;
  an: number;
  imports: number;
  /** All three, in order. */
  months: EuMonth[];
  grandTotals: Sides;
}

export interface EuMonth {
  /** "YYYY-MM" */
  month: string;
  rows: EuTradeRow[];
  totals: Sides;
}

export interface EuTradeRow extends Sides {
  account_id: string;
  account_description: string;
  /** The country's code and its name. */
  tara: string;
  tara_nume: string;
}
