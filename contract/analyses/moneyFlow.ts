import type { YearToDate } from '../analyses.ts';

/** Below /api. */
export interface MoneyFlowRoutes {
  'GET /imports/:id/sankey': MoneyFlow;
}

/** Where the money of a company's year came from and where it went, up to an import's end. */
export interface MoneyFlow {
  company: string | null;
  perioada: string | null;
  /** Null for an import that tells no period: it stands for itself. */
  ytd: YearToDate | null;
  summary: {
    total_venituri: number;
    total_cheltuieli: number;
    /** Below zero: a loss. */
    profit: number;
  };
  nodes: FlowNode[];
  /** By the ids of the nodes. */
  links: { source: number; target: number; value: number }[];
}

export interface FlowNode {
  /** Its place in the list. */
  id: number;
  name: string;
  value: number;
  type: 'venit' | 'centru' | 'cheltuiala' | 'profit';
}
