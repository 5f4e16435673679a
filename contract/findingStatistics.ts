/** What the checks find at all firms, below /api and for administrators alone: counts, and no firm's data. */
export interface FindingStatisticsRoutes {
  'GET /admin/neconcordante': { period: FindingPeriod; total_firme: number; tipuri: FindingType[] };
  'GET /admin/neconcordante-detaliu': FindingTypeDetail;
  'GET /admin/erori-aplicatii': { period: FindingPeriod; aplicatii: ApplicationFindings[] };
  'GET /admin/erori-aplicatii-detaliu': {
    software: string;
    period: FindingPeriod;
    importuri: number;
    coduri: ApplicationCode[];
  };
}

/** From the beginning of the Romanian day, month or year, or all that is stored. */
export const findingPeriods = ['today', 'month', 'year', 'all'] as const;
export type FindingPeriod = (typeof findingPeriods)[number];

/** Category and code together: two rules may share a code. */
export interface FindingType {
  /** The code, or the category of results without one. */
  tip: string;
  categorie: string;
  cod: string | null;
  /** Firms at which it was found. */
  firme: number;
  aparitii: number;
  erori: number;
  avertismente: number;
}

export interface FindingTypeDetail extends Omit<FindingType, 'categorie'> {
  /** Null when nothing was found. */
  categorie: string | null;
  /** What the rule finds. */
  descriere: string | null;
  max_pe_firma: number;
  referinte: string[];
  subtotal: {
    titlu: string;
    buckets: { eticheta: string; tip: 'ven' | 'chelt'; aparitii: number; firme: number }[];
  } | null;
  /** Only of partners that the trade register lacks: those found at several firms, and how many at one alone. */
  parteneri: {
    sistematici: { cif: string; denumire: string; firme: number; aparitii: number }[];
    la_o_firma: number;
  } | null;
  /** This month and the eleven before it, where there is something to tell. */
  trend: { luna: string; firme: number; aparitii: number }[];
}

/** What was found in the files of one accounting program. */
export interface ApplicationFindings {
  software: string;
  importuri: number;
  firme: number;
  erori: number;
  avertismente: number;
  total: number;
  /** Findings per import, with one decimal. */
  medie: number;
}

export interface ApplicationCode {
  /** The code, or the category of results without one. */
  cod: string;
  categorie: string;
  aparitii: number;
  firme: number;
  medie: number;
}
